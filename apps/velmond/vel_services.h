#pragma once
// The services that run on this computer, whoever's they are: each velmond that was started with "-d". Others install, stop
// or ask, and end by themselves.

#include <sys/types.h>

#include <map>
#include <string>
#include <vector>

class COsThread;

// Whether such a command line asks for the service.
bool VelIsService(const std::vector<std::string>& arguments);

std::vector<pid_t> VelFindServices();  // without the calling process

// What such a process was started with ("NAME=value"). Nothing when it is another user's.
std::vector<std::string> VelVariablesOf(pid_t process);

// An installation, which stops every service, gives each user his own back, with the display and the bus that he had.
class VelFormerServices {
public:
    void Note();  // before each stop: meanwhile an application may have started one
    // False when the administrator gets one, too: he had it, or nobody did.
    bool Restore();
    bool IsComplete() const { return m_complete; }  // false when somebody hasn't got his back

    // An update stops them in one process and starts them in its child, both of root's.
    void HandOver(COsThread& child) const;
    void TakeOver();

private:
    struct Former {
        std::vector<std::string> variables;
        std::string group;  // the file that takes processes into the login session that it belonged to
    };
    std::map<uid_t, Former> m_former;
    bool m_complete = true;
};
