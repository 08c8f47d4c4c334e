// Builds the messages of a campaign folder and hands them to a mail server of this machine:
//
//   send_campaign FOLDER PORT|SERVER:PORT [COUNT [USER PASSWORD]]
//
// Every recipient who wasn't sent to gets his message, over one connection; with COUNT the list is gone through
// again until so many messages have left, each to an address of its own ("3.zoe@example.org"). Whom the server puts
// off gets his message at the end.
#include "data/ContentKind.h"
#include "message/MsgBuilder.h"
#include "sending/smtp/SPAM.h"
#include "session/Session.h"
#include "support/ScriptedAsk.h"
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <numeric>
#include <thread>

int main(int argc, char **argv) {
  if (argc < 3) {
    std::fprintf(stderr, "send_campaign FOLDER PORT|SERVER:PORT [COUNT [USER PASSWORD]]\n");
    return 2;
  }
  try {
    TCampaignDocument campaign;
    campaign.Load(std::string(argv[1]) + "/");
    const TDataList &list = campaign.Recipients;
    const int email = list.GetFieldByContent(ContentKind::Email);
    if (email < 0 || list.GetCount() == 0) throw ETovarelle("the campaign has no recipients");
    const int count = argc > 3 ? std::atoi(argv[3]) : list.GetCount();

    TSettings settings(GetSysFolder(ShellFolder::Home) + "settings");
    TScriptedAsk ask;
    const TSession session(settings, ask);
    TMsgBuilder builder(session.Snapshot(campaign, BuildPurpose::Send));
    TSmtpSetup setup = campaign.Preferences.Smtp;
    const std::string server = argv[2];
    setup.Server = server.find(':') == std::string::npos ? "localhost:" + server : server;
    setup.Sender = "shop@example.org";
    setup.Authentification = argc > 5;
    if (argc > 5) {
      setup.UserName = argv[4];
      setup.Password = argv[5];
    }
    TSPAM client(setup);
    TBuiltMessage message;
    std::vector<std::string_view> fields;
    size_t bytes = 0;
    int delivered = 0;
    const auto start = std::chrono::steady_clock::now();
    std::deque<int> waiting(static_cast<size_t>(count));
    std::iota(waiting.begin(), waiting.end(), 0);
    for (int asked = 0; !waiting.empty(); ++asked) {
      const int i = waiting.front();
      waiting.pop_front();
      if (asked == count) std::this_thread::sleep_for(std::chrono::seconds(5));
      list.Get(i % list.GetCount()).GetFields(fields);
      std::string address(fields[static_cast<size_t>(email)]);
      if (argc > 3) address = std::to_string(i) + "." + address;
      fields[static_cast<size_t>(email)] = address;
      const TRecipient recipient{fields, i + 1};
      builder.Substitute(&recipient, message);
      bytes += message.Size();
      std::vector<TDelivery> deliveries = {{address}};
      client.send(deliveries, message);
      delivered += deliveries[0].State == DeliveryState::Delivered;
      if (deliveries[0].State == DeliveryState::Later && asked < count) waiting.push_back(i);
      if (deliveries[0].State == DeliveryState::Refused)
        std::fprintf(stderr, "%s: %s\n", address.c_str(), deliveries[0].Reply.c_str());
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    std::printf("%d of %d messages taken by the server, %zu KB each, %.0f a second\n", delivered, count,
                bytes / 1024 / static_cast<size_t>(count), count / seconds);
    return delivered == count ? 0 : 1;
  } catch (const std::exception &error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
