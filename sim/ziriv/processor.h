#pragma once
// The simulated image processing: a task in, a reply out. Each image that it gets, it gives back changed, as a new file that
// is its own until the image end. The library turns images over, the drvlet trims them, so that everybody sees who had them.

#include <deque>
#include <mutex>
#include <string>

#include "sim/device/colors.h"
#include "sim/device/element.h"
#include "sim/device/images.h"
#include "sim/device/script.h"
#include "sim/ziriv/picture.h"

class Processor {
public:
    // name: "ziriv" or "drvlet", in the script and in the names of its images.
    Processor(std::string name, void (*change)(Picture&)) : m_name(name), m_change(change), m_images(name) {}

    std::string Answer(const std::string& task);
    int Pieces() const { return m_script.pieces; }  // in which its replies are to be sent

private:
    using Handler = std::string (Processor::*)(const Element&, std::string&);
    struct Command {
        const char* name;
        Handler handler;
    };
    static const Command kCommands[];

    std::string Do(const Element& command, std::string& reports);

    std::string Accept(const Element&, std::string&) { return "success"; }
    std::string SessionBegin(const Element& command, std::string& reports);
    std::string InterfaceOpen(const Element& command, std::string& reports);
    std::string QuerySupport(const Element& command, std::string& reports);
    std::string GetVersion(const Element& command, std::string& reports);
    std::string GetVersionUser(const Element& command, std::string& reports);
    std::string MessageRelay(const Element& command, std::string& reports);
    std::string ScanBegin(const Element& command, std::string& reports);
    std::string ScanEnd(const Element& command, std::string& reports);
    std::string SetInput(const Element& command, std::string& reports);
    std::string GetOutput(const Element& command, std::string& reports);
    std::string ImageEnd(const Element& command, std::string& reports);

    const std::string m_name;
    void (*const m_change)(Picture&);
    std::mutex m_lock;
    Script m_script;
    Images m_images;
    CustomColors m_colors;
    std::deque<std::string> m_kept;  // without image ends: those that somebody may still need
    size_t m_keeps = 0;              // 0: until the image end
    Element m_input;
    bool m_hasinput = false;
};
