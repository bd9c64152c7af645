// Connects a fuzzer (fuzz.h) to libFuzzer, or gives it a main() that checks its seeds.
#include <filesystem>
#include <fstream>
#include <random>

#include <unistd.h>

#include "base/file_writing.h"
#include "tests/support/fuzz.h"

using namespace tolmo;

void fuzz::expect(bool holds, std::string const& otherwise) {
    if (holds) return;
    (void)write_all(STDERR_FILENO, otherwise + "\n");
    // An abort rather than an exit, since libFuzzer takes it for a crash and saves the input.
    std::abort();
}

#ifndef WITH_LIBFUZZER

int main() {
    // The first seed that fails ends the program, so those after it stay unchecked.
    for (auto const& seed : fuzz::seeds()) fuzz::check(seed);
}

#else

namespace {

std::vector<std::string> texts_of_seeds;

// Takes the text between each pair of quotes: {"a": "b"} gives a and b. A last quote without a
// partner gives nothing, and a backslash does not shield a quote. The views point into `input`,
// which the mutator needs to find their place.
std::vector<std::string_view> quoted_texts(std::string_view input) {
    std::vector<std::string_view> texts;
    for (fuzz::take_until(input, "\""); input.contains('"'); fuzz::take_until(input, "\""))
        texts.push_back(fuzz::take_until(input, "\""));
    return texts;
}

}  // namespace

extern "C" {

std::size_t LLVMFuzzerMutate(char* data, std::size_t size, std::size_t room);

// Lays the seeds into PROGRAM.corpus, the folder that tests/fuzz names to libFuzzer.
int LLVMFuzzerInitialize(int*, char*** arguments) {
    std::filesystem::path const corpus = std::string(**arguments) + ".corpus";
    create_directories(corpus);
    for (int number = 0; auto const& seed : fuzz::seeds()) {
        std::ofstream(corpus / ("seed-" + std::to_string(number++))) << seed;
        // Copied, because the seeds are gone after the loop.
        for (auto text : quoted_texts(seed)) texts_of_seeds.emplace_back(text);
    }
    // `unique` drops only equal neighbours, hence the sorting.
    std::ranges::sort(texts_of_seeds);
    texts_of_seeds.erase(std::ranges::unique(texts_of_seeds).begin(), texts_of_seeds.end());
    return 0;
}

// Most changes of bytes only break JSON's syntax, so every other change stays inside one quoted text.
std::size_t LLVMFuzzerCustomMutator(char* data, std::size_t size, std::size_t room, unsigned seed) {
    std::minstd_rand random(seed);
    auto const texts = quoted_texts({data, size});
    if (texts.empty() || texts_of_seeds.empty() || random() % 2) return LLVMFuzzerMutate(data, size, room);

    auto const old = texts[random() % texts.size()];
    std::string text(old);
    auto const& other = texts_of_seeds[random() % texts_of_seeds.size()];
    // An empty text is always replaced, so the last branch has at least one byte to change.
    if (auto const way = random() % 3; way == 0 || text.empty()) {
        text = other;
    } else if (way == 1) {
        text += "/" + other;
    } else {
        // Lets the text grow by up to 16 bytes, then cuts it to the size that was used.
        text.resize(old.size() + 16);
        text.resize(LLVMFuzzerMutate(text.data(), old.size(), text.size()));
    }
    // Works on a copy, as `old` lies within `data`. Whatever exceeds `room` is cut off.
    return std::string(data, size).replace(old.data() - data, old.size(), text).copy(data, room);
}

int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
    fuzz::check({data, size});
    return 0;
}
}

#endif
