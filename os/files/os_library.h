#pragma once
// A library of the system that is opened at run time, with the table of its entry points. The table is the class:
//
//     struct CurlLibrary : OsLibrary {
//         OS_ENTRY_POINT(curl_easy_init);            // typed as the library's header declares it
//         OS_OPTIONAL_ENTRY_POINT(curl_easy_reset);  // may stay null
//         OS_ENTRY_POINT_OF(older, "curl_older", int(void*), OsLibrary::kOptional);  // one that the header lacks
//     };
//
//     if (!curl.Open(OsLibrary::InSystemFolder("libcurl.so")) || curl.Missing())
//         ...
//     curl.curl_easy_init();

#include <string>
#include <type_traits>
#include <vector>

// Nothing is logged: each user has its own words. Open and Close belong to one thread at a time. The destructor closes,
// so one that serves the whole process is no static object: threads may still be inside it when the process ends.
class OsLibrary {
public:
    enum Need { kRequired, kOptional };

    OsLibrary() = default;
    ~OsLibrary() { Close(); }
    OsLibrary(const OsLibrary&) = delete;
    OsLibrary& operator=(const OsLibrary&) = delete;

    static std::string InSystemFolder(const std::string& name);
    static bool IsLoaded(const std::string& file);  // by anybody in this process

    // Opens the file with lazy binding and the further flags of dlopen, and looks up every entry point. True also when
    // some are missing.
    bool Open(const std::string& file, int flags = 0);
    void Close();  // the entry points are null again
    bool IsOpen() const { return m_handle != nullptr; }
    void* Handle() const { return m_handle; }
    const std::string& Error() const { return m_error; }  // the loader's words after a failed Open
    const char* Missing() const;                          // the first required entry point that is null; null: none

protected:
    // Enters a member into the table, and gives its first value.
    template <class Function>
    Function* Enter(const char* name, Function** member, Need need)
    {
        m_entries.push_back({name, member, need});
        return nullptr;
    }

private:
    struct Entry {
        const char* name;
        void* member;
        Need need;
    };

    std::vector<Entry> m_entries;
    void* m_handle = nullptr;
    std::string m_error;
};

#define OS_ENTRY_POINT_OF(member, name, Function, need) std::add_pointer_t<Function> member = Enter(name, &member, need)
#define OS_ENTRY_POINT(name) decltype(&::name) name = Enter(#name, &name, OsLibrary::kRequired)
#define OS_OPTIONAL_ENTRY_POINT(name) decltype(&::name) name = Enter(#name, &name, OsLibrary::kOptional)
