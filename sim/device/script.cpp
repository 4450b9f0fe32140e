// Turns the simulation's text file into a Script: the feeder's steps in order, timed events, and
// rules for refusing, padding or delaying commands. Each reading starts from the defaults, and
// ReadAgain carries over what the former one had left of its answers and pads. TakeAnswer uses the
// refusals up as commands come in. The log and the flatbed's switch are files beside the script,
// so without a script nothing is logged and the flatbed is never off.
#define OS_UNIT "script"

#include "sim/device/script.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"

namespace {

// An empty variable counts as none.
const char* ScriptFile()
{
    const char* const file = getenv("ZOR_SIMSCRIPT");
    return file && *file ? file : nullptr;
}

}  // namespace

// name=value name=value
static ScriptFields ReadFields(std::istream& words)
{
    // Takes the rest of the line. Each word is split at its first equals sign, so a=b=c gives a
    // and b=c; a word without one is dropped.
    ScriptFields fields;
    for (std::string field; words >> field;)
        if (const size_t equals = field.find('='); equals != std::string::npos)
            fields.emplace_back(field.substr(0, equals), field.substr(equals + 1));
    return fields;
}

Script Script::Read()
{
    Script script;
    // The pattern for the sheets to come. Steps get copies of it, so a paper line changes only the
    // sheets below it.
    ScriptStep sheet = Page();
    const char* const file = ScriptFile();
    if (!file) {
        script.steps.assign(3, sheet);
        script.refills = true;
        return script;
    }
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(0, line.find('#')));
        std::string word;
        if (!(words >> word))
            continue;
        if (word == "inquiry") {
            words >> script.inquiry;
        } else if (word == "model") {
            // The rest of the line, since a model's name may hold blanks.
            std::getline(words >> std::ws, script.model);
        } else if (word == "lacks") {
            words >> script.lacks;
        } else if (word == "accessory") {
            words >> script.accessory;
        } else if (word == "lampswarming") {
            words >> script.lampseconds;
        } else if (word == "paper") {
            words >> sheet.width >> sheet.height;
        } else if (word == "sheet" || word == "sheets") {
            int count = 1;
            if (word == "sheets")
                words >> count;
            // The number had to be read first, because ReadFields takes all that is left.
            ScriptStep step = sheet;
            step.fields = ReadFields(words);
            script.steps.insert(script.steps.end(), std::max(count, 0), step);
        } else if (word == "setupend") {
            script.setupend = ReadFields(words);
        } else if (word == "scanend") {
            script.scanend = ReadFields(words);
        } else if (word == "pause") {
            ScriptStep step = {.kind = ScriptStep::Pause};
            words >> step.milliseconds;
            script.steps.push_back(step);
        } else if (word == "after") {
            ScriptEvent event = {};
            words >> event.milliseconds >> event.name >> event.value;
            script.events.push_back(event);
        } else if (word == "answer") {
            ScriptAnswer answer = {.command = "", .status = "", .times = -1};
            words >> answer.command >> answer.status;
            // Without a number times keeps its -1. The stream has failed by then, so after stays 0
            // as well.
            if (int times; words >> times)
                answer.times = times;
            words >> answer.after;
            script.answers.push_back(answer);
        } else if (word == "pad") {
            ScriptPad pad = {.command = "", .bytes = 0, .times = -1};
            words >> pad.command >> pad.bytes;
            if (int times; words >> times)
                pad.times = times;
            script.pads.push_back(pad);
        } else if (word == "pieces") {
            words >> script.pieces;
        } else if (word == "takes") {
            // From here word is the command's name: "takes calibraterun 300" sets
            // durations["calibraterun"] to 300.
            words >> word;
            words >> script.durations[word];
        } else {
            // A misspelt keyword ends up here too, as a step with that status.
            script.steps.push_back({.kind = ScriptStep::Status, .status = word});
        }
    }
    return script;
}

void Script::ReadAgain()
{
    // The old lists with their lowered counts replace the new ones, so edited answer and pad lines
    // count only after a fresh Read.
    Script former = std::exchange(*this, Read());
    answers = std::move(former.answers);
    pads = std::move(former.pads);
}

std::string Script::TakeAnswer(const std::string& command)
{
    for (ScriptAnswer& answer : answers) {
        // after goes down only for this command, and only while the answer isn't used up. With
        // "fail 1 2" it lets two calls pass; the third finds 0, gets fail and takes times from 1
        // to 0.
        if (answer.command != command || answer.times == 0 || answer.after-- > 0)
            continue;
        // A times of -1 stays as it is and so never runs out.
        answer.times -= answer.times > 0;
        return answer.status;
    }
    return "";
}

bool ScriptIsFlatbedOff()
{
    const char* const file = ScriptFile();
    return file && access((std::string(file) + ".off").c_str(), F_OK) == 0;
}

void ScriptLog(const std::string& command, const std::string& content)
{
    const char* const file = ScriptFile();
    if (!file)
        return;
    std::string line = command + " ";
    for (const char c : content)
        if (c != '\n' && c != '\t')
            line += c;
    line += '\n';
    // Opened for appending and written in one go, so that tasks logged at the same time don't
    // overwrite each other.
    const OsDescriptor log(open((std::string(file) + ".log").c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666));
    if (!log || write(log.Get(), line.data(), line.size()) != static_cast<ssize_t>(line.size()))
        OsLogError("can't log the task...<%s>", command.c_str());
}
