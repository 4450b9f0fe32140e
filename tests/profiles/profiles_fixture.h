/*
 * Sets up a test installation with a model, driver services and an open database, then reads
 * profiles back from two sides: the list the database reports and the files on disk. Restart()
 * replaces the database and leaves the installation and services alone, so a value that survives
 * it was kept outside the database object. Set() and Get() act on whichever database is open at
 * that moment.
 */
#pragma once
// A scanner with its three installed profiles, and what a user sees of the list of profiles.

#include <gtest/gtest.h>

#include <filesystem>
#include <optional>
#include <set>
#include <string>

#include "os/xml/os_cosxml.h"
#include "tests/support/driver/database.h"

class ProfilesTest : public testing::Test {
protected:
    ProfilesTest()
    {
        m_installation.AddModel();
        m_services.emplace();
        Restart();
    }

    // Another session: what isn't in a file is gone.
    void Restart(const std::string& scanner = "feeder")
    {
        m_database.reset();
        m_database.emplace(scanner);
    }
    CDatabase* Database() { return m_database->Get(); }

    // The names of all profiles that are shown; the current one has a '*', and a second one when it is modified.
    std::set<std::string> Shown()
    {
        std::set<std::string> names;
        std::string list = Database()->ProfileReportProfileList();
        const auto content = [](const std::string& item, const std::string& element) {
            char text[1024] = "";
            COsXml::GetContent(item.c_str(), ("<" + element + ">").c_str(), ("</" + element + ">").c_str(), text,
                               sizeof text, true);
            return std::string(text);
        };
        // The search goes on one character after the last match, so each item is visited once.
        for (size_t at = list.find("<profileitem>"); at != std::string::npos; at = list.find("<profileitem>", at + 1)) {
            const std::string item = list.substr(at, list.find("</profileitem>", at) - at);
            const std::string state = content(item, "profilestate");
            // A profile "Photo" in state "modified" becomes "Photo**". Names go into a set, so
            // equal results merge into one.
            names.insert(content(item, "value") + (state == "current" ? "*" : state == "modified" ? "**" : ""));
        }
        return names;
    }

    std::string Folder(const std::string& file = "") const { return m_installation.Var("/zor_pilvo/profiles/" + file); }
    std::set<std::string> Files() const
    {
        std::set<std::string> files;
        // Subfolders are not entered, and a missing folder throws.
        for (const auto& entry : std::filesystem::directory_iterator(Folder()))
            if (entry.is_regular_file())
                files.insert(entry.path().filename());
        return files;
    }

    void Set(EDBID id, int value) { EXPECT_EQ(Database()->SetCurrentLongFromId(id, value, false), 0) << id; }
    void SetImage(EDBID id, EDBBIN bin, int value)
    {
        EXPECT_EQ(Database()->SetCurrentLongFromIdBin(id, bin, value), 0) << id;
    }
    int Get(EDBID id) { return Database()->GetCurrentLongFromId(id); }
    int GetImage(EDBID id, EDBBIN bin) { return Database()->GetCurrentLongFromIdBin(id, bin); }

    OsTestInstallation m_installation;
    // Optional, so that it is constructed after AddModel() has run, not before the constructor's
    // body.
    std::optional<OsTestDriverServices> m_services;
    std::optional<OsTestDatabase> m_database;
};
