// What a list of a million people costs from the file to the marks, beside GNU sort finding the same duplicates.
// Run by hand: build/benchmarks/recipients_benchmark [rows]
#include "base/Files.h"
#include "base/FolderIn.h"
#include "campaign/CampaignDocument.h"
#include "campaign/ReachedPeople.h"
#include "campaign/RecordFile.h"
#include "deliverability/SeenPeople.h"
#include "recipients/ColumnRules.h"
#include "recipients/Namesakes.h"
#include "recipients/NumberedPeople.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientRules.h"
#include "shared/FileTrees.h"
#include "support/LargeList.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>

namespace {

/// The middle one of three runs; `prepare` isn't counted.
double Seconds(
    const char *name, const std::function<void()> &work, const std::function<void()> &prepare = [] {}) {
  // After sorting, runs[1] is the median, so one disturbed run doesn't move the figure. `work`
  // runs three times and has to stand that, or needs a `prepare` that resets what it changed.
  double runs[3];
  for (double &run : runs) {
    prepare();
    const auto start = std::chrono::steady_clock::now();
    work();
    run = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  }
  std::sort(std::begin(runs), std::end(runs));
  std::printf("  %-40s %6.2f s\n", name, runs[1]);
  return runs[1];
}

} // namespace

// The steps build on each other: `list`, `known`, `seen`, `sent` and `places` are filled by one
// and read by later ones, so they can't be reordered freely.
int main(int argc, char **argv) {
  const int rows = argc > 1 ? std::atoi(argv[1]) : 1'000'000;
  const TTemporaryFolder folder;
  const std::string path = folder / "list.txt";
  const std::string half = MakeLargeList(rows / 2);
  // The second half repeats the first without its header line, so the people of the first half all
  // have a copy further down.
  WriteFile(path, half + half.substr(half.find('\n') + 1));
  TTrackedLinks links;
  links.TrackedLinksClear(true);

  TDataList loaded, list;
  std::printf("%d rows, %ld MB\n", rows, static_cast<long>(FileSize(path) >> 20));
  // `total` adds up this step and the next, the time until the list can be worked with.
  double total = Seconds("read the file", [&] { loaded.LoadFromFile(path, {.Force = true}); });
  // Both functions change the list in place, so each run begins with a fresh copy of what was
  // loaded.
  total += Seconds(
      "columns, addresses mended, keys",
      [&] {
        NormaliseColumns(list, links);
        CorrectAddresses(list);
      },
      [&] { list = loaded; });
  // Has no `prepare`: it runs on the list that the step above has already put in order.
  Seconds("the same for a list that was saved", [&] {
    NormaliseColumns(list, links);
    CorrectAddresses(list);
  });
  size_t found = 0;
  const double duplicates =
      Seconds("duplicates", [&] { found = FindMarks(list, MarkRule::Duplicates, {}).Rows.size(); });
  Seconds("invalid addresses", [&] { FindMarks(list, MarkRule::Invalid, {}); });
  // A sorted list would make the second and third run easier, hence the copy. From here on `list`
  // is the list as loaded, in sorted order.
  Seconds(
      "sort by name", [&] { list.Rows().Sort(2, CompareType::Plain); }, [&] { list = loaded; });

  // A shop's list, and the same a month later.
  std::string numbered = "Email\tname\tdebitor\n";
  // Address and number differ in each row, while names repeat after 5000.
  for (int row = 0; row < rows; ++row)
    numbered += "p" + std::to_string(row) + "@x.example\tName " + std::to_string(row % 5000) + "\tK" +
                std::to_string(1'000'000 + row) + "\n";
  TDataList shop;
  shop.LoadFromText(numbered);
  NormaliseColumns(shop, links);
  CorrectAddresses(shop);
  std::string known;
  Seconds("people remembered by their numbers", [&] {
    TNumberedPeople people("");
    people.Add(shop);
    // Text() gives the memory as one string, from which the next step builds its people again.
    known = people.Text();
  });
  std::vector<TMovedPerson> perhaps, successors;
  Seconds("who has moved a month later",
          [&] { found += TNumberedPeople(known).MovedIn(shop, perhaps, successors).size(); });
  std::printf("  %zu MB remembered\n", known.size() >> 20);
  // Makes the list of one month. In every twentieth row the month is part of the address (p20-5 in
  // one list, p20-6 in the other), while names and city stay, so these alone can show who has
  // moved. The three divisors 997, 50021 and 1009 have no common factor, so two rows agree in all
  // three only when they are some 50 billion rows apart.
  const auto named = [&](int month) {
    std::string text = "Email\tfirst_name\tlast_name\tcity\n";
    for (int row = 0; row < rows; ++row)
      text += "p" + std::to_string(row) + (row % 20 ? "" : "-" + std::to_string(month)) + "@x.example\tFirst" +
              std::to_string(row % 997) + "\tLast" + std::to_string(row % 50021) + "\tCity" +
              std::to_string(row % 1009) + "\n";
    TDataList list;
    list.LoadFromText(text);
    NormaliseColumns(list, links);
    CorrectAddresses(list);
    return list;
  };
  const TDataList may = named(5), june = named(6);
  Seconds("one of 20 has moved, and has no number", [&] { found += NamesakesIn(may, june).size(); });

  // Carries the memory from run to run, so the second and third run meet people who are known
  // already.
  std::string seen;
  Seconds("people known by name in all campaigns", [&] {
    TSeenAddresses people(seen);
    found += MeetPeople(may, {}, people).Others.size();
    found += MeetPeople(june, {"p20-5@x.example"}, people).Others.size();
    seen = people.Text();
  });
  Seconds("their other addresses, when somebody says no",
          [&] { found += TSeenAddresses(seen).OthersOf({SeenAddress("p20-5@x.example")}, {}).size(); });
  std::printf("  %zu MB remembered\n", seen.size() >> 20);

  // A send to a tenth of the list, and what follows it.
  const TRecordPlaces places = RecordPlacesOf(folder / "Campaign/", "1", folder / "home/");
  std::vector<std::string> sent;
  // The keys are made beforehand, so their cost stays out of the records measured below.
  for (int row = 0; row < rows; ++row) sent.push_back(KeyOfAddress(list.Get(row).GetField(0), list));
  constexpr size_t messages = 1000;
  const double record = Seconds("record of 1000 messages, none announced", [&] {
    TSendRecord send(places, "");
    for (size_t i = 0; i < messages; ++i) send.Write({&sent[i], 1});
  });
  // Seconds for a thousand messages are the same number as milliseconds for one, so nothing is
  // converted.
  std::printf("  %.2f ms a message\n", record);
  const auto sendToAll = [&] {
    TSendRecord send(places, "", "message");
    // At each hundredth person the next group is announced and taken, then written one by one. The
    // last group may be shorter: with 250 people the one that begins at 200 has min(100, 50) = 50.
    constexpr size_t group = 100;
    for (size_t i = 0; i < sent.size(); ++i) {
      if (const std::span next(&sent[i], std::min(group, sent.size() - i)); i % group == 0) {
        send.Announce(next);
        send.TakeAnnounced(next);
      }
      send.Write({&sent[i], 1});
      send.Conclude(MessageFate::Arrived);
    }
  };
  Seconds("record of everybody, each announced", sendToAll);
  TReachedPeople reached;
  Seconds(
      "read who was reached",
      [&] {
        TRecord known(places);
        reached.MeetRecord(known, list);
      },
      [&] { reached = {}; });
  Seconds("what a save writes of reached people", [&] { reached.Text(list); });

  // The measured sends go away first, so that the folder holds just the one that is cut short
  // below.
  std::filesystem::remove_all(places.Shared);
  std::filesystem::remove_all(places.Own);
  sendToAll(); // and its program was killed before it could say that it was done
  // Each file is cut before its line that begins with "e ". The + 1 keeps the line break in front
  // of it, so the last line that remains is a complete one.
  for (const std::string &file : GetFiles(places.Shared, "*"))
    if (const std::string text = ReadFile(file); text.find("\ne ") != text.npos)
      WriteFile(file, text.substr(0, text.find("\ne ") + 1));
  // Opening the campaign changes these records, so each run gets them back from this copy.
  std::filesystem::copy(places.Shared, folder / "killed");
  TCampaignDocument campaign;
  Seconds(
      "opened after a killed send",
      [&] {
        PrepareRecipients(campaign);
        campaign.Record->Settle();
        campaign.Reached.MeetRecord(*campaign.Record, campaign.Recipients);
      },
      [&] {
        std::filesystem::remove_all(places.Shared);
        std::filesystem::remove_all(places.Own);
        std::filesystem::copy(folder / "killed", places.Shared);
        campaign = {};
        campaign.Folder = folder / "Campaign/";
        campaign.Id = "1";
        campaign.OwnData = folder / "home/";
        campaign.Recipients = loaded;
      });
  if (campaign.SentCount() != rows) std::puts("  somebody is missing");

  // LC_ALL=C makes sort and uniq compare plain bytes instead of following the rules of a language.
  const std::string command =
      "cut -f1 " + path + " | LC_ALL=C sort | LC_ALL=C uniq -d > " + folder.Path() + "duplicates";
  const double sort = Seconds("GNU sort finds the duplicates", [&] {
    if (std::system(command.c_str())) std::puts("failed");
  });
  std::printf("%zu duplicates, found in %.2f of the time of GNU sort; the list was ready after %.2f s\n", found,
              duplicates / sort, total);
}
