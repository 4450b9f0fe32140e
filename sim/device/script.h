#pragma once
// What happens to the simulated scanner. The environment variable ZOR_SIMSCRIPT names a text file; without one the feeder
// has three sheets, or as many as are asked for. The file is read when the interface is opened and again at each scan, so a
// paper jam is cleared by taking its line out.
//
//     inquiry everything        the scanner is the one of sim/models/everything.xml (feeder, everything, flatbed)
//     model Demo 1015           it reports that model of db/data/models.tsv (at first Demo 1000)
//     lacks paperdetectable     its inquiry doesn't name this feature, or has no such block: sortpatch
//                               (serialnumber: it tells that one only when it is asked)
//     accessory zor_platen      a flatbed accessory with a module of its own, in the lib folder of that model
//     lampswarming 2            the lamps need two seconds after the first scanbegin or calibratebegin
//     paper 9920 14030          the following sheets have this size, in 1/1200 inch (8.5 x 11 inches at first)
//     sheet                     a sheet; with fields for the report of its images: sheet multifeed=true patchtype=patchtype4
//                               (rear.blankimagecontent=0: of the rear one only)
//     sheets 5                  five of them
//     pause 200                 the next sheet comes after 200 ms: noimageready
//     paperjam                  the scan ends here with this status; any status word will do
//     disconnected              the cable is pulled out here, until the interface is opened anew
//     setupend skipimageprocessing=true  with fields for the report at the end of the set-up for a scan
//     scanend stampcount=8      and for the one at the end of a scan
//     after 100 button 2        a panel button, 100 ms after the driver asked for buttons
//     after 100 disconnected    and "connected", after it asked for the connection
//     answer resourcelock busy 2  this command is refused with that status twice (without a number: always)
//     answer setconfig fail 1 2   once, after it has been answered twice
//     answer getoutput exception 1  the module throws one
//     answer ziriv.getoutput lostfile 1  it answers with an image whose file isn't there
//     pad ziriv.setinput 40000 1  the reply is that many bytes longer, once
//     pieces 3                  image processing sends each reply in three pieces
//     takes calibraterun 300    this command answers after 300 ms
//
// While there is a file ZOR_SIMSCRIPT + ".off", the flatbed accessory is switched off.
//
// Every task that the module gets is written to the file ZOR_SIMSCRIPT + ".log": one line with the command, a blank and the
// task's content. The commands of a flatbed accessory's module are called flatbed.resourcelock and so on, here and there,
// those of image processing and of the drvlet ziriv.setinput and drvlet.setinput.
// The event libraries write theirs there too: service.monitorbegin, event.configureset, http.userchanged,
// legacy.setocpbuttons. "answer" and "takes" know these names as well.

#include <map>
#include <string>
#include <utility>
#include <vector>

using ScriptFields = std::vector<std::pair<std::string, std::string>>;

struct ScriptStep {
    enum Kind { Sheet, Pause, Status } kind;
    int milliseconds = 0;
    std::string status;
    int width = 0;  // 1/1200 inch
    int height = 0;
    ScriptFields fields;
};

struct ScriptEvent {
    int milliseconds;
    std::string name;  // button, disconnected, connected
    std::string value;
};

struct ScriptAnswer {
    std::string command;
    std::string status;
    int times;  // -1: always
    int after = 0;
};

struct ScriptPad {
    std::string command;
    int bytes;
    int times;  // -1: always
};

struct Script {
    std::string inquiry = "feeder";
    std::string model = "Demo 1000";
    std::string lacks;
    std::string accessory;
    int lampseconds = 0;
    std::vector<ScriptStep> steps;
    std::vector<ScriptEvent> events;
    std::vector<ScriptAnswer> answers;
    std::vector<ScriptPad> pads;
    int pieces = 1;
    ScriptFields setupend;
    ScriptFields scanend;
    std::map<std::string, int> durations;  // milliseconds by command
    bool refills = false;                  // there is always enough paper

    static Script Read();
    void ReadAgain();  // but for answers and pads: those that were used up stay so
    // The status that a command is refused with; empty when it isn't.
    std::string TakeAnswer(const std::string& command);
    static ScriptStep Page() { return {.kind = ScriptStep::Sheet, .width = 10200, .height = 13200}; }
};

bool ScriptIsFlatbedOff();

// Appends a task to the script's log.
void ScriptLog(const std::string& command, const std::string& content);
