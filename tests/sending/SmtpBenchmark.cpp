// Sends personalised messages of 100 KB over one connection to postfix's smtp-sink, beside postfix's own
// smtp-source, which sends ready bytes of the same size.
#include "message/MsgBuilder.h"
#include "sending/SPAM.h"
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

constexpr int Messages = 10'000, Port = 20'725;

pid_t Start(std::vector<std::string> command) {
  std::vector<char *> arguments;
  for (auto &text : command) arguments.push_back(text.data());
  arguments.push_back(nullptr);
  pid_t process = -1;
  if (posix_spawnp(&process, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0) {
    std::fprintf(stderr, "%s can't be started: is postfix installed?\n", command[0].c_str());
    std::exit(1);
  }
  return process;
}

double Seconds(const std::function<void()> &work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

long PeakMegabytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss / 1024;
}

TMessageSnapshot Newsletter() {
  TMessageSnapshot campaign;
  campaign.HeaderLines = {{"From", "Shop <shop@example.org>"}, {"To", " <{Email}>"}, {"Subject", "{Name}, our offers"}, {"Date", "{$DATE}"}, {"Message-ID", "{$MESSAGE-ID}"}};
  campaign.Columns = {{"Email", 12}, {"Name", 2}};
  campaign.HasHtml = true;
  campaign.Html = "<html><body>Hello {Name}\r\n";
  while (campaign.Html.size() < 96'000) campaign.Html += "<p>An offer for {Name}</p>\r\n" + std::string(900, 'x') + "\r\n";
  campaign.Html += "</body></html>";
  return campaign;
}

} // namespace

int main() {
  const std::string server = "127.0.0.1:" + std::to_string(Port);
  const pid_t sink = Start({"/usr/sbin/smtp-sink", "-u", "nobody", server, "100"});
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  TMsgBuilder builder(Newsletter());
  TSPAM client({.Server = "127.0.0.1", .Sender = "shop@example.org", .Port = Port});
  TBuiltMessage message;
  long early = 0;
  const auto sendAll = [&] {
    for (int i = 0; i < Messages; ++i) {
      const std::string email = "person" + std::to_string(i) + "@example.org";
      const std::string_view fields[] = {email, "Zoé"};
      const TRecipient recipient{fields, i + 1};
      builder.Substitute(&recipient, message);
      std::vector<TDelivery> deliveries = {{email}};
      client.send(deliveries, message);
      if (i == Messages / 10) early = PeakMegabytes();
    }
  };
  const double ours = Seconds(sendAll);
  const std::string size = std::to_string(message.Size());
  const double theirs = Seconds([&] {
    waitpid(Start({"/usr/sbin/smtp-source", "-d", "-l", size, "-m", std::to_string(Messages), "-f", "shop@example.org", "-t", "person@example.org", server}), nullptr, 0);
  });
  kill(sink, SIGTERM);
  waitpid(sink, nullptr, 0);
  std::printf("%s bytes a message: %.0f built and sent a second, smtp-source sends %.0f: %.2f of it\n", size.c_str(), Messages / ours, Messages / theirs, theirs / ours);
  std::printf("memory: %ld MB after a tenth, %ld MB at the end\n", early, PeakMegabytes());
}
