// Sends personalised messages of 100 KB over one connection to postfix's smtp-sink, beside postfix's own
// smtp-source, which sends ready bytes of the same size.
#include "message/MsgBuilder.h"
#include "sending/smtp/SPAM.h"
#include "support/Seconds.h"
#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// Rounds is odd so that one round lies in the middle: 7 / 2 = 3, with three slower ratios before
// it and three faster ones behind it once they are sorted.
constexpr int Messages = 2'000, Rounds = 7, Port = 20'725;

// Gives back the process without waiting for it, so the caller has to call waitpid. The pointers
// lead into command, which is a copy of its own and lives until the program has been started.
pid_t Start(std::vector<std::string> command) {
  std::vector<char *> arguments;
  for (auto &text : command) arguments.push_back(text.data());
  // The list of arguments has no length of its own; the null pointer marks its end.
  arguments.push_back(nullptr);
  pid_t process = -1;
  if (posix_spawnp(&process, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0) {
    std::fprintf(stderr, "%s can't be started: is postfix installed?\n", command[0].c_str());
    std::exit(1);
  }
  return process;
}

long PeakMegabytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux counts ru_maxrss in kilobytes. It is the highest value so far, so it can't fall between
  // two calls.
  return usage.ru_maxrss / 1024;
}

TMessageSnapshot Newsletter() {
  TMessageSnapshot campaign;
  campaign.HeaderLines = {{"From", "Shop <shop@example.org>"},
                          {"To", " <{Email}>"},
                          {"Subject", "{Name}, our offers"},
                          {"Date", "{$DATE}"},
                          {"Message-ID", "{$MESSAGE-ID}"}};
  campaign.Columns = {{"Email", ContentKind::Email}, {"Name", ContentKind::FirstName}};
  campaign.HasHtml = true;
  campaign.Html = "<html><body>Hello {Name}\r\n";
  // Each turn adds 930 bytes, 28 for the paragraph and 902 for the filling, so 26 bytes grow to
  // 96,746 in 104 turns. Each paragraph has a {Name} of its own, which gives the builder something
  // to replace all through the text.
  while (campaign.Html.size() < 96'000)
    campaign.Html += "<p>An offer for {Name}</p>\r\n" + std::string(900, 'x') + "\r\n";
  campaign.Html += "</body></html>";
  return campaign;
}

} // namespace

int main() {
  const std::string server = "127.0.0.1:" + std::to_string(Port);
  const pid_t sink = Start({"/usr/sbin/smtp-sink", "-u", "nobody", server, "100"});
  // Start returns before the server listens; without the pause the first connection could be
  // refused.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  TMsgBuilder builder(Newsletter());
  TSPAM client({.Server = "127.0.0.1", .Sender = "shop@example.org", .Port = Port});
  TBuiltMessage message;
  const auto sendAll = [&] {
    for (int i = 0; i < Messages; ++i) {
      const std::string email = "person" + std::to_string(i) + "@example.org";
      // In the order of campaign.Columns: the address, then the name. These are views, so email
      // must live until the message has been built.
      const std::string_view fields[] = {email, "Zoé"};
      const TRecipient recipient{fields, i + 1};
      builder.Substitute(&recipient, message);
      std::vector<TDelivery> deliveries = {{email}};
      client.send(deliveries, message);
    }
  };
  long early = 0;
  std::vector<std::pair<double, double>> rounds; // how fast we are beside the other program, and messages a second
  for (int round = 0; round < Rounds; ++round) {
    const double ours = Seconds(sendAll);
    if (round == 0) early = PeakMegabytes();
    // Must come after sendAll, which leaves its last message behind: its size is what smtp-source
    // is told to send. The time includes starting that program and waiting for its end.
    const double theirs = Seconds([&] {
      waitpid(Start({"/usr/sbin/smtp-source", "-d", "-l", std::to_string(message.Size()), "-m",
                     std::to_string(Messages), "-f", "shop@example.org", "-t", "person@example.org", server}),
              nullptr, 0);
    });
    rounds.emplace_back(theirs / ours, Messages / ours);
  }
  kill(sink, SIGTERM);
  waitpid(sink, nullptr, 0);
  // Pairs are compared by their first value, so the middle one is the median ratio, and speed is
  // that of the same round, not a median of its own.
  std::sort(rounds.begin(), rounds.end());
  const auto &[ratio, speed] = rounds[Rounds / 2];
  std::printf("%zu bytes a message: %.0f built and sent a second, %.2f times as many as smtp-source sends (%.2f to "
              "%.2f in %d rounds)\n",
              message.Size(), speed, ratio, rounds.front().first, rounds.back().first, Rounds);
  std::printf("memory: %ld MB after the first round, %ld MB at the end\n", early, PeakMegabytes());
}
