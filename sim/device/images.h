#pragma once
// The images that the driver hasn't given back yet, each in a file of its own.

#include <cstdint>
#include <mutex>
#include <set>
#include <string>
#include <vector>

class Images {
public:
    ~Images() { ReleaseAll(); }

    // The file's name; empty when it can't be written.
    std::string Keep(const std::vector<uint8_t>& data);
    bool Release(const std::string& file);  // false for a name that no image has
    void ReleaseAll();

private:
    std::mutex m_lock;
    std::set<std::string> m_files;
    int m_counter = 0;
};
