#define OS_UNIT "os_cosfile"
// The Burrows-Wheeler transform of one block: the last bytes of all its rotations in sorted order, and where in that
// order the block itself stands. Bytes with the same context come together, which the later stages make use of.

#include <algorithm>
#include <cstring>
#include <new>
#include <numeric>
#include <vector>

#include "os/core/os_habits.h"
#include "os/files/os_cosfileimpl.h"

namespace {

constexpr size_t kTransformMaxBlock = 65536;  // what fits the 16 bits of a row
constexpr int kTransformBytes = 256;

// A symbol times two; the lowest bit is set when the suffix that begins here is smaller than the next one ("rising").
using TransformCode = uint16_t;

// Sorts the suffixes of a text in linear time: only those at the begin of a rising stretch are sorted, by sorting the
// text of their ranks, and the order of all others follows from theirs. Row 0 also marks an empty place: no suffix is
// derived from it.
void TransformSortSuffixes(std::vector<TransformCode>& text, int symbols, std::vector<uint16_t>& rows)
{
    const int length = static_cast<int>(text.size());
    std::vector<int> bounds(symbols + 1);  // where the suffixes with each first symbol begin
    std::vector<int> next(symbols);
    for (int at = length - 1, rising = 0; at >= 0; --at) {
        if (at < length - 1 && text[at] >> 1 != text[at + 1] >> 1)
            rising = text[at] < text[at + 1];
        text[at] |= rising;
        ++bounds[(text[at] >> 1) + 1];
    }
    std::partial_sum(bounds.begin(), bounds.end(), bounds.begin());

    std::vector<uint16_t> starts;
    for (int at = 1; at < length; ++at)
        if (text[at] & 1 && !(text[at - 1] & 1))
            starts.push_back(static_cast<uint16_t>(at));
    const int count = static_cast<int>(starts.size());

    // Puts the starts in their present order behind the other suffixes of their symbol, and derives the rest.
    const auto derive = [&] {
        rows.assign(length, 0);
        std::copy(bounds.begin() + 1, bounds.end(), next.begin());
        for (int i = count - 1; i >= 0; --i)
            rows[--next[text[starts[i]] >> 1]] = starts[i];
        std::copy(bounds.begin(), bounds.end() - 1, next.begin());
        rows[next[text[length - 1] >> 1]++] = static_cast<uint16_t>(length - 1);
        for (int i = 0; i < length; ++i) {
            const int before = rows[i] - 1;
            if (before >= 0 && !(text[before] & 1))
                rows[next[text[before] >> 1]++] = static_cast<uint16_t>(before);
        }
        std::copy(bounds.begin() + 1, bounds.end(), next.begin());
        for (int i = length - 1; i >= 0; --i) {
            const int before = rows[i] - 1;
            if (before >= 0 && text[before] & 1)
                rows[--next[text[before] >> 1]] = static_cast<uint16_t>(before);
        }
    };
    derive();  // with unsorted starts: sorts the pieces from one start to the next
    if (count < 2)
        return;

    // Equal pieces get the same rank.
    std::vector<uint16_t> indices(length / 2 + 1);  // of the start at a place; two starts are never neighbours
    for (int i = 0; i < count; ++i)
        indices[starts[i] / 2] = static_cast<uint16_t>(i);
    std::vector<TransformCode> ranks(count);
    int rank = -1;
    int former = count - 1;
    for (const int at : rows) {
        if (at == 0 || !(text[at] & 1) || text[at - 1] & 1)
            continue;
        const int index = indices[at / 2];
        // The last piece ends with the text and equals no other.
        const int piece = index + 1 < count ? starts[index + 1] - at + 1 : 0;
        if (rank < 0 || !piece || former + 1 == count || starts[former + 1] - starts[former] + 1 != piece ||
            !std::equal(&text[at], &text[at] + piece, &text[starts[former]]))
            ++rank;
        ranks[index] = static_cast<TransformCode>(rank << 1);
        former = index;
    }
    std::vector<uint16_t> order(count);
    if (rank + 1 < count)
        TransformSortSuffixes(ranks, rank + 1, order);
    else
        for (int i = 0; i < count; ++i)
            order[ranks[i] >> 1] = static_cast<uint16_t>(i);
    for (uint16_t& row : order)
        row = starts[row];
    starts = std::move(order);
    derive();
}

// The smallest rotation of a block, and after how many bytes the block repeats itself.
struct TransformRotation {
    size_t first;
    size_t period;
};

TransformRotation TransformFindSmallest(std::span<const uint8_t> block)
{
    const size_t length = block.size();
    size_t one = 0;
    size_t other = 1;
    size_t same = 0;
    while (one < length && other < length && same < length) {
        const size_t i = one + same;
        const size_t j = other + same;
        const int difference = block[i < length ? i : i - length] - block[j < length ? j : j - length];
        if (difference == 0) {
            ++same;
            continue;
        }
        // None of the rotations that begin within the equal bytes can be the smallest.
        (difference > 0 ? one : other) += same + 1;
        other += one == other;
        same = 0;
    }
    return {std::min(one, other), same == length ? std::max(one, other) - std::min(one, other) : length};
}

uint32_t TransformBlock(uint8_t* out, std::span<const uint8_t> block)
{
    // From the smallest rotation on, the suffixes sort as the rotations do. Equal rotations of a block that repeats
    // itself stand together, the block itself first.
    const TransformRotation smallest = TransformFindSmallest(block);
    const size_t times = block.size() / smallest.period;
    std::vector<TransformCode> text(smallest.period);
    for (size_t i = 0; i < text.size(); ++i)
        text[i] = static_cast<TransformCode>(block[(smallest.first + i) % block.size()] << 1);
    std::vector<uint16_t> rows;
    TransformSortSuffixes(text, kTransformBytes, rows);

    const size_t blockrow = (smallest.period - smallest.first) % smallest.period;
    uint32_t index = 0;
    for (size_t i = 0; i < rows.size(); ++i) {
        const size_t row = rows[i];
        if (row == blockrow)
            index = static_cast<uint32_t>(i * times);
        memset(out + i * times, text[row ? row - 1 : text.size() - 1] >> 1, times);
    }
    return index;
}

}  // namespace

EOSSTS COsFileImpl::BWTTransform(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t* index)
{
    *index = 0;
    if (destination.size() < source.size() || source.size() > kTransformMaxBlock) {
        OsLogSerious("a_szOutput buffer is too small...");
        return OS_STS_FAIL;
    }
    if (source.empty())
        return OS_STS_SUCCESS;
    if (source.size() == 1) {
        destination[0] = source[0];
        *index = 1;  // as every reader has always got it
        return OS_STS_SUCCESS;
    }
    try {
        *index = TransformBlock(destination.data(), source);
    } catch (const std::bad_alloc&) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::BWTUntransform(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t index)
{
    if (destination.size() < source.size() || index > source.size()) {
        OsLogSerious("Output buffer is too small...");
        return OS_STS_FAIL;
    }
    // Where the row that follows each row ends in the source. The spare entry is that of a block of one byte.
    std::vector<uint32_t> next;
    try {
        next.resize(source.size() + 1);
    } catch (const std::bad_alloc&) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    uint32_t places[kTransformBytes + 1] = {};
    for (const uint8_t byte : source)
        ++places[byte + 1];
    std::partial_sum(std::begin(places), std::end(places), std::begin(places));
    for (size_t i = 0; i < source.size(); ++i)
        next[places[source[i]]++] = static_cast<uint32_t>(i);

    uint32_t row = next[index];
    for (size_t i = 0; i < source.size(); ++i) {
        destination[i] = source[row];
        row = next[row];
    }
    return OS_STS_SUCCESS;
}
