// Answers one task at a time: Answer parses it, Do finds a status for its command, and the reply
// carries that status and the reports the handler appended. The script has the first word and can
// replace the answer of a command or delay and pad the reply. An image goes through a single slot,
// which SetInput fills and GetOutput empties, giving back a changed image in a new file. That file
// lives until its image end, until enough newer ones have come in a session without image ends, or
// until the scan ends.
#define OS_UNIT "processor"

#include "sim/ziriv/processor.h"

#include <chrono>
#include <cstdio>
#include <thread>
#include <utility>

#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

// Searched by name from the top. Commands with Accept succeed without any effect; a name that
// isn't here may still belong to the custom colours.
const Processor::Command Processor::kCommands[] = {
    {"interfaceopen", &Processor::InterfaceOpen},
    {"interfaceclose", &Processor::Accept},
    {"sessionbegin", &Processor::SessionBegin},
    {"sessionend", &Processor::Accept},
    {"querysupport", &Processor::QuerySupport},
    {"getversion", &Processor::GetVersion},
    {"getversionuser", &Processor::GetVersionUser},
    {"resourcebegin", &Processor::Accept},
    {"resourceend", &Processor::Accept},
    {"messagerelay", &Processor::MessageRelay},
    {"getecdo", &Processor::Accept},

    {"setupbegin", &Processor::Accept},
    {"setconfig", &Processor::Accept},
    {"stampconfig", &Processor::Accept},
    {"createcamera", &Processor::Accept},
    {"windowadd", &Processor::Accept},
    {"setwindoworder", &Processor::Accept},
    {"setupend", &Processor::Accept},

    {"scanbegin", &Processor::ScanBegin},
    {"setinput", &Processor::SetInput},
    {"settoggle", &Processor::Accept},
    {"setbaffle", &Processor::Accept},
    {"getoutput", &Processor::GetOutput},
    {"imageend", &Processor::ImageEnd},
    {"scanend", &Processor::ScanEnd},
};

std::string Processor::Answer(const std::string& task)
{
    // Held to the end, through a scripted delay too, so other callers wait that long.
    const std::lock_guard lock(m_lock);
    Element document;
    if (!document.Parse(task.c_str()) || document.children.empty())
        return COsXmlTask::ReportStatusFail();
    // Only the first command of a task is carried out.
    const Element& command = document.children.front();
    const std::string name = m_name + "." + command.name;
    ScriptLog(name, command.text);
    std::string reports;
    const std::string status = Do(command, reports);
    // Looked up after Do, because interfaceopen reads the script there and its own delay may come
    // from the new one.
    if (const auto duration = m_script.durations.find(name); duration != m_script.durations.end())
        std::this_thread::sleep_for(std::chrono::milliseconds(duration->second));
    for (ScriptPad& pad : m_script.pads)
        if (pad.command == name && pad.times != 0) {
            // A positive count runs down to 0 and then the pad is skipped; a negative one never
            // runs out.
            pad.times -= pad.times > 0;
            reports += Tag("padding", std::string(static_cast<size_t>(pad.bytes), '-'));
        }

    // The buffer grows with the reports, so padding of any length leaves 65536 bytes for the rest
    // of the reply.
    COsXmlTask reply(nullptr, static_cast<uint32_t>(65536 + reports.size()));
    const int id = COsXmlTask::GetTaskId(task.c_str());
    reply.StartTask(id, id, status.c_str(), nullptr);
    if (!reports.empty())
        reply.AddPassThrough(reports.c_str());
    reply.FinalizeTask();
    return reply.GetTaskBuffer();
}

std::string Processor::Do(const Element& command, std::string& reports)
{
    const std::string name = m_name + "." + command.name;
    // Read before the script is asked for an answer, so that a new script can already refuse this
    // command.
    if (command.name == "interfaceopen")
        m_script = Script::Read();
    // A scripted answer stands in for the handler, which then doesn't run: a refused setinput
    // leaves the slot as it was. With "lostfile" the output is made as usual, but its file is
    // deleted, so the reply names one that is gone.
    if (const std::string refusal = m_script.TakeAnswer(name); refusal == "lostfile") {
        const std::string status = GetOutput(command, reports);
        // GetOutput puts the file name first and in CDATA, and reports was empty before, so the
        // first CDATA is that name.
        std::remove(Between(reports, "<![CDATA[", "]]>").c_str());
        return status;
    } else if (!refusal.empty()) {
        return refusal;
    }
    for (const Command& known : kCommands)
        if (command.name == known.name)
            return (this->*known.handler)(command, reports);
    if (CustomColors::Knows(command.name))
        return m_colors.Do(command, reports);
    OsLogError("unknown command...<%s>", command.name.c_str());
    return "fail";
}

std::string Processor::InterfaceOpen(const Element&, std::string& reports)
{
    if (m_name == "drvlet")
        reports += Tag("reportdrvletquarn", Tag("name", m_name));
    return "success";
}

std::string Processor::SessionBegin(const Element& command, std::string&)
{
    constexpr size_t kWithoutImageEnds = 32;
    // Without image ends nobody says when a file is done with, so the newest 32 are kept; 0 leaves
    // the release to ImageEnd.
    m_keeps = command.Get("imageendmode") == "true" ? 0 : kWithoutImageEnds;
    return "success";
}

std::string Processor::QuerySupport(const Element&, std::string& reports)
{
    reports += Tag("reportinquiry", Tag("enum", Tag("id", std::string("language")) + Tag("value", std::string("en_usa"))));
    return "success";
}

std::string Processor::GetVersion(const Element&, std::string& reports)
{
    reports += Tag("reportversion", Tag("versionnumber", 6101200));
    return "success";
}

std::string Processor::GetVersionUser(const Element&, std::string& reports)
{
    reports += Tag("reportversionuser", Tag("versiontext", std::string("6.10.12 simulated")));
    return "success";
}

std::string Processor::MessageRelay(const Element&, std::string&)
{
    return "endofmessages";
}

// ---- Scan ----

std::string Processor::ScanBegin(const Element&, std::string&)
{
    m_script.ReadAgain();
    // An image left over from an earlier scan must not come out in this one.
    m_hasinput = false;
    return "success";
}

std::string Processor::ScanEnd(const Element&, std::string&)
{
    m_hasinput = false;
    // The names go together with the files; otherwise a later GetOutput would release files that
    // are already gone.
    m_kept.clear();
    m_images.ReleaseAll();
    return "success";
}

std::string Processor::SetInput(const Element& command, std::string&)
{
    if (m_hasinput)
        return "busy";
    // A copy, because the command belongs to the document that Answer drops on return.
    m_input = command;
    m_hasinput = true;
    return "success";
}

std::string Processor::GetOutput(const Element&, std::string& reports)
{
    // The slot is emptied before anything can fail, so a bad image is reported once and the next
    // call gives "endofoutput".
    if (!std::exchange(m_hasinput, false))
        return "endofoutput";
    Picture picture;
    if (!picture.Read(m_input)) {
        OsLogError("not an image...<%s>", m_input.text.c_str());
        return "fail";
    }
    m_change(picture);
    const std::vector<uint8_t> data = picture.Data();
    const std::string file = m_images.Keep(data);
    if (file.empty())
        return "nomemory";
    if (m_keeps)
        m_kept.push_back(file);
    // With a limit of 32, the 33rd image releases the first. With 0 nothing is added above, and
    // the loop clears what a session without image ends has left.
    for (; m_kept.size() > m_keeps; m_kept.pop_front())
        m_images.Release(m_kept.front());

    std::string report = CdataTag("imagefilename", file);
    // The other fields go back in the order and with the text in which they came. Only size and
    // height are new, since the change may alter both; a field that the input lacked isn't added.
    for (const Element& field : m_input.children) {
        if (field.name == "imagesize")
            report += Tag(field.name, static_cast<long>(data.size()));
        else if (field.name == "imageheight")
            report += Tag(field.name, picture.Height());
        else if (field.name != "imagefilename")
            report += Tag(field.name, field.text);
    }
    reports += Tag("reportimage", report);
    return "success";
}

std::string Processor::ImageEnd(const Element& command, std::string&)
{
    // The name must be one that m_images still holds, as GetOutput reported it.
    return m_images.Release(command.Get("imagefilename")) ? "success" : "fail";
}
