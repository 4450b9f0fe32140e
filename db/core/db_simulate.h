#pragma once
// What the front end asks for when it opens a session: options for debugging, and a simulated scanner. Lists end at the
// first entry whose text is empty.

#include <cstdint>

struct DbSimulateFlag {
    char id[255];
    char value[255];
    char text[1024];
};

struct DbSimulate {
    char simulation[64];
    char model[32][255];
    char flatbed[8][255];
    char flatbedintegrated[255];
    uint8_t modelselected[32];  // one for each model
    DbSimulateFlag flag[32];
};

struct DbDebug {
    char logging[64];
    int32_t logginglevel;
    char imagesfromscanner[64];
    char imagestoapp[64];  // "on": what the application gets is also kept in the log folder
};
