#pragma once
// The channel to the driver-assistant program, which may take an entry of the image queue before the front end sees it.
// Without such a program nothing is taken.

#include <cstdint>

enum EDRVASSISTANTACTION : int32_t;
class CDrvAssistantAction;

class CDrvAssistant {
public:
    // 0: not taken.
    int Action(EDRVASSISTANTACTION, CDrvAssistantAction*) { return 0; }
};
