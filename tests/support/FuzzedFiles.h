// For fuzzers of readers that take a file: its bytes lie in memory, and nobody is at the screen.
#pragma once
#include "shared/Ask.h"
#include "support/TemporaryFolder.h"
#include <cstdint>
#include <cstdio>
#include <cstdlib>

struct TSilentAsk : TAsk {
  /// Not yes to another try, which would fail for ever.
  TAnswer Ask(const TQuestion &question) override {
    return {.button = question.buttonCaptions.find("qsRetry") == std::string::npos ? Modal::Yes : Modal::No};
  }
  TTextAnswer AskText(const TTextQuestion &) override { return {}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return 0; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return {}; }
  bool AskCredentials(TCredentials &) override { return false; }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &action) override {
    struct TNone : TProgress {
      bool Step(int64_t, int64_t) override { return true; }
      void Say(std::string_view) override {}
    } none;
    action(none);
  }
};

inline std::string_view BytesOf(const uint8_t *data, size_t size) {
  return {reinterpret_cast<const char *>(data), size};
}

/// The path of a file in memory that holds these bytes, until the next call with the same name.
inline std::string FileWith(std::string_view bytes, const std::string &name) {
  static const TTemporaryFolder disk(MemoryDisk());
  const std::string path = disk / name;
  std::ofstream(path, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  return path;
}

/// Up to the next byte 1, which is taken too: several files in one input.
inline std::string_view TakePart(std::string_view &bytes) {
  const std::string_view part = bytes.substr(0, bytes.find('\1'));
  bytes.remove_prefix(std::min(part.size() + 1, bytes.size()));
  return part;
}

inline void Expect(bool holds, const char *what) {
  if (holds) return;
  std::fprintf(stderr, "%s\n", what);
  std::abort();
}
