// A campaign that was sent with two links, the second of which unsubscribes, and the blacklists that it minds.
#pragma once
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <string>

// The constructor leaves a complete campaign on disk, so a test can load it at once or replace
// parts of it first.
class TClickedCampaign {
public:
  TClickedCampaign() {
    // Anne stands here twice, differing in case, so both rows have the same key once the address
    // is lowercased.
    WriteList("Zoe@x.example\t\t\t\t\r\nanne@x.example\t\t\t\t\r\nbob@x.example\t\t\t\t\r\nAnne@x.example\t\t\t\t\r\n");
    ForcePath(campaign + "Html/");
    ForcePath(campaign + "Tracking/");
    ForcePath(lists);
    // The entries are split at ¤, whose character code is the 164 given as separator.
    WriteFile(campaign + "Html/Included.ini",
              "[General]\r\nTrackedLinksSep=164\r\nTrackedLinksCount=2\r\n[TrackedLinksEntries]\r\n"
              "N0=1¤1¤http://a.example/ä¤0¤5\r\nN1=1¤2¤http://bye.example/¤1¤0\r\n"
              "[Other]\r\nKept=1\r\n");
    // Four blacklists are named, but files are written just for One and Two.
    WriteFile(campaign + "Preferences.ini", "[Others]\r\nStartSendCmp=202401010000\r\n[Blacklists]\r\n0=One.dbe\r\n1="
                                            "Two.dbe\r\n2=..\\Evil.dbe\r\n3=Gone.dbe\r\n");
    WriteFile(lists + "One.dbe", "");
    WriteFile(lists + "Two.dbe", "");
  }
  // Replaces the list; each row needs five fields to match the header and the column definitions.
  void WriteList(const std::string &rows) {
    ForcePath(campaign + "Recipients/");
    WriteFile(campaign + "Recipients/Recipients.txt", "Email\tEnvoyé\t-1\t1\t2\r\n" + rows);
    WriteFile(campaign + "Recipients/Recipients.tabdeftvl",
              "#TABDEF\t1\t9\t5\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\nEnvoyé\tBool\t4096\t0\t0\t25\t135\t\r\n"
              "-1\tBool\t4097\t0\t0\t25\t135\t\r\n1\tBool\t4097\t0\t0\t25\t135\t\r\n2\tBool\t4097\t0\t0\t25\t135\t\r\n"
              "#END\r\n");
  }

  // Must stay before the two paths, which are built from it in order of declaration.
  TTemporaryFolder folder{MemoryDisk()};
  const std::string campaign = folder / "Campaign/", lists = folder / "Lists/";
};
