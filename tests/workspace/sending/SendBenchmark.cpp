// How long the look at a million recipients takes, and how fast a send goes beside the bare mail client.
//
//   send_benchmark [rows [messages]]
#include "base/Errors.h"
#include "message/MsgBuilder.h"
#include "sending/MailRun.h"
#include "sending/RecipientPass.h"
#include "support/MailServer.h"
#include "support/Seconds.h"
#include "support/TemporaryFolder.h"
#include <cstdio>
#include <cstdlib>
#include <numeric>

namespace {

// Row 99 gets the number 98, row 199 the number 198, and so on, so a million rows hold 10,000
// duplicates. A list shorter than 100 rows has none. The name keeps the number of the row, so the
// two rows of a pair differ in their second column.
TDataList MakeList(int rows) {
  std::string text = "Email\tName\r\n";
  for (int i = 0; i < rows; ++i) {
    const int person = i % 100 == 99 ? i - 1 : i; // one in a hundred stands there twice
    // The domain is worked out from person, not from i: otherwise row 99 would get another firm
    // than row 98, and the pair would no longer be duplicates. There are at most 5000 different
    // domains.
    text += "person" + std::to_string(person) + "@firm" + std::to_string(person % 5000) + ".example\tName " +
            std::to_string(i) + "\r\n";
  }
  TDataList list;
  list.LoadFromText(text);
  return list;
}

TMessageSnapshot Message() {
  TMessageSnapshot message;
  message.HeaderLines = {{"From", "Shop <shop@example.org>"},
                         {"To", "{Name} <{Email}>"},
                         {"Subject", "{Name}, our offers"},
                         {"Date", "{$DATE}"},
                         {"Message-ID", "{$MESSAGE-ID}"}};
  message.Columns = {{"Email", ContentKind::Email}, {"Name", ContentKind::LastName}};
  message.Text = "Hello {Name}\r\n" + std::string(4000, 'x');
  return message;
}

struct TNoProgress : TProgress {
  bool Step(int64_t, int64_t) override { return true; }
  void Say(std::string_view) override {}
};

void TimeThePass(int rows, const std::string &folder) {
  const auto lists = std::make_shared<TRowlists>();
  TDataList blacklist;
  std::string text = "Email\r\n";
  // These addresses have to be spelled as MakeList spells them. Numbers divisible by 100 are never
  // the ones that MakeList changes, so each entry hits exactly one row, and nobody is both blocked
  // and a duplicate.
  for (int i = 0; i < rows; i += 100)
    text += "person" + std::to_string(i) + "@firm" + std::to_string(i % 5000) + ".example\r\n";
  blacklist.LoadFromText(text);
  lists->Add(ListKind::Emails, blacklist);
  const TRecipientPassRequest request{.List = MakeList(rows),
                                      .Message = Message(),
                                      .Tests = {},
                                      .Lists = lists,
                                      .Rules = {},
                                      .ApplicationData = folder};
  TRecipientPassResult result;
  TNoProgress progress;
  // The list and the blacklist are complete by now, so only the check itself is measured.
  const double seconds = Seconds([&] { result = CheckRecipients(request, progress); });
  std::printf("%d recipients checked in %.2f s: %d on the blacklist, %d duplicates\n", rows, seconds,
              result.Faults.Filtered, result.Faults.Duplicates);
}

void TimeTheSend(int count, const std::string &folder) {
  TMailServer server;
  TSmtpSetup smtp;
  smtp.Server = "localhost";
  smtp.Port = server.Port();
  const TDataList list = MakeList(count);
  // The builder and the client are made inside the measured time, and the message and the fields
  // are used again for each recipient.
  const double bare = Seconds([&] {
    TMsgBuilder builder(Message());
    TSPAM client(smtp);
    TBuiltMessage message;
    std::vector<std::string_view> fields;
    for (int i = 0; i < count; ++i) {
      list.Get(i).GetFields(fields);
      const TRecipient recipient{fields, i + 1};
      builder.Substitute(&recipient, message);
      std::vector<TDelivery> deliveries = {{std::string(fields[0])}};
      client.send(deliveries, message);
    }
  });
  std::filesystem::create_directories(folder + "Recipients");
  TMailPlan plan;
  plan.CampaignFolder = folder;
  plan.Message = Message();
  plan.Recipients = list;
  plan.Smtp = smtp;
  plan.Maximum = count;
  TMailRun run(std::move(plan));
  std::string status;
  // Making the plan and the run is left out of the time; only Run counts.
  const double session = Seconds([&] { status = run.Run(); });
  const int delivered = run.Progress().Counts.Delivered;
  // The ratio is the speed of the session divided by that of the bare client. With 10,000 messages
  // in 4 s and 10,000 delivered in 5 s, it is 2000 / 2500 = 0.80. Only delivered messages count
  // for the session.
  std::printf("%d messages: bare client %.0f a second, session %.0f a second, ratio %.2f (%s)\n", count, count / bare,
              delivered / session, bare / count * delivered / session, status.c_str());
}

} // namespace

int main(int argc, char **argv) {
  // The defaults are taken for arguments that aren't given. The first number is for the check, the
  // second for the send.
  const int rows = argc > 1 ? std::atoi(argv[1]) : 1'000'000, messages = argc > 2 ? std::atoi(argv[2]) : 10'000;
  const TTemporaryFolder folder;
  TimeThePass(rows, folder.Path());
  TimeTheSend(messages, folder.Path());
}
