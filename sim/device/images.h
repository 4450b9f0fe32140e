#pragma once
// The images that the driver hasn't given back yet, each in a file of its own. Files live in memory when there is room.
// Those of returned images are used again, so that the module is faster than any application that reads its images.

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <vector>

class Images {
public:
    // The piece of an image that begins at an offset; an empty one is a failure.
    using Pieces = std::function<std::span<const uint8_t>(size_t)>;

    // kind: a folder in each name, by which the driver knows an image's maker; empty for the scanner.
    explicit Images(std::string kind = "") : m_kind(std::move(kind)) {}
    ~Images();
    Images(const Images&) = delete;
    Images& operator=(const Images&) = delete;

    // The file's name; empty when it can't be written. Images of one page (0: none) are equal but for the given bytes.
    std::string Keep(const std::vector<uint8_t>& data, uint64_t page = 0, size_t from = 0, size_t to = 0);
    // The same for an image that comes in pieces.
    std::string KeepPieces(size_t size, const Pieces& next);
    bool Release(const std::string& file);  // false for a name that no image has
    void ReleaseAll();

private:
    struct Returned {
        std::string file;
        uint64_t page;
    };
    Returned TakeReturned(uint64_t page);
    std::string NewFile(uint64_t page, bool& samepage);

    const std::string m_kind;
    std::mutex m_lock;
    std::string m_folder;
    std::map<std::string, uint64_t> m_files;  // with the page of each
    std::vector<Returned> m_returned;
    int m_counter = 0;
};
