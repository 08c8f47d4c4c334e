// An Outlook in memory: the stores "Archive" and "Shop", whose inbox has a folder of returned mails.
#pragma once
#include "deliverability/OutlookSession.h"

struct TMemoryItem {
  OutlookItem Kind;
  std::string Subject, Text;
};

class TMemoryFolder : public TOutlookFolder {
public:
  TMemoryFolder(std::string name, std::vector<TMemoryItem> items, TList folders = {}, bool holdsMail = true)
      : name_(std::move(name)), items_(std::move(items)), folders_(std::move(folders)), holdsMail_(holdsMail) {}
  std::string EntryID() override { return "ID-" + name_; }
  std::string Name() override { return name_; }
  bool HoldsMail() override { return holdsMail_; }
  TList Folders() override { return folders_; }
  int ItemCount() override { return static_cast<int>(items_.size()); }
  OutlookItem Kind(int number) override { return Item(number).Kind; }
  std::string Subject(int number) override { return Item(number).Subject; }
  std::string Text(int number) override { return Item(number).Text; }

private:
  const TMemoryItem &Item(int number) const { return items_.at(static_cast<size_t>(number - 1)); }
  std::string name_;
  std::vector<TMemoryItem> items_;
  TList folders_;
  bool holdsMail_;
};

class TMemoryOutlook : public TOutlookSession {
public:
  TOutlookFolder::TList Stores() override {
    const auto folder = [](auto... parts) { return std::make_shared<TMemoryFolder>(std::move(parts)...); };
    using TItems = std::vector<TMemoryItem>;
    using TFolders = TOutlookFolder::TList;
    const std::string bounce = "From: MAILER-DAEMON@c.example\r\nTo: me@firm.example\r\n"
                               "Subject: Undelivered Mail Returned to Sender\r\n\r\nFrom: me@firm.example\r\n";
    const TMemoryItem hello{OutlookItem::Mail, "Hello", "From: a@b.example\r\nSubject: Hello\r\n\r\nThank you!\r\n"};
    const auto returned = folder(
        "Returned",
        TItems{{OutlookItem::Mail, "", bounce + "<lost@c.example>: 550 unknown\r\n"},
               {OutlookItem::Other, "Lunch", "old@c.example"},
               {OutlookItem::OtherReport, "Read: News", "reader@c.example"},
               {OutlookItem::FailureReport, "Undeliverable: Été", "Your message did not reach gone@c.example."}});
    const auto contacts = folder("Contacts", TItems{hello}, TFolders{folder("Friends", TItems{hello})}, false);
    const auto feeds = folder("Feeds", TItems{hello}, TFolders{folder("Daily", TItems{hello})});
    return {folder("Shop", TItems{hello}, TFolders{returned, contacts, feeds}),
            folder("Archive", TItems{{OutlookItem::Mail, "", bounce + "<old@c.example>: 550 unknown\r\n"}})};
  }
  std::string NewsFeedsID() override { return "id-feeds"; }
};

inline std::unique_ptr<TOutlookSession> MemoryOutlook() { return std::make_unique<TMemoryOutlook>(); }
