/*
 * Holds the request and progress of a log package; its atomic members pass between caller and
 * worker without a lock.
 */
#pragma once

#include <atomic>
#include <string>

class COsThread;

// The log package that is being written.
struct DevSaveLog {
    COsThread* thread = nullptr;
    std::atomic<int> state{0};
    std::atomic<bool> cancel{false};
    std::atomic<unsigned long long> bytesdone{0};
    std::atomic<unsigned long long> bytestotal{0};
    std::string file;
    std::string text;
    bool saveimages = false;
};
