#pragma once
// All settings of one moment, apart from what RememberAll holds: commands remember over that while a window is open.

#include <string>
#include <vector>

class CDbDatum;

struct DbKept {
    struct Value {
        CDbDatum* datum;
        int number;
        std::string text;  // of an enumeration: the keyword
        std::vector<int> selection;
    };
    std::string profile;
    bool profilemodified = false;
    std::vector<Value> values;
    std::string rules;  // of sorting
};
