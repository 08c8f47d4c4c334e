// Messages a second, taken apart and every part decoded: this room beside GMime and Python's email package.
//   engine_scoring_mime_benchmark FOLDER...
// GMime only undoes the transfer encodings; this room also brings the texts to Windows-1252 and chooses the
// readable ones, but decodes only the beginning of application data.
#include "engine/scoring/mime/BlockMsg.h"
#include "support/Seconds.h"
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <gmime/gmime.h>
#include <iterator>

namespace {

constexpr int Rounds = 15;

std::vector<std::string> ReadMessages(const std::vector<std::string> &folders) {
  std::vector<std::string> messages;
  for (const std::string &folder : folders) {
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folder)) {
      if (entry.path().extension() != ".eml") continue;
      std::ifstream file(entry.path(), std::ios::binary);
      messages.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
  }
  return messages;
}

size_t ParseHere(const std::vector<std::string> &messages) {
  static TBlockMsg message;
  std::string buffer;
  size_t decoded = 0;
  for (const std::string &text : messages) {
    buffer = text; // the parser writes into it
    message.Clear();
    message.Parse(buffer);
    for (TBlockPart *part : message.Parts) decoded += static_cast<size_t>(part->DecodeContent().Len);
  }
  return decoded;
}

void DecodeGMimePart(GMimeObject *, GMimeObject *part, gpointer decoded) {
  if (!GMIME_IS_PART(part)) return;
  GMimeStream *content = g_mime_stream_mem_new();
  if (GMimeDataWrapper *wrapper = g_mime_part_get_content(GMIME_PART(part)))
    g_mime_data_wrapper_write_to_stream(wrapper, content);
  *static_cast<size_t *>(decoded) += static_cast<size_t>(g_mime_stream_length(content));
  g_object_unref(content);
}

size_t ParseWithGMime(const std::vector<std::string> &messages) {
  size_t decoded = 0;
  for (const std::string &text : messages) {
    GMimeStream *stream = g_mime_stream_mem_new_with_buffer(text.data(), text.size());
    GMimeParser *parser = g_mime_parser_new_with_stream(stream);
    if (GMimeMessage *message = g_mime_parser_construct_message(parser, nullptr)) {
      g_mime_message_foreach(message, DecodeGMimePart, &decoded);
      g_object_unref(message);
    }
    g_object_unref(parser);
    g_object_unref(stream);
  }
  return decoded;
}

double PythonSeconds(const std::vector<std::string> &folders) {
  std::string command = R"(python3 -c '
import email, pathlib, sys, time
texts = [f.read_bytes() for folder in sys.argv[1:] for f in pathlib.Path(folder).rglob("*.eml")]
start = time.perf_counter()
for text in texts:
    for part in email.message_from_bytes(text).walk():
        part.get_payload(decode=True)
print(time.perf_counter() - start)' )";
  for (const std::string &folder : folders) command += " '" + folder + "'";
  double seconds = 0;
  if (FILE *python = popen(command.c_str(), "r")) {
    if (std::fscanf(python, "%lf", &seconds) != 1) seconds = 0;
    pclose(python);
  }
  return seconds;
}

} // namespace

int main(int count, char **arguments) {
  const std::vector<std::string> folders(arguments + 1, arguments + count);
  const std::vector<std::string> messages = ReadMessages(folders);
  if (messages.empty()) {
    std::fprintf(stderr, "usage: %s FOLDER... (of .eml files)\n", arguments[0]);
    return 1;
  }
  size_t bytes = 0;
  for (const std::string &text : messages) bytes += text.size();

  g_mime_init();
  std::vector<double> here, gmime;
  for (int round = 0; round < Rounds; ++round) {
    here.push_back(Seconds([&messages] { ParseHere(messages); }));
    gmime.push_back(Seconds([&messages] { ParseWithGMime(messages); }));
  }
  auto median = [](std::vector<double> &times) {
    std::nth_element(times.begin(), times.begin() + Rounds / 2, times.end());
    return times[Rounds / 2];
  };
  const double ours = median(here);
  auto print = [&](const char *name, double seconds) {
    std::printf("%-8s %9.0f messages/s %8.1f MB/s   %5.2f times our time\n", name,
                static_cast<double>(messages.size()) / seconds, static_cast<double>(bytes) / seconds / 1e6,
                seconds / ours);
  };
  std::printf("%zu messages, %.1f MB\n", messages.size(), static_cast<double>(bytes) / 1e6);
  print("here", ours);
  print("GMime", median(gmime));
  print("Python", PythonSeconds(folders));
}
