// How fast messages are judged: all mails of the folders given, and hostile ones of 200 KB.
//   build/benchmarks/judging_benchmark FOLDER...
#include "base/Files.h"
#include "engine/scoring/judging/Judge.h"
#include <ctime>
#include <filesystem>
#include <iostream>

namespace {

/// Of the processor, so that other programs don't count.
double Seconds(const std::string &mail) {
  // The mail is already in memory when the clock starts, so reading files isn't counted. Judge
  // gets its default request here, without the flag that lifts the limits.
  const std::clock_t start = std::clock();
  Judge(mail);
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// Only whole pieces are added, so the text may run a little over the size. An empty piece would
// never end the loop.
std::string Filled(const std::string &piece) {
  std::string body;
  while (body.size() < 200'000) body += piece;
  return body;
}

} // namespace

int main(int count, char **folders) {
  // Loads the shared keywords, whose cost would otherwise fall on the first mail measured.
  Judge(Letter("The keywords are made ready at first use."));
  double time = 0;
  int mails = 0;
  for (int i = 1; i < count; ++i)
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folders[i]))
      if (entry.is_regular_file()) {
        time += Seconds(ReadFile(entry.path()));
        ++mails;
      }
  if (mails > 0) std::cout << mails << " mails, " << static_cast<int>(mails / time) << " a second\n";

  // Each round makes the message so far the content of another and adds about 2 KB of header, so
  // some hundred messages end up inside one another.
  std::string nested = Letter("Hello");
  while (nested.size() < 200'000)
    nested = "Content-Type: message/rfc822\r\nX: " + std::string(2000, 'a') + "\r\n\r\n" + nested;
  // Each entry repeats one thing that could cost a check more than its size suggests. "links" has
  // the same address over and over, "other links" a new one each time, so that remembering
  // addresses helps only the first. "brackets" and "recipients" put the load into a header field
  // instead of the body.
  const std::pair<const char *, std::string> hostile[] = {
      {"dashes", Letter(Filled("----"))},
      {"words", Letter(Filled("garden window summer "))},
      {"links", Letter(Filled("http://a1.example/b?c=d&e=f "))},
      {"other links", Letter([] {
         std::string text;
         for (int i = 0; text.size() < 200'000; ++i)
           text += "http://a" + std::to_string(i) + ".example/b?c=" + std::to_string(i) + "\n";
         return text;
       }())},
      {"addresses", Letter(Filled("a.b@c.example, "))},
      {"spaced letters", Letter(Filled("v i a g r "))},
      {"random words", Letter(Filled("xkqzjw qzxvbn "))},
      {"phone numbers", Letter(Filled("+1 (202) 555-0123 "))},
      {"tags", Letter(Filled("<b><i><font color=red>"), "", "text/html")},
      {"comments", Letter(Filled("<!-- garden window -->"), "", "text/html")},
      {"brackets", Letter("Hello", "Received: from a (" + Filled("(") + " by b; Mon, 04 Sep 2006 10:00:00 +0000\r\n")},
      {"recipients", Letter("Hello", "To: " + Filled("a.b@c.example, ") + "\r\n")},
      {"nested", nested},
  };
  for (const auto &[name, mail] : hostile)
    std::cout << name << ": " << static_cast<int>(Seconds(mail) * 1000) << " ms\n";
}
