/*
 * Checks what becomes of a campaign's settings when its sender address changes, and whom a login,
 * signature, attachment, site or blacklist belongs to. Note records a campaign as sent, which
 * makes its settings those of its sender. Type then changes the address letter by letter with
 * FollowSender after each one, and Has reads the result back as strings. The session has one open
 * campaign at a time, while what is known of the senders outlasts it and is seen by later TSenders
 * objects of the same session. OwnerOf answers with an empty string when nobody else has a claim.
 */
#include "session/Senders.h"
#include "base/Files.h"
#include "message/LinkPlaces.h"
#include "support/TestSession.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

class Senders : public testing::Test {
protected:
  // The campaign that the tests start from is open, but not noted as sent. A test that needs a
  // sent one calls Note itself.
  void SetUp() override {
    signature = session.Signatures.AddSignature("North", "<i>North</i>", "North");
    session.Program.Smtp.Server = "mail.provider.example";
    Open("info@north.example", "north", signature);
  }
  /// A campaign as a copy or the defaults begin it.
  void Open(const std::string &sender, const std::string &login, const std::string &signatureId) {
    TCampaignDocument document;
    document.Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos = {.FromName = "The company", .FromMail = sender};
      message.HeaderInfos.ReplyToName = message.HeaderInfos.Organization = login;
      message.HeaderInfos.ReplyToMail = "answers" + sender.substr(sender.find('@'));
      message.HeaderInfos.ToName = "Friend of " + login + " {Name}";
      message.HeaderInfos.ToMail = "friends" + sender.substr(sender.find('@'));
    });
    document.Preferences.Language.Mode = document.Preferences.Tracking.UnsubscribeTheme = login == "north" ? 1 : 2;
    document.Preferences.Smtp = {.Server = "mail.provider.example",
                                 .Sender = "bounces" + sender.substr(sender.find('@')),
                                 .Authentification = true,
                                 .UserName = login,
                                 .Password = "secret of " + login};
    document.Preferences.Tracking.UnsubscribeAdmin = login + "@mailbox.example";
    // One address of the sender's own domain and one of an outsider: a change of the sender may
    // drop the first and has to keep the second.
    document.Preferences.TestEmails = "boss" + sender.substr(sender.find('@')) + ";me@agency.example";
    document.Preferences.SignatureId = signatureId;
    session.Campaign.Open(std::move(document), false);
  }
  /// Letter by letter, as people do.
  void Type(const std::string &sender) {
    std::string typed;
    for (const char letter : sender) {
      // Read before the change: the first round hands FollowSender the whole old address, the
      // later ones what was typed so far, such as "info@so". The settings have to come through
      // these fragments.
      const std::string former = session.Campaign.Content.HeaderInfos.FromMail;
      typed += letter;
      session.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = typed; });
      FollowSender(session, former);
    }
  }
  // The order matters, since tests pick entries by their number: 0 is the login, 1 its password, 2
  // the sender address of the server settings, 3 the contact for unsubscribing, 5 the reply
  // address.
  std::vector<std::string> Has() const {
    const TCampaignPreferences &own = session.Campaign.Preferences;
    const THeaderInfos &header = session.Campaign.Content.HeaderInfos;
    return {own.Smtp.UserName,
            own.Smtp.Password,
            own.Smtp.Sender,
            own.Tracking.UnsubscribeAdmin,
            own.TestEmails,
            header.ReplyToName + "<" + header.ReplyToMail + ">",
            header.Organization,
            own.SignatureId == TCampaignPreferences::NoId ? "unsigned" : own.SignatureId,
            header.ToName + "<" + header.ToMail + ">",
            std::to_string(own.Language.Mode) + std::to_string(own.Tracking.UnsubscribeTheme)};
  }

  TTestSession session;
  std::string signature;
};

TEST_F(Senders, HaveNoLoginOfOthersAsLongAsNobodySentWithIt) {
  TSenders(session).Note(session.Campaign);
  Open("info@new.example", "north", signature); // as a copy begins
  Type("info@other.example");
  Open("info@new.example", "north", signature);
  EXPECT_EQ(TSenders(session).OwnerOf(session.Campaign.Preferences.Smtp, "info@new.example"), "info@north.example");
}

/// An agency makes the next campaign of a customer, and copies it for another one before it was sent.
TEST_F(Senders, HaveWhatIsNewInTheirDrafts) {
  TSenders senders(session);
  senders.Note(session.Campaign);
  const std::string spring = session.Signatures.AddSignature("Spring", "<i>Spring</i>", "Spring"),
                    prices = session.Disk / "Prices.txt";
  WriteFile(prices, "12 candles");
  // The same sender with a new login and signature. This campaign is not noted, so these parts can
  // be known from the draft alone.
  Open("info@north.example", "spring", spring);
  TCampaignDocument draft = session.Campaign;
  draft.Preferences.WebCopyId = "20991231";
  draft.Content.Change([&](TMessageRecords &message) { message.Attachments = {prices}; });
  for (const std::string sender : {"info@north.example", "info@new.example"}) { // a copy, and a copy of that
    draft.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    session.Campaign.Open(TCampaignDocument(draft), false);
    Type("info@other.example");
    for (const std::string other : {"info@new.example", "info@other.example"})
      EXPECT_THAT((std::vector{senders.OwnerOfAttachment(prices, other), senders.OwnerOf(draft.Preferences.Smtp, other),
                               senders.OwnerOf(SenderPart::Signature, spring, other),
                               senders.OwnerOf(SenderPart::WebCopy, draft.Preferences.WebCopyId, other)}),
                  testing::Each("info@north.example"))
          << other;
  }
  EXPECT_EQ(senders.Find("info@north.example")->Server.UserName, "north")
      << "his next campaign begins as the last sent";
}

/// Two customers have a site each, and one's is typed over by the other's.
TEST_F(Senders, HaveTheSitesWhereTheyHavePublished) {
  TSenders senders(session);
  for (const char *name : {"north", "south"}) {
    TUploadFtpSite &site = session.UploadSites.AddSite();
    site.NickName = name;
    site.HostWebFolder = "https://" + site.NickName + ".example/";
    TWebCopyInfos copy;
    copy.FTPNickName = name;
    // The way from a site to its owner leads over the web copy: the copy names the site, the
    // campaign's preferences name the copy, and Note ties both to the sender of the campaign.
    const std::string id = session.WebCopies.AddItem(copy), sender = "info@" + site.NickName + ".example";
    Open(sender, name, signature);
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.WebCopyId = id; });
    senders.Note(session.Campaign);
  }
  TUploadFtpSite &norths = session.UploadSites.Sites[0];
  EXPECT_EQ(senders.OwnerOf(norths, "info@north.example"), "");
  // The site is still called "north", but the address of the web folder decides, and south has
  // published there.
  norths.HostWebFolder = "https://south.example/";
  EXPECT_EQ(senders.OwnerOf(norths, "info@north.example"), "info@south.example");
  norths.HostWebFolder = "https://new.north.example/";
  EXPECT_EQ(senders.OwnerOf(norths, "info@north.example"), "");
}

TEST_F(Senders, GetTheMailsThatUnsubscribeFromACopy) {
  const std::string own = "<a href=\"" + MailToUnsubscribe("stop@new.example") + "\">Stop</a>";
  Open("info@new.example", "north", signature);
  // Both links have addresses of the same domain. The one that equals the sender address has to
  // follow it, the other has to stay.
  session.Campaign.Content.SetSource("<a href=\"" + MailToUnsubscribe("info@new.example") + "\">Bye</a>" + own);
  session.Campaign.Content.SetText("Bye: " + MailToUnsubscribe("info@new.example"));
  for (const std::string sender : {"anna@new.example", "info@florist.example"}) {
    Type(sender);
    EXPECT_EQ(session.Campaign.Content.GetSource(), "<a href=\"" + MailToUnsubscribe(sender) + "\">Bye</a>" + own)
        << "a person has chosen the other";
    EXPECT_EQ(session.Campaign.Content.GetText(), "Bye: " + MailToUnsubscribe(sender));
  }
  std::string typed = "info@florist.example"; // only what stands before the "@", from the left
  const auto change = [&](const std::string &now) {
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = now; });
    FollowSender(session, std::exchange(typed, now));
  };
  while (typed[0] != '@') change(typed.substr(1));
  for (const char letter : std::string("rose")) change(std::string(typed).insert(typed.find('@'), 1, letter));
  EXPECT_EQ(session.Campaign.Content.GetText(), "Bye: " + MailToUnsubscribe("rose@florist.example"));
}

TEST_F(Senders, GetTheMailsToTheFormerContact) {
  // This is the open campaign's contact for unsubscribing and not its sender address. A change of
  // the sender replaces it in the text as well.
  session.Campaign.Content.SetText("Bye: " + MailToUnsubscribe("north@mailbox.example"));
  Type("info@florist.example");
  EXPECT_EQ(session.Campaign.Content.GetText(), "Bye: " + MailToUnsubscribe("info@florist.example"));
}

TEST_F(Senders, GetTheMailsThatUnsubscribeFromADesignOfAnotherCompany) {
  Open("info@shoes.example", "north", signature);
  TSenders(session).Note(session.Campaign);
  Open("info@scarfs.example", "south", signature);
  const std::string own = " " + MailToUnsubscribe("stop@agency.example"); // which sends nothing
  session.Campaign.ChangePreferences(
      [](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeAdmin.clear(); });
  session.Campaign.Content.SetText(MailToUnsubscribe("info@shoes.example") + own);
  const auto sent = [&] { return session.Snapshot(session.Campaign, BuildPurpose::Send, SendMode::Direct).Text; };
  EXPECT_EQ(sent(), MailToUnsubscribe("info@scarfs.example") + own);

  session.Campaign.Content.SetText(MailToUnsubscribe("info@scarfs.example") + own);
  // With tracking off and a reply address set, even the campaign's own sender address gives way to
  // the reply address.
  session.Campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = false;
    message.HeaderInfos.ReplyToMail = "answers@scarfs.example";
  });
  EXPECT_EQ(sent(), MailToUnsubscribe("answers@scarfs.example") + own) << "one mailbox gets both";
}

TEST_F(Senders, BringWhatTheyWereLastSentWith) {
  const std::vector<std::string> north = Has();
  Open("info@south.example", "south", std::string(TCampaignPreferences::NoId));
  std::vector<std::string> south = Has();
  TSenders(session).Note(session.Campaign);
  Open("info@north.example", "north", signature);
  Type("Info@south.example");
  EXPECT_EQ(Has(), south);
  Type("info@north.example");
  // north was not noted in this test, so his values come from what was kept when his address was
  // typed over.
  EXPECT_EQ(Has(), north) << "who comes back finds everything as it was";

  // A login name changed by hand stays when the sender changes, and north's password stays with
  // it. The other settings are brought by the next sender as before.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Smtp.UserName = "chosen now"; });
  Type("info@south.example");
  south[0] = "chosen now";
  south[1] = north[1];
  EXPECT_EQ(Has(), south);
}

/// Whoever made it may read the answers to it, and to nothing else.
TEST_F(Senders, BringNothingOfACampaignThatSomebodyElseMade) {
  const std::vector<std::string> own = Has();
  TSenders(session).Note(session.Campaign);
  // north was noted with settings of his own before, west was not. A campaign with IsSenderAgreed
  // set adds nothing to that: north brings his earlier values, and west has none to bring.
  for (const bool isKnown : {true, false}) {
    const std::string sender = isKnown ? "info@north.example" : "info@west.example";
    Open(sender, "agency", std::string(TCampaignPreferences::NoId));
    session.Campaign.ChangePreferences([](TCampaignPreferences &given) { given.IsSenderAgreed = true; });
    TSenders(session).Note(session.Campaign);
    Open("info@south.example", "south", std::string(TCampaignPreferences::NoId));
    Type(sender);
    EXPECT_THAT(Has()[5], isKnown ? own[5] : "<>");
    EXPECT_THAT(Has()[2] + Has()[3], isKnown ? own[2] + own[3] : "");
  }
}

/// In "To" stands a name, and mostly a column: the sender brings the one, the list has the other.
TEST_F(Senders, BringNoColumnOfAnotherList) {
  const auto to = [&](const std::string &column) {
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.ToMail = column; });
    return TCampaignDocument(session.Campaign);
  };
  Open("info@south.example", "south", signature);
  TSenders(session).Note(to("{Adresse}"));
  Open("info@north.example", "north", signature);
  session.Campaign.Open(to("{Email}"), false);
  Type("info@south.example");
  const THeaderInfos &header = session.Campaign.Content.HeaderInfos;
  // The name comes from south, but "{Email}" stays, since "{Adresse}" is a column of the list that
  // the noted campaign had.
  EXPECT_EQ(header.ToName + "<" + header.ToMail + ">", "Friend of south {Name}<{Email}>");
}

TEST_F(Senders, ANewcomerGetsNoAddressOfTheFormerOne) {
  Type("info@new.example");
  EXPECT_THAT(Has(), ElementsAre("north", "secret of north", "", "", "me@agency.example", "<info@new.example>", "",
                                 signature, "<>", "11"));
  EXPECT_EQ(session.Campaign.Content.HeaderInfos.FromName, "");
  const TSenders senders(session);
  const TCampaignPreferences &own = session.Campaign.Preferences;
  const auto owners = [&] {
    return senders.OwnerOf(own.Smtp, "info@new.example") + "|" +
           senders.OwnerOf(SenderPart::Signature, own.SignatureId, "info@new.example");
  };
  EXPECT_EQ(owners(), "info@north.example|info@north.example") << "the checklist names what stays";
  // Saving passes nothing on to the new sender. It takes Note to do that.
  session.Campaign.Saved();
  EXPECT_EQ(owners(), "info@north.example|info@north.example");
  TSenders(session).Note(session.Campaign);
  EXPECT_EQ(owners(), "|") << "once it was sent so, it is his too";
}

// The same domain counts as the same company, so names, reply address and login stay, and of the
// settings compared here the contact for unsubscribing alone is cleared.
TEST_F(Senders, ANewAddressOfTheSameCompanyKeepsItsSettings) {
  std::vector<std::string> own = Has();
  Type("news@north.example");
  own[3] = ""; // the sender hears it
  EXPECT_EQ(Has(), own);
  EXPECT_EQ(session.Campaign.Content.HeaderInfos.FromName, "The company");
}

TEST_F(Senders, WhoCorrectsHisAddressKeepsHisName) {
  const auto nameAfter = [&](const std::string &former, const std::string &now) {
    Open(former, "north", signature);
    Type(now);
    const THeaderInfos &header = session.Campaign.Content.HeaderInfos;
    return header.FromName + "|" + header.Organization + "|" + header.ReplyToMail;
  };
  // Swapped or mistyped letters count as a correction and keep the names. shop1 and shop2 are just
  // one character apart as well, but there it is a digit, and the names go. In all four cases the
  // reply address becomes the new sender address.
  EXPECT_EQ(nameAfter("info@florsit.example", "info@florist.example"), "The company|north|info@florist.example");
  EXPECT_EQ(nameAfter("info@bakery.con", "info@bakery.com"), "The company|north|info@bakery.com");
  EXPECT_EQ(nameAfter("info@shop1.example", "info@shop2.example"), "||info@shop2.example") << "two customers";
  EXPECT_EQ(nameAfter("info@west.example", "info@south.example"), "||info@south.example");
}

TEST_F(Senders, ANewCampaignIsGivenItsOwnLogin) {
  TSenders(session).Note(session.Campaign);
  TCampaignDocument next;
  next.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@south.example"; });
  next.Preferences = session.Campaign.Preferences; // chosen last, for another company
  // Nothing is noted for south yet, so there is nothing to give him. The sender address and the
  // contact of north are cleared all the same.
  TSenders(session).GiveOwn(next);
  EXPECT_EQ(next.Preferences.Smtp.Sender + "|" + next.Preferences.Tracking.UnsubscribeAdmin, "|");
  Open("info@south.example", "south", signature);
  TSenders(session).Note(session.Campaign);
  TSenders(session).GiveOwn(next);
  EXPECT_EQ(next.Preferences.Smtp, session.Campaign.Preferences.Smtp);
  EXPECT_EQ(next.Preferences.Tracking.UnsubscribeAdmin, "south@mailbox.example");
}

/// An agency keeps a blacklist for each of its customers.
TEST_F(Senders, BringTheBlacklistsOfTheirPeople) {
  ForcePath(session.Folders.Blacklists);
  WriteFile(session.Folders.Blacklists + "No to north.dbe", "");
  // Gone.dbe has no file in the folder, so it is not brought to a later campaign, although the
  // noted one had it.
  for (const char *list : {"No to north.dbe", "Gone.dbe"})
    session.Campaign.ChangePreferences([&](TCampaignPreferences &own) { own.Blacklists.emplace_back(list); });
  TSenders(session).Note(session.Campaign);
  const auto withNorths = ElementsAre("DefaultDomains.dbd", "DefaultEmails.dbe", "Chosen.dbe", "No to north.dbe");
  Open("info@south.example", "south", signature);
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Blacklists.emplace_back("Chosen.dbe"); });
  TCampaignDocument next = session.Campaign;
  next.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "info@north.example"; });
  TSenders(session).GiveOwn(next);
  EXPECT_THAT(next.Preferences.Blacklists, withNorths);
  Type("info@north.example");
  EXPECT_THAT(session.Campaign.Preferences.Blacklists, withNorths);
  Type("info@south.example");
  EXPECT_THAT(session.Campaign.Preferences.Blacklists, withNorths) << "a \"no\" is only ever added";
}

/// A copy has the blacklists of the company whose campaign it was. Nobody has answered for them before it is sent.
TEST_F(Senders, TakeNoBlacklistOfAnotherCompanyByASave) {
  ForcePath(session.Folders.Blacklists);
  TSenders senders(session);
  for (const char *company : {"south", "north"}) {
    const std::string name = std::string("No to ") + company + ".dbe";
    WriteFile(session.Folders.Blacklists + name, "");
    Open(std::string("info@") + company + ".example", company, signature);
    session.Campaign.ChangePreferences([&](TCampaignPreferences &own) { own.Blacklists.push_back(name); });
    senders.Note(session.Campaign);
  }
  const std::vector<std::string> before = session.Campaign.Preferences.Blacklists;
  Type("info@south.example");
  // Compared with before, south's own list is the one that came in by typing his address. north's
  // was there already, so noting the lists does not make it south's.
  senders.NoteBlacklists(session.Campaign, before);
  const auto owners = [&](const std::string &sender) {
    std::vector<std::string> found;
    for (const std::string &list : session.Campaign.Preferences.Blacklists)
      found.push_back(senders.OwnerOfBlacklist(list, sender));
    return found;
  };
  EXPECT_THAT(owners("info@south.example"), ElementsAre("", "", "info@north.example", ""));
  EXPECT_THAT(owners("news@north.example"), ElementsAre("", "", "", "info@south.example")) << "a colleague";
  senders.Note(session.Campaign);
  EXPECT_THAT(owners("info@south.example"), ElementsAre("", "", "", "")) << "once it was sent so, they are his too";
}

/// His next letter may be a plain one, and people phone between two of them.
TEST_F(Senders, KeepWhatOneCampaignHasNot) {
  ForcePath(session.Folders.Blacklists);
  WriteFile(session.Folders.Blacklists + "No to north.dbe", "");
  TSenders senders(session);
  senders.Note(session.Campaign);
  TCampaignDocument plain = session.Campaign;
  plain.Preferences.SignatureId = TCampaignPreferences::NoId;
  const std::vector<std::string> before = plain.Preferences.Blacklists;
  // The list is reported through NoteBlacklists and taken out again before Note, so the campaign
  // noted next has neither this list nor the signature. Both have to stay known as north's.
  plain.Preferences.Blacklists.emplace_back("No to north.dbe");
  senders.NoteBlacklists(plain, before);
  plain.Preferences.Blacklists = before;
  senders.Note(plain);
  EXPECT_EQ(senders.OwnerOf(SenderPart::Signature, signature, "info@south.example"), "info@north.example");
  const std::string prices = session.Folders.Blacklists + "Prices.txt";
  WriteFile(prices, "12 candles");
  plain.Content.Change([&](TMessageRecords &message) { message.Attachments = {prices}; });
  senders.Note(plain);
  EXPECT_EQ(senders.OwnerOfAttachment(prices, "info@south.example"), "info@north.example");
  EXPECT_EQ(senders.OwnerOfAttachment(prices, "ann@north.example"), "") << "a colleague";
  plain.Preferences.SignatureId = "20991231"; // for the readers of another language
  senders.Note(plain);
  EXPECT_EQ(senders.OwnerOf(SenderPart::Signature, signature, "info@south.example"), "info@north.example");
  EXPECT_THAT(senders.Find("info@north.example")->Blacklists, testing::Contains("No to north.dbe"));
  {
    // A second session that is given the same blacklist folder. That is enough for another address
    // of the company to get the list.
    TTestSession colleague;
    colleague.Folders.Blacklists = session.Folders.Blacklists;
    TCampaignPreferences draft;
    TSenders(colleague).GiveBlacklists("office@north.example", draft);
    EXPECT_THAT(draft.Blacklists, testing::Contains("No to north.dbe")) << "whoever of the company's people sends";
  }
  // Here the list stands among the former ones and no longer in the campaign, so it counts as
  // taken out, and north loses it. A Note of a campaign without it did not do that.
  senders.NoteBlacklists(plain, {"No to north.dbe"});
  EXPECT_THAT(senders.Find("info@north.example")->Blacklists, testing::Not(testing::Contains("No to north.dbe")));
}
