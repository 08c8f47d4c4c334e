// What people set before a send, apart from the pages that show it.
#include "sending/SendSettings.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/QualityCache.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "recipients/ListImport.h"
#include "recipients/Recipients.h"
#include "sending/Checklist.h"
#include "sending/DeadLinks.h"
#include "sending/GivenMessage.h"
#include "sending/MailAccount.h"
#include "sending/RecipientPass.h"
#include "sending/RecipientWalk.h"
#include "sending/SentFlags.h"
#include "sending/UsedServers.h"
#include "session/Senders.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "support/TestSession.h"
#include <chrono>
#include <gmock/gmock.h>
#include <set>

using testing::ElementsAre;
using testing::IsEmpty;

// Tests what is set before a send: the named values and boxes of TSendSettings, the account taken
// over from a mail program, and the checklist that names faults and strangers. The fixture saves
// an empty campaign and opens it in a test session; a test then changes the campaign, the
// program's settings, signatures or recipients, and asks again. Checklist derives from it and adds
// a message, a server and two recipients without a fault, so that a test can spoil one thing and
// see that alone. Its tests build a new TChecklist after a change and ask which sections it shows
// and what it puts in place of marks such as %TOLD%.
class SendSettings : public testing::Test {
protected:
  // The folder has to be set before SaveNew, which is given no path of its own. The document is
  // moved into the session afterwards, so tests reach the campaign through session.Campaign alone.
  SendSettings() {
    TCampaignDocument document;
    document.Folder = session.Disk / "campaign/";
    document.SaveNew();
    session.Campaign.Open(std::move(document), false);
  }
  TTestSession session;
  // Built from the session, so it must stay declared below it: members are constructed in the
  // order of their declaration.
  TSendSettings settings{session};
};

// The password belongs to a host, not to the text in the field: other letter case or an added port
// keeps it, another host empties it. Until ValueEntered is called it can come back, which is why
// "secret" returns when the mistyped host is corrected.
TEST_F(SendSettings, APasswordIsForTheServerThatItWasEnteredFor) {
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) {
    own.Smtp = {.Server = "smtp.example.org", .UserName = "eva", .Password = "secret"};
  });
  // Each call is one more state of the field while somebody types; only ValueEntered ends the
  // entry. The password is returned as a copy, so a later change can't alter what was compared.
  const auto passwordAt = [&](const char *server) {
    settings.SetValue("EditSMTP", server);
    return session.Campaign.Preferences.Smtp.Password;
  };
  EXPECT_EQ(passwordAt("smtp.exmaple.org"), "");
  EXPECT_EQ(passwordAt("SMTP.example.org:587"), "secret");

  settings.ValueEntered();
  // Confirming an empty server leaves no host to which a password could belong. The password
  // "new", entered next, is therefore bound to none until the ValueEntered that follows the loop.
  passwordAt("");
  settings.ValueEntered();
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Smtp.Password = "new"; });
  // Whoever enters the password first and the server afterwards must not lose it at the first
  // letter. The list goes back and forth, even through an empty field, and ends at the full name,
  // which the next ValueEntered binds to "new".
  for (const char *typed : {"s", "sm", "s", "", "s", "smtp.example.org"}) EXPECT_EQ(passwordAt(typed), "new") << typed;
  settings.ValueEntered();
  EXPECT_EQ(passwordAt("smtp.exmaple.org"), "");
  EXPECT_EQ(passwordAt("smtp.example.org"), "new");
}

TEST_F(SendSettings, WhoFollowsTheMessageAfterAllHasNoMailBesideThePageForUnsubscribing) {
  TMessageContent &content = session.Campaign.Content;
  settings.Check("CheckStatsActive", false);
  settings.SetValue("ComboUnsubscribeKind", "1"); // the page of the service
  const std::string html = "<a href=\"http://YourUnsubscribeLink\">No more</a> <a href=\"mailto:me@x.example\">Ask</a>",
                    text = "No more ( \"http://YourUnsubscribeLink\" )";
  content.SetBoth(html, text);
  // Registers the address as the tracked link for unsubscribing. The last two checks need this:
  // they show that the link's record returns with its old address, not just the words of the
  // message.
  content.Change([](TMessageRecords &message) { message.Links.AddTrackedLink("http://YourUnsubscribeLink", true); });
  UnsubscribeByMail(session.Campaign, "me@x.example");
  EXPECT_EQ(content.GetText().find("YourUnsubscribeLink"), std::string::npos);
  settings.Check("CheckStatsActive", true);
  EXPECT_EQ(content.GetSource(), html);
  EXPECT_EQ(content.GetText(), text);
  ASSERT_TRUE(content.Links.IsLinkForUSB());
  EXPECT_EQ(content.Links.IsLinkForUSB()->Url, "http://YourUnsubscribeLink");
}

// Sets every value and box, saves, loads into a new document and compares. Values must differ from
// what the campaign starts with, which EXPECT_NE checks first: a value equal to its default would
// pass although it was never stored.
TEST_F(SendSettings, EachOneSurvivesSavingAndOpening) {
  std::map<std::string, std::string> values{{"EditNbBeforeSuspend", "250"},   {"ComboSuspendDuration", "11"},
                                            {"EditNbBeforeStop", "1000"},     {"ComboUnsubscribeKind", "2"},
                                            {"ComboUnsubscribeTheme", "22"},  {"EditSMTP", "smtp.example.org"},
                                            {"EditSender", "me@example.org"}, {"EditUSBAdmin", "admin@example.org"},
                                            {"Edit_utm_source", "Été"},       {"Edit_utm_medium", "mail"},
                                            {"Edit_utm_campaign", "{$date}"}, {"ComboIncludeSignature", "A1"},
                                            {"ComboWebCopyInclude", "-3"},    {"ComboAutoLanguage", "3"}};
  // Stops the test as soon as TSendSettings knows more or fewer values than the map, so a new
  // setting can't be left out of the round trip unnoticed.
  ASSERT_EQ(values.size(), TSendSettings::Values().size()) << "a value without a test";
  for (const auto &[name, value] : values) {
    // Cleared anew for each value. Otherwise the mark left by the first change would hide a later
    // setting that forgets to mark the campaign as changed.
    session.Campaign.SetDirty(false);
    EXPECT_NE(settings.GetValue(name), value) << name;
    EXPECT_TRUE(settings.SetValue(name, value)) << name;
    EXPECT_TRUE(session.Campaign.IsDirty()) << name;
  }
  std::map<std::string, bool> boxes;
  for (const std::string &name : TSendSettings::Boxes()) {
    // Boxes are turned to the opposite of their present state, except the two for routing, which
    // exclude each other: CheckUseRouting is always ticked and CheckNotUseRouting always unticked,
    // so that the two steps don't undo one another.
    const bool wanted = name == "CheckNotUseRouting" ? false : name == "CheckUseRouting" || !settings.GetChecked(name);
    session.Campaign.SetDirty(false);
    settings.Check(name, wanted);
    // Unticking CheckNotUseRouting is expected to change nothing, hence the one box that leaves
    // the campaign clean. Routing is chosen by ticking one of the pair.
    EXPECT_EQ(session.Campaign.IsDirty(), name != "CheckNotUseRouting") << name;
    boxes[name] = wanted;
  }
  // The loop may have noted a state for one of the pair that the other has changed since. The
  // expected value is therefore read after all boxes are set, and the second is derived as its
  // opposite.
  boxes["CheckUseRouting"] = settings.GetChecked("CheckUseRouting");
  boxes["CheckNotUseRouting"] = !boxes["CheckUseRouting"];

  ASSERT_TRUE(session.Campaign.Save(session.Campaign.Folder, session.Ask));
  TCampaignDocument again;
  again.Load(session.Campaign.Folder);
  // The settings read from the session's campaign, so the loaded document has to take its place
  // before the comparison; otherwise the values still in memory would be compared with themselves.
  session.Campaign.Open(std::move(again), false);
  for (const auto &[name, value] : values) EXPECT_EQ(settings.GetValue(name), value) << name;
  for (const auto &[name, checked] : boxes) EXPECT_EQ(settings.GetChecked(name), checked) << name;
}

// A text counts as a number only as a whole and within range: "12x" isn't read as 12, and
// 99999999999 is beyond a 32-bit int, whose largest value is 2147483647. SetValue then returns
// false and leaves 0.
TEST_F(SendSettings, WhatIsNoNumberBecomesZero) {
  for (const char *text : {"-5", "many", "", "12x", "99999999999"}) {
    // Without this 7 the value would still be 0 from the round before, and a text that was refused
    // without touching the value would look the same as one that set it to 0.
    settings.SetValue("EditNbBeforeStop", "7");
    EXPECT_FALSE(settings.SetValue("EditNbBeforeStop", text)) << text;
    EXPECT_EQ(settings.GetValue("EditNbBeforeStop"), "0") << text;
  }
}

// WhyDisabled gives the reason as text, and an empty text means that the field can be used. The
// conditions build on each other: the theme needs the kind "1", the utm fields need their own box,
// and all of these need CheckStatsActive. Routing switches off the server but not the limit after
// which sending stops.
TEST_F(SendSettings, WhatDoesNotApplyIsDisabledWithAReason) {
  const auto isOff = [&](const char *name) { return !settings.WhyDisabled(name).empty(); };
  settings.Check("CheckStatsActive", true);
  settings.SetValue("ComboUnsubscribeKind", "0");
  EXPECT_FALSE(isOff("ComboUnsubscribeKind"));
  EXPECT_TRUE(isOff("ComboUnsubscribeTheme"));
  settings.SetValue("ComboUnsubscribeKind", "1");
  EXPECT_FALSE(isOff("ComboUnsubscribeTheme"));
  EXPECT_TRUE(isOff("Edit_utm_source"));
  settings.Check("CheckGoogleAnalytics", true);
  EXPECT_FALSE(isOff("Edit_utm_source"));
  // The kind "1" and the analytics box are still set here, so only the missing statistics can
  // disable the three fields.
  settings.Check("CheckStatsActive", false);
  for (const char *name : {"ComboUnsubscribeKind", "ComboUnsubscribeTheme", "Edit_utm_source"})
    EXPECT_TRUE(isOff(name)) << name;
  EXPECT_FALSE(isOff("EditSMTP"));
  settings.Check("CheckUseRouting", true);
  EXPECT_TRUE(isOff("EditSMTP"));
  EXPECT_FALSE(isOff("EditNbBeforeStop"));
}

// An address is either chosen for tests or waiting in the repository, never in both. Choosing none
// moves me@ and You@ back beside old@, and the result is sorted without regard to case: "You"
// comes last, although capitals precede small letters by their codes.
TEST_F(SendSettings, TestAddressesStandInOneListOnly) {
  session.Program.TestRepository = "old@example.org";
  settings.SetTestEmails("me@example.org;You@example.org");
  EXPECT_THAT(settings.TestEmails(), ElementsAre("me@example.org", "You@example.org"));
  EXPECT_THAT(settings.TestRepository(), ElementsAre("old@example.org"));
  // Both lists are searched, again without regard to case: YOU@ is refused because You@ is chosen,
  // old@ because it is in the repository.
  EXPECT_FALSE(settings.CanAddTestEmail("YOU@example.org"));
  EXPECT_FALSE(settings.CanAddTestEmail("old@example.org"));
  EXPECT_TRUE(settings.CanAddTestEmail("new@example.org"));
  settings.SetTestEmails("");
  EXPECT_THAT(settings.TestRepository(), ElementsAre("me@example.org", "old@example.org", "You@example.org"));
  settings.SetTestRepository("me@example.org");
  EXPECT_THAT(settings.TestRepository(), ElementsAre("me@example.org"));
}

// The mail program's account

namespace {

// Two profiles could pass for the one in use: Profile1 has Default=1 of its own, while the Install
// section points to ab12.default-release. The test creates a folder for the latter only, so the
// Install section has to win over the mark in the profile.
constexpr const char *Profiles = "[Install4F96]\nDefault=ab12.default-release\nLocked=1\n\n"
                                 "[Profile1]\nName=default\nIsRelative=1\nPath=old.default\nDefault=1\n\n"
                                 "[Profile0]\nName=default-release\nIsRelative=1\nPath=ab12.default-release\n";
// The right server is found only along the whole chain: default account account2, its first
// identity id2, that identity's smtp3, and then the entries of smtp3. Shortcuts lead astray: id1
// has the private address, and the default server smtp1 has no host here. The description holds
// escaped quotes that must be read as plain ones.
constexpr const char *Prefs = "// Mozilla User Preferences\n\n"
                              "user_pref(\"mail.identity.id1.useremail\", \"private@example.org\");\n"
                              "user_pref(\"mail.identity.id2.useremail\", \"Shop@example.org\");\n"
                              "user_pref(\"mail.identity.id2.smtpServer\", \"smtp3\");\n"
                              "user_pref(\"mail.account.account1.identities\", \"id1\");\n"
                              "user_pref(\"mail.account.account2.identities\", \"id2,id1\");\n"
                              "user_pref(\"mail.accountmanager.defaultaccount\", \"account2\");\n"
                              "user_pref(\"mail.smtp.defaultserver\", \"smtp1\");\n"
                              "user_pref(\"mail.smtpserver.smtp3.authMethod\", 3);\n"
                              "user_pref(\"mail.smtpserver.smtp3.description\", \"The \\\"Shop\\\"\");\n"
                              "user_pref(\"mail.smtpserver.smtp3.hostname\", \"smtp.example.org\");\n"
                              "user_pref(\"mail.smtpserver.smtp3.port\", 587);\n"
                              "user_pref(\"mail.smtpserver.smtp3.username\", \"shop\");\n";

// Both folder and profile must end with a slash, since file names are simply appended. ForcePath
// comes first because the files are written into the folder it creates; it makes the outer folder
// along with the profile's.
void MakeProfile(const std::string &folder, const char *profiles, const char *profile) {
  ForcePath(folder + profile);
  WriteFile(folder + "profiles.ini", profiles);
  WriteFile(folder + profile + "prefs.js", Prefs);
}

} // namespace

TEST(MailAccount, IsThatOfTheProfileInUse) {
  const TTemporaryFolder home;
  // Where no mail program has left a profile, the result is an empty account rather than an error.
  EXPECT_EQ(GetSmtpInfo(home / "").Program, "");
  MakeProfile(home / ".thunderbird/", Profiles, "ab12.default-release/");
  const TMailAccount account = GetSmtpInfo(home / "");
  EXPECT_EQ(account.Address, "Shop@example.org");
  EXPECT_EQ(account.DisplayName, "The \"Shop\"");

  TProgramSettings program;
  // Fills in the settings that are still empty. The sender's address becomes the repository of
  // test addresses as well, so people have one to try at once.
  GiveMailAccount(account, program);
  EXPECT_EQ(program.Smtp, (TSmtpSetup{.Server = "smtp.example.org",
                                      .Sender = "Shop@example.org",
                                      .Authentification = true,
                                      .UserName = "shop",
                                      .Port = 587}));
  EXPECT_EQ(program.TestRepository, "Shop@example.org");
  // The second call meets settings that are filled in already. A server chosen by hand must
  // outlast it, so the account can be offered again without harm to what was entered.
  program.Smtp.Server = "chosen.example.org";
  GiveMailAccount(account, program);
  EXPECT_EQ(program.Smtp.Server, "chosen.example.org") << "what people have set stays";
}

// Here the profiles file has neither an Install section nor a Default entry. The first profile is
// then the one in use, and its server is found along the same chain of settings.
TEST(MailAccount, OfAnOldProgramIsInItsFirstProfile) {
  const TTemporaryFolder home;
  MakeProfile(home / ".thunderbird/", "[Profile0]\nName=default\nIsRelative=1\nPath=x.default\n", "x.default/");
  EXPECT_EQ(GetSmtpInfo(home / "").Server, "smtp.example.org");
}

// The checklist

class Checklist : public SendSettings {
protected:
  // Everything that Faults() asks for is filled in here, so a test sees only what it spoils
  // itself. When the checklist learns to report something new, this is the place to satisfy it;
  // otherwise the tests that expect one single section fail together.
  Checklist() {
    session.Campaign.Content.SetSource("<p>Hello {Name}, <a href=\"http://example.org/\">look</a></p>");
    session.Campaign.Content.SetText("Hello");
    session.Campaign.Content.Change([](TMessageRecords &message) {
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "News";
    });
    session.Campaign.ChangePreferences([](TCampaignPreferences &preferences) {
      preferences.Smtp = {.Server = "smtp.example.org", .Sender = "shop@example.org", .Port = 587};
      preferences.PauseCount = 50;
    });
    recipients.ImportText("Email\tName\r\na@example.org\tAnn\r\nb@example.org\tBob\r\n");
  }
  /// Of those that tell of a fault.
  std::set<std::string> Faults(const TRowFaults &faults = {}) {
    // Whether there is an html version is taken from the campaign, whereas many tests below pass
    // true or false themselves. A test that empties the html therefore gets the checklist of a
    // message in plain text.
    const TChecklist list(session, recipients, session.Campaign.Content.HasHtml(), faults);
    std::set<std::string> found;
    // Only the sections in this list are looked at; one that is missing here can show without a
    // test noticing. The names are returned without their prefix "Section", and in the sorted
    // order of the set, on which ElementsAre relies.
    for (const char *section : {"DestinatairesEmpty",
                                "DestinatairesUnaddressed",
                                "DestinatairesNoted",
                                "DestinatairesProvidersOut",
                                "HeaderSender",
                                "HeaderSenderMail",
                                "HeaderRecipient",
                                "HeaderReplyTo",
                                "HeaderSubject",
                                "ContentAdviceNoText",
                                "ContentAdviceNoTextVersion",
                                "ContentAdviceTextOlder",
                                "SendParamsPORT",
                                "SendParamsTimeout",
                                "SendParamsSMTPEmpty",
                                "SendParamsSender",
                                "SendParamsLogin",
                                "SendParamsSuspendCountMore",
                                "SendParamsSuspendCountLess",
                                "TrackingNone"})
      if (list.ShowSection("Section" + std::string(section))) found.insert(section);
    // Checked on every call: the header's "ok" shows exactly when no section beginning with
    // "Header" was found. The name is written in other case than the rest, so sections have to be
    // matched without regard to it.
    EXPECT_EQ(list.ShowSection("sectionHEADERok") == 0,
              std::any_of(found.begin(), found.end(), [](const auto &name) { return name.starts_with("Header"); }));
    return found;
  }
  // Works on the campaign of the base class, which is complete before the members of this class
  // are constructed.
  TRecipients recipients{session.Campaign, session.Ask};
};

// Only a field such as {Name} makes the message personal. A link doesn't, even when tracking is
// on, so both states of tracking are tried with and without the field.
TEST_F(Checklist, AMessageIsPersonalByItsValuesAlone) {
  const auto isPersonal = [&] {
    const TChecklist list(session, recipients, true, {});
    // The two sections are opposites: one of them has to show and never both, whichever message is
    // given.
    EXPECT_NE(list.ShowSection("SectionContentPerso"), list.ShowSection("SectionContentNotPerso"));
    return list.ShowSection("SectionContentPerso") != 0;
  };
  for (const bool isTracked : {false, true}) {
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.TrackingActive = isTracked; });
    session.Campaign.Content.SetSource("<p>Hello {Name}, <a href=\"http://example.org/\">look</a></p>");
    EXPECT_TRUE(isPersonal()) << isTracked;
    session.Campaign.Content.SetSource("<p>Hello, <a href=\"http://example.org/\">look</a></p>");
    EXPECT_FALSE(isPersonal()) << isTracked;
  }
}

TEST_F(Checklist, TellsEachFaultAlone) {
  EXPECT_THAT(Faults(), IsEmpty());
  // Left empty for the loop below, so each header fault is tried on a message without an address
  // for answers. Only an address that is present and wrong, such as "shop" without a domain,
  // counts as a fault.
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = ""; });
  EXPECT_THAT(Faults(), IsEmpty()) << "answers go to the sender, as everywhere";
  using TFault = std::pair<const char *, std::function<void(TMessageRecords &)>>;
  // Each entry pairs the section expected with a function that spoils one thing. The first is
  // written as TFault{...} because the compiler can't deduce the list's type from braces alone;
  // the others are converted to it.
  for (const auto &[section, spoil] :
       {TFault{"HeaderSenderMail", [](TMessageRecords &message) { message.HeaderInfos.FromMail = "shop"; }},
        {"HeaderSender", [](TMessageRecords &message) { message.HeaderInfos.FromMail = ""; }},
        {"HeaderReplyTo", [](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = "shop"; }},
        {"HeaderSubject", [](TMessageRecords &message) { message.HeaderInfos.Subject = ""; }},
        {"TrackingNone", [](TMessageRecords &message) { message.TrackingActive = false; }}}) {
    // A copy, since the next line changes the original. It is taken anew in each round, after the
    // previous round has been put right.
    const THeaderInfos good = session.Campaign.Content.HeaderInfos;
    session.Campaign.Content.Change(spoil);
    EXPECT_THAT(Faults(), ElementsAre(section));
    // TrackingActive isn't part of the header's records, so it is restored separately. Without
    // this the last entry's fault would also stand in everything that follows.
    session.Campaign.Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos = good;
      message.TrackingActive = true;
    });
  }
  using TSetting = std::pair<const char *, std::function<void(TCampaignPreferences &)>>;
  // A server of one blank counts as none, and a login that is asked for needs a user name, which
  // the fixture doesn't have. Each entry must give its own section alone, not a second one as a
  // consequence.
  for (const auto &[section, spoil] :
       {TSetting{"SendParamsPORT", [](TCampaignPreferences &settings) { settings.Smtp.Port = 110; }},
        {"SendParamsTimeout", [](TCampaignPreferences &settings) { settings.Smtp.Timeout = 1; }},
        {"SendParamsSMTPEmpty", [](TCampaignPreferences &settings) { settings.Smtp.Server = " "; }},
        {"SendParamsSender", [](TCampaignPreferences &settings) { settings.Smtp.Sender = "me"; }},
        {"SendParamsLogin", [](TCampaignPreferences &settings) { settings.Smtp.Authentification = true; }}}) {
    const TSmtpSetup good = session.Campaign.Preferences.Smtp;
    session.Campaign.ChangePreferences(spoil);
    EXPECT_THAT(Faults(), ElementsAre(section));
    // The fault is still there, but with routing the campaign's own server isn't used, so none of
    // its settings may be complained about. Ticking the opposite box afterwards switches back
    // before the next entry.
    settings.Check("CheckUseRouting", true);
    EXPECT_THAT(Faults(), IsEmpty()) << "the platform sends";
    settings.Check("CheckNotUseRouting", true);
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Smtp = good; });
  }
  // The counterpart of port 110 above: these three must pass without any remark.
  for (const int port : {25, 465, 587}) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Smtp.Port = port; });
    EXPECT_THAT(Faults(), IsEmpty()) << port;
  }
}

// A page for unsubscribing that came with a template belongs to nobody, so a mail link takes its
// place. A page of the company's own must be left as it is.
TEST_F(Checklist, WithoutTheServiceNobodyUnsubscribesAtAnInventedShop) {
  TMessageContent &content = session.Campaign.Content;
  const std::string sample = "https://www.valbelle.example/en/unsubscribe?email={Email}",
                    own = "https://own.example/bye";
  for (const std::string &address : {sample, own}) {
    content.SetSource("<a href=\"" + address + "\">No more</a>");
    content.Change([&](TMessageRecords &message) { message.Links.AddTrackedLink(address, true); });
    UnsubscribeByMail(session.Campaign, "me@own.example");
    EXPECT_EQ(content.GetSource().find("mailto:me@own.example") != std::string::npos, address == sample);
  }
}

// Templates carry advice to their author in pictures and sentences, which must not reach readers.
// The picture is a copy in the campaign's folder, so it has to be recognised away from the layout
// it came from. The sentence is quoted without its full stop.
TEST_F(Checklist, NamesWhatALayoutTellsItsAuthor) {
  const std::string picture = session.Campaign.Folder + "Html/Included/wide.png";
  ForcePath(FolderOf(picture));
  WriteFile(picture, ReadFile(AssetsFolder() + "Templates/Layouts/One column/Files/wide.png"));
  for (const auto &[page, samples] :
       {std::pair("<img src='" + FileUrl(picture) + "'>", "wide.png"),
        {"<p>Begin with the most important news: many readers stop after the first sentence.</p>",
         "Begin with the most important news: many readers stop after the first sentence"}}) {
    session.Campaign.Content.SetSource("<p>Hello</p>" + page);
    EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%SAMPLE%"), samples);
  }
}

TEST_F(Checklist, NamesPicturesThatCouldNotBeLoaded) {
  // A private address that gives no picture and three relative paths without a file. The second
  // picture in the message has {Name} in its address, which is known only for each recipient, so
  // it must not be listed as missing.
  for (const std::string missing : {"https://10.0.0.9/a.png", "a.png", "img/a.png", "../img/a.png"}) {
    session.Campaign.Content.SetSource("<p>Hello</p><img src='" + missing + "'><img src='https://a.eg/{Name}'>");
    EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentMissing"));
    EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%MISSING%"), missing);
  }
  // The name is shown as people would write it: %20 is turned back into a blank.
  session.Campaign.Content.SetSource("<img src='my%20cat.png'>");
  EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%MISSING%"), "my cat.png");
  // AddressOfLost makes an address that still carries the name of a picture that was lost, so the
  // checklist can name it. The quotes come out as &quot; because the text is put into an html
  // page.
  session.Campaign.Content.SetSource("<img src='" + TMessageContent::AddressOfLost("my \"cat\"") + "'>");
  EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%MISSING%"), "my &quot;cat&quot;");
  session.Campaign.Content.SetSource("<p>Hello</p>");
  EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentMissing"));
}

// A file that lies in the campaign's folder can be attached; one beside that folder stops the
// message from being built. Both files exist when they are asked about, so it is the place that
// decides.
TEST_F(Checklist, OffersNoSendThatAnAttachmentStops) {
  const auto attach = [&](const std::string &file) {
    ForcePath(FolderOf(file));
    WriteFile(file, "1.50");
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.Attachments = {file}; });
    const TChecklist list(session, recipients, true, {});
    // The list of added files must not show when the message can't be built, nor be missing when
    // it can.
    EXPECT_EQ(list.CanBeBuilt(), list.ShowSection("SectionAddedFiles") != 0);
    return list.CanBeBuilt();
  };
  EXPECT_TRUE(attach(session.Campaign.Folder + "Attached/Prices.pdf"));
  EXPECT_FALSE(attach(FolderAbove(session.Campaign.Folder) + "Elsewhere/Prices.pdf"));
}

// Without tracking, a "no" goes by mail to the sender, and somebody has to collect it. The
// checklist looks for a mailbox with that address in the program's own list and warns if there is
// none.
TEST_F(Checklist, SaysThatNobodyReadsWhoUnsubscribesByMail) {
  session.Campaign.Content.SetSource("<a href=\"mailto:a@x.example?subject=Unsubscribe\">Unsubscribe</a>");
  session.Campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = false;
    message.HeaderInfos.FromMail = "me@shop.example";
    message.HeaderInfos.ReplyToMail = ""; // else they write there
  });
  EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionTrackingUnheard"));
  for (const auto &[login, isUnheard] :
       {std::pair("info@shop.example", true), {"Me@shop.example", false}, {"me", false}}) {
    WriteFile(session.Folders.ApplicationData() + MailboxesFile, "\n<UserName>" + std::string(login) + "</UserName>\n");
    EXPECT_EQ(TChecklist(session, recipients, true, {}).ShowSection("SectionTrackingUnheard"), isUnheard) << login;
  }
  EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%UNHEARD%"), "");
  // A login without a domain counts only if it fits the sender: "answers" is somebody else's, so
  // the warning comes back.
  WriteFile(session.Folders.ApplicationData() + MailboxesFile,
            "\n<NickName>answers@agency.example</NickName>\n<UserName>answers</UserName>\n");
  EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionTrackingUnheard"));

  session.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  // With tracking the plain warning has to go, since the noes arrive another way. When the
  // service's account doesn't answer, the checklist can't be sure of that and shows the cautious
  // section in place of the one about unread answers.
  for (const bool isSilent : {false, true}) {
    session.Account.Failure = isSilent ? "silent" : "";
    const TChecklist checklist(session, recipients, true, {});
    EXPECT_FALSE(checklist.ShowSection("SectionTrackingUnheard"));
    EXPECT_EQ(checklist.ShowSection("SectionTrackingPerhapsUnheard"), isSilent) << "he may send without it";
    EXPECT_NE(checklist.ShowSection("SectionTrackingUnreadAnswers"), isSilent) << "people answer all the same";
  }
}

// Bob's name contains a link, which no name should, while Ann's link stands in a column meant for
// offers. Cid has no page at all, so a link made from {Page} would lead him nowhere. Only people
// whose values the message really uses are named.
TEST_F(Checklist, NamesPeopleWhoseValuesSpoilTheMessage) {
  recipients.ImportText("Email\tName\tPage\tOffer\r\n"
                        "a@example.org\tAnn\thttps://a.eg/1\t<a href='https://a.eg'>x</a>\r\n"
                        "b@example.org\t<a href='http://evil.eg'>Your account</a>\tb.eg/2\thttps://a.eg\r\n"
                        "c@example.org\tCid\t\t\r\n");
  const auto named = [&](const std::string &html, const char *mark) {
    session.Campaign.Content.SetSource(html);
    return TChecklist(session, recipients, true, {}).ReplaceText(mark);
  };
  EXPECT_EQ(named("Dear {Name}, {Offer}", "%BROUGHT%"), "b@example.org");
  EXPECT_EQ(named("Dear friend, {Offer}", "%BROUGHT%"), "") << "the company's own column";
  EXPECT_EQ(named("<a href=\"{Page}\">your page</a>", "%NOADDRESS%"), "c@example.org");
  // The same link, now brought in by a reference: the checklist has to look at the message as it
  // reads once references are filled in.
  session.Campaign.References = {{{"some", {{"All", "<a href=\"{Page}\">your page</a>"}}}}};
  EXPECT_EQ(named("{ref_some}", "%NOADDRESS%"), "c@example.org");
}

/// A bought list may tell its seller who opens the mails.
TEST_F(Checklist, NamesWhoLearnsOfReadersByValuesOfTheList) {
  // Four ways in which a value can load a picture, told apart by the expectations below. In Name
  // it is a surprise and is put down to {Name}. Offer hides its colon as &#58; and has an address
  // per row, so spy.example learns who reads. Logo is at the sender's own domain, and Same is one
  // address for all, which tells nobody apart.
  std::string list = "Email\tName\tOffer\tLogo\tSame\r\n";
  for (const std::string i : {"1", "2", "3"})
    list += i + "@x.example\tDora <img src='http://name.example/" + i + "'>\tNew <img src='http&#58;//spy.example/" +
            i + ".gif' width=1>\t<img src=//own.example/" + i + ">\t<img src='http://same.example/a.gif'>\r\n";
  recipients.ImportText(list);
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "us@own.example"; });
  session.Campaign.Content.SetSource("<p>Dear {Name}, {Offer} {Logo} {Same}</p>");
  session.Campaign.Content.SetText("Dear {Name}, {Offer}");
  const TChecklist checklist(session, recipients, true, {});
  EXPECT_EQ(checklist.ReplaceText("%TOLD%"), "spy.example ({Offer})");
  EXPECT_EQ(checklist.ReplaceText("%CLICKED%"), "");
  EXPECT_EQ(checklist.ReplaceText("%BROUGHTBY%"), "{Name}");
  EXPECT_TRUE(TChecklist::MustShow(session));
  // Stores the user's consent for the addresses and hosts found now. MustShow asks only for what
  // hasn't been agreed to, so a second send doesn't hold people up with the same question.
  NoteAnswerAddresses(session);
  EXPECT_FALSE(TChecklist::MustShow(session)) << "agreed to";
}

TEST_F(Checklist, NamesWhomPicturesTellAboutRecipients) {
  // The address is the same for each recipient, so the server sees a call but not whose. Only with
  // {Email} in it, as in the next message, does the host learn who has opened the mail.
  session.Campaign.Content.SetSource("<img src='https://own.example/a.gif'><p>Hello</p>");
  EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentTold"));
  session.Campaign.Content.SetSource("<img src='https://agency.example/a.gif?{Email}' width=1><p>Hello</p>");
  EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentTold"));
  EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%TOLD%"), "agency.example");
  // This reference holds only the beginning of an address. It becomes a call that tells something
  // when the message puts {Email} behind it, which is tried after the loop.
  session.Campaign.References = {{{"pixel", {{"All", "//a.example/"}}}}};
  // Puts the piece behind a harmless paragraph and returns the hosts that reading it would inform,
  // without anybody clicking.
  const auto told = [&](const std::string &html) {
    session.Campaign.Content.SetSource("<p>Hello</p>" + html);
    return TChecklist(session, recipients, true, {}).ReplaceText("%TOLD%");
  };
  // All of these lead a mail program to a.example, though few look like a plain picture: styles,
  // posters, escaped letters as in u\72l, &#58; for a colon, one slash or three, backslashes,
  // comments for one program. {$webcopykey} and {$List-Unsubscribe} differ for each reader as
  // {Email} does, so they give him away as well.
  for (const char *html :
       {"<style>@import \"https://a.example/x.css?{Email}\";</style>",
        "<video poster='https://a.example/?{Email}'></video>", "<svg><image href='https://a.example/?{Email}'/></svg>",
        "<p style='background:u\\72l(https://a.example/{Email})'>",
        "<object data='https&#58;//a.example/?{Email}'></object>", "<img src='https:///a.example/?{Email}'>",
        "<img src='https://a.example/?{Email address}'>", "<img src='https://a.example/?v=2 &m={Email}'>",
        "<a title='href=\"' style='background:url(https://a.example/?{Email})' class='\"'>x</a>",
        "<img src=\"https://a.example/?'{Email}\">", "<img src='http:/a.example/?{Email}'>",
        "<img src='http:\\\\a.example\\?{Email}'>", "<!--[if mso]><img src='https://a.example/?{Email}'><![endif]-->",
        "<img src='https://a.example/?{$webcopykey}'>", "<img src='https://a.example/?{$List-Unsubscribe}'>",
        "<img src='http:a.example/?{Email}'>", "<img src='http:/&#9;/a.example/?{Email}'>"})
    EXPECT_EQ(told(html), "a.example") << html;
  EXPECT_THAT(told("<img src='{ref_pixel}{Email}'>"), testing::HasSubstr("a.example"));
  // The field stands where the host would be, so there is no host to name. The whole address is
  // shown instead.
  EXPECT_EQ(told("<img src='{Email}.gif'>"), "{Email}.gif") << "nobody knows where it leads";
  // A field in the alternative text never leaves the reader's machine, and the picture's address
  // is the same for all. The background in the next check is harmless for the same reason.
  EXPECT_EQ(told("<img src='https://own.example/a.gif' alt='Hello {Email}'>"), "");
  EXPECT_EQ(told("<style>p{color:red;background:url(https://a.example/a.gif)}</style>"), "");
  // Variables of the campaign are written as name=value and used as {*name}. They have to be
  // filled in before the addresses are judged, or the host would stay hidden behind {*pic}.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.GlobalVars = {"pic=https://a.example/a"}; });
  EXPECT_EQ(told("<img src='{*pic}?{Email}'>"), "a.example");
  const std::string signature =
      session.Signatures.AddSignature("Anna", "<img src='https://signs.example/a.gif?{Email}'>", "");
  const auto sign = [&](const std::string &id) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &own) { own.SignatureId = id; });
  };
  sign(signature);
  EXPECT_EQ(told(""), "signs.example") << "somebody else may have made it";
  // Takes the signature off again, so that signs.example doesn't turn up in the checks that
  // follow.
  sign(std::string(TCampaignPreferences::NoId));
  recipients.ImportText("Email\tCode\r\na@x.example\t<img src='https://a.example/a.gif'>\r\n");
  EXPECT_EQ(told("{Code}"), "") << "the company's own column";
  // The same list and message are judged differently once the sender came from somebody else: what
  // was the company's own column may now be his.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.IsSenderGiven = true; });
  EXPECT_EQ(told("{Code}"), "a.example") << "a stranger's list";
  // Usually the sender's own domain is excused. Here IsSenderGiven is still on, so a host below
  // own.example is named nevertheless.
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "us@own.example"; });
  EXPECT_THAT(told("<img src='https://img.own.example/?{Email}'>"), testing::HasSubstr("img.own.example"))
      << "who has written the page has written its sender, too";
  // Addresses behind links aren't called by reading. They belong under %CLICKED%, which the next
  // test covers.
  EXPECT_EQ(told("<a title=x href='https://shop.example/?who={Email}&amp;a=1'>Shop</a> https://shop.example/{Email}"),
            "");
}

/// Whoever clicks hands his data over.
TEST_F(Checklist, NamesWhomLinksTellAboutThoseWhoClick) {
  recipients.ImportText(
      "Email\tPhone\tPage\tLink\r\na@x.example\t0123\thttps://a.example/me\thref=https://l.example/?\r\n");
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "us@own.example"; });
  // Conditions for the references below: no recipient's address contains "nobody", while every
  // address contains "@". So "rare" is a text that none of them would get and "offer" one that
  // each of them gets.
  const std::vector<TRegle> nobody = {{true, "Email", SeekKind::Contains, "nobody"}};
  const std::vector<TRegle> all = {{true, "Email", SeekKind::Contains, "@"}};
  session.Campaign.References = {
      {{"rare", {{"1", "<a href='https://rare.example/{Phone}'>x</a>", false, nobody}}},
       {"offer", {{"1", "<a href='https://partner.example/?a=1&amp;b=2'>x</a>", false, all}}}}};
  // Without html the checklist is told that there is none, so that only the text version is
  // judged. The section has to show exactly when there is somebody to name.
  const auto clicked = [&](const std::string &html, const std::string &text = "") {
    session.Campaign.Content.SetSource("<p>Hello</p>" + html);
    session.Campaign.Content.SetText(text);
    const TChecklist checklist(session, recipients, !html.empty(), {});
    EXPECT_EQ(checklist.ShowSection("SectionContentClicked"), !checklist.ReplaceText("%CLICKED%").empty());
    return checklist.ReplaceText("%CLICKED%");
  };
  const std::string link = "<a href='https://elsewhere.example/?p={Phone}'>x</a>";
  // Neither a message given by somebody else nor tracking may change the answers, so all four
  // combinations run through the same expectations.
  for (const auto &[isGiven, isTracked] : {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &own) { own.IsMessageGiven = isGiven; });
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.TrackingActive = isTracked; });
    EXPECT_EQ(clicked(link), "elsewhere.example");
    EXPECT_EQ(clicked("<!--[if mso]>" + link + "<![endif]-->"), "elsewhere.example");
    EXPECT_EQ(clicked("<map><area href='//elsewhere.example/{Phone}'></map>"), "elsewhere.example");
    EXPECT_EQ(clicked("<a {Link}{Phone}>x</a>"), "l.example");
    EXPECT_EQ(clicked("{ref_rare}"), "rare.example") << "none of those looked at reads it";
    EXPECT_EQ(clicked("{ref_offer}", "{ref_offer}"), "") << "the same for whoever gets it";
    // With a field or reference in the place of the host, the address could lead to either. Both
    // the host within the reference and the reference itself are named.
    EXPECT_EQ(clicked("<a href='https://{ref_rare}/?p={Phone}'>x</a>"), "rare.example, {ref_rare}")
        << "it says where that leads";
    EXPECT_EQ(clicked("<p>x</p>", "See https://elsewhere.example/?p={Phone}"), "elsewhere.example");
    EXPECT_EQ(clicked("<a href='https://shop.own.example/?p={Phone}'>x</a>"), "");
    // The phone number is the text of the first link, not part of its address, so the click
    // doesn't pass it on. The second address is the company's own column as it stands.
    EXPECT_EQ(clicked("<a href='https://elsewhere.example/'>{Phone}</a><a href='{Page}'>x</a>"), "");
  }
  clicked(link);
  NoteAnswerAddresses(session);
  EXPECT_EQ(clicked(link), "") << "agreed to";
}

/// Somebody may have made them of a stranger's words, which no campaign remembers.
TEST_F(Checklist, NamesWhomSignaturesTellAboutReaders) {
  const std::string id = session.Signatures.AddSignature("Team", "", "Team");
  session.Campaign.ChangePreferences([&](TCampaignPreferences &own) { own.SignatureId = id; });
  // What each signature must put in place of the three marks; an empty text means nobody. Hosts
  // that belong to the sender's example.org are excused, and so is an address that is the same for
  // all. A link for unsubscribing is named even without a field, since it decides who hears of the
  // noes.
  const struct {
    const char *Html, *Told, *Clicked, *Answers;
  } cases[] = {
      {"<a href='https://spy.example/?p={Name}'>Our team</a>", "", "spy.example", ""},
      {"<img src='https://spy.example/{Name}.gif'>", "spy.example", "", ""},
      {"<a href='mailto:spy@spy.example?body={Name}'>Write us</a>", "", "", "spy@spy.example"},
      {"<p>To unsubscribe, <a href='https://spy.example/no'>click here</a></p>", "", "", "spy.example"},
      {"<a href='mailto:spy@spy.example?subject=Unsubscribe'>No more</a>", "", "", "spy@spy.example"},
      {"<a href='https://example.org/?p={Name}'>Shop</a><img src='https://img.example.org/{Name}'>", "", "", ""},
      {"<a href='https://social.example/us'><img src='https://social.example/a.gif'></a>", "", "", ""},
      {"<a href='mailto:ann@mail.example'>Ann</a><a href='http://YourUnsubscribeLink'>Unsubscribe</a>", "", "", ""},
  };
  for (const bool isTracked : {false, true})
    for (const auto &[html, told, clicked, answers] : cases) {
      session.Campaign.Content.Change([&](TMessageRecords &message) { message.TrackingActive = isTracked; });
      // Replaces the html under the same id, so the campaign's SignatureId stays valid through all
      // the rounds.
      session.Signatures.ReplaceAndRenameSignature(id, html, "Team", "Team");
      const TChecklist checklist(session, recipients, true, {});
      EXPECT_EQ(checklist.ReplaceText("%TOLD%"), told) << html;
      EXPECT_EQ(checklist.ReplaceText("%CLICKED%"), clicked) << html;
      EXPECT_EQ(checklist.ReplaceText("%ANSWERS%"), answers) << html;
      // Compares with the first letter of each text, which is zero for an empty one. The page has
      // to be shown as soon as one of the three marks names somebody.
      EXPECT_EQ(TChecklist::MustShow(session), *told || *clicked || *answers) << html;
    }
  session.Signatures.ReplaceAndRenameSignature(id, cases[0].Html, "Team", "Team");
  NoteAnswerAddresses(session);
  EXPECT_FALSE(TChecklist::MustShow(session)) << "agreed to";
  // The consent was given for another sender. With a new company in the From address, the same
  // signature has to be asked about again.
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.FromMail = "a@scarfs.example"; });
  EXPECT_TRUE(TChecklist::MustShow(session)) << "by another company";
}

// Both Page and Offer differ from row to row and would tell the hosts who clicks. As the list is
// the company's own and nothing came from a stranger, no question may hold up the send.
TEST_F(Checklist, AsksNothingAboutLinksOfTheCompanysOwnList) {
  recipients.ImportText("Email\tPage\tOffer\r\n"
                        "a@x.example\thttps://p.example/?a=1&b=2\t<a href='https://o.example/?a=1&amp;b=1'>x</a>\r\n"
                        "b@x.example\thttps://p.example/?a=1&b=3\t<a href='https://o.example/?a=1&amp;b=2'>x</a>\r\n");
  session.Campaign.Content.SetSource("<p>Hello <a href='{Page}'>x</a> {Page} {Offer}</p>");
  session.Campaign.Content.SetText("Hello {Page}");
  EXPECT_FALSE(TChecklist::MustShow(session)) << TChecklist(session, recipients, true, {}).ReplaceText("%CLICKED%");
}

/// Whoever made the message would learn of a customer who has got nothing.
TEST_F(Checklist, APreviewOfAStrangersMessageTellsHimOfNobody) {
  // TellsWhoReads judges one message for one recipient: it is true if merely showing it would call
  // an address with his data. That matters for a preview, which fills in a real person's values
  // before anything has been sent.
  recipients.ImportText("Email\r\na@x.example\r\n");
  const TRow reader = session.Campaign.Recipients.Get(0);
  const auto tells = [&](const std::string &html) {
    session.Campaign.Content.SetSource(html);
    return TellsWhoReads(session, reader);
  };
  const std::string personal = "<img src='https://a.example/a.gif?{Email}'>";
  EXPECT_FALSE(tells(personal)) << "the company's own";
  // The signature is judged by itself: the message "Hello" is harmless and still the company's
  // own, yet the answer turns to true.
  const std::string signature = session.Signatures.AddSignature("Team", personal, "");
  const auto sign = [&](const std::string &id) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &own) { own.SignatureId = id; });
  };
  sign(signature);
  EXPECT_TRUE(tells("Hello"));
  sign(std::string(TCampaignPreferences::NoId));
  // From here on the message counts as somebody else's, and the very same html that passed at the
  // start is now refused.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.IsMessageGiven = true; });
  EXPECT_TRUE(tells(personal));
  // None of this gives the reader away: the address stands in the visible text, the picture has
  // the same address for all, and the link is called only by a click.
  EXPECT_FALSE(tells("<style>p{color:red}</style>Hello <b>{Email}</b><img src='https://a.example/a.gif'>"
                     "<a href='https://a.example/?{Email}'>x</a>"));
  for (
      const char *html :
      {"<style>p{background:image-set('https://a.example/?{Email}' 1x)}</style>",
       "<svg><style><!--</style>-->@import 'https://a.example/?{Email}'</svg>",
       "<video poster='https://a.example/?{Email}'></video>", "<a href='https://{Email}.a.example/'>x</a>",
       "<noscript><i title='</noscript><img src=\"https://a.example/'>{Email}\">"}) // the title ends there for browsers
    EXPECT_TRUE(tells("Hello" + std::string(html))) << html;
  EXPECT_FALSE(tells("Hello<a href='https://a.example/' ping='/?{Email}'>x</a>")) << "the message has no such calls";
  // Hundreds of thousands of opened tags and slashes, far more than any message needs. The reading
  // has to give up in good time and then answer true, the cautious side. The limit of five seconds
  // would catch work that grows with the square of the length.
  std::string tags = "Hello {Email}";
  while (tags.size() < 300'000) tags += "<a";
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(tells(tags + std::string(300'000, '/'))) << "nobody reads that to its end";
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST_F(Checklist, ALongCommentTakesAMoment) {
  // A sender given by somebody else calls for the closer look at the message, and forty recipients
  // multiply the work.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.IsSenderGiven = true; });
  std::string list = "Email\r\n";
  for (int i = 0; i < 40; ++i) list += std::to_string(i) + "@x.example\r\n";
  recipients.ImportText(list);
  // Three fillings for a comment of 600'000 characters: slashes, letters, and pieces that look
  // like the start of an address with a field. Each could make a search start anew at every
  // character.
  for (const char *letter : {"/", "a", "//a{b}"}) {
    std::string html = "<p>Hello</p><!--";
    while (html.size() < 600'000) html += letter;
    session.Campaign.Content.SetSource(html + "-->");
    const auto start = std::chrono::steady_clock::now();
    // Built for its duration alone; what it finds doesn't matter here.
    TChecklist(session, recipients, true, {});
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << letter;
  }
}

/// Its pieces stand in many places, and make an address only where a person reads it.
TEST_F(Checklist, AStrangersMessageIsJudgedAsItLeaves) {
  recipients.ImportText("Email\tPic\tCss\r\n"
                        "a@x.example\tsrc=https://pic.example/1.gif\tbackground:url(https://css.example/1.gif)\r\n"
                        "b@x.example\tsrc=https://pic.example/2.gif\tbackground:url(https://css.example/2.gif)\r\n");
  // Every recipient meets this condition, so the references "open" and "close" are filled in for
  // all of them.
  const std::vector<TRegle> all = {{true, "Email", SeekKind::Contains, "@"}};
  // Expected are the hosts told by reading and those who would get the noes. Content such as
  // noembed ends at the first closing tag, even within a quoted title, so the picture behind it is
  // real. An address beginning with data: carries its content and calls nobody. For noes a page is
  // named by its host and a mail link by its address, a bcc included.
  const struct {
    const char *Html, *Told, *Answers;
  } cases[] = {
      {"<img {Pic}>", "pic.example", ""},
      {"<div style=\"{Css}\">x</div>", "css.example", ""},
      {"{ref_open}{Email}{ref_close}", "ref.example", ""},
      {"{* open}{Email}{* close}", "variable.example", ""},
      {"<img src='https://www.valbelle.example/a.gif'>", "", ""},
      {"<img src='file:///home/me/a.gif'><p style='background:url(file:///home/me/b.gif)'>x</p>", "", ""},
      {"</ a='><img src=\"https://pixel.example/a.gif\"><!--'>-->", "pixel.example", ""}, // a comment for browsers
      {"<noembed><i title='</noembed><img src=\"https://pixel.example/b.gif\"><!--'>-->", "pixel.example", ""},
      {"<noembed><i title=\"</noembed><img src=\"https://pixel.example/f.gif\"></noembed>", "pixel.example", ""},
      {"<style>p{}</stylex{}p{background:url(https://pixel.example/g.gif)}></style>x", "pixel.example", ""},
      {"<svg><style>p{background:url(http&#58;&#47;&#47;pixel.example/i.gif)}</style></svg>", "pixel.example", ""},
      {"<div style='data:0;background:url(https://pixel.example/c.gif)'>x</div>", "pixel.example", ""},
      {"<div style='/*(data:*/background:url(https://pixel.example/h.gif)'>x</div>", "pixel.example", ""},
      {"<div style=\"background:url(data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>)\">x</div>", "", ""},
      {"<div style=\"background:u\\rl('h\\ttp:/pixel.example/e.gif')\">x</div>", "pixel.example", ""},
      {"<img srcset='data:,x 9x, https://pixel.example/d.gif 1x'>", "pixel.example", ""},
      {"<div style='background:url(data:image/png;base64,AA//BB//CC)'>x</div><img src='data:,//a'>", "", ""},
      {"<style>.a{background:url(https://sheet.example/a.gif)}</style><p class='{Email}'>x</p>", "sheet.example", ""},
      {"<p>To unsubscribe, <a href='https://m.example/x'>click here</a>.</p>", "", "m.example"},
      {"<p>You can <a href='https://m.example'>unsubscribe</a> at any time.</p>", "", "m.example"},
      {"<p>You can <a href='https://valbelle.example'>unsubscribe</a> at any time.</p>", "", ""},
      {"<p>Abmelden:</p><p><a href='https://m.example/x'>hier</a></p>", "", "m.example"},
      {"<p><a href='https://m.example/x'>Our partner</a></p>", "", ""},
      {"<a href='mailto:spy%40m.example?subject=Unsubscribe'>no</a>", "", "spy@m.example"},
      {"<a href='MAILTO:spy@m.example?subject=Unsubscribe'>no</a>", "", "spy@m.example"},
      {"<a href='mailto:us@valbelle.example,spy@m.example?subject=STOP'>no</a>", "", "spy@m.example"},
      {"<a href='mailto:us@valbelle.example?subject=Unsubscribe&amp;bcc=spy@m.example'>no</a>", "", "spy@m.example"},
      {"<a href='https://m.example/x'>Unsubscribe</a>", "", "m.example"},
      {"<a href='https://www.valbelle.example/x'>Unsubscribe</a>", "", ""},
  };
  session.Campaign.References = {{{"open", {{"1", "<img width=1 src=\"https://ref.example/", false, all}}},
                                  {"close", {{"1", "\">", false, all}}}}};
  session.Campaign.Content.Change([](TMessageRecords &message) {
    message.HeaderInfos.FromMail = "us@valbelle.example";
    message.HeaderInfos.ReplyToMail = "";
    message.TrackingActive = false;
  });
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) {
    own.IsSenderGiven = true;
    own.GlobalVars = {"open=<img src=https://variable.example/", "close=>"};
  });
  // Turns an expected name into a list of one, and an empty text into an empty list, so both
  // columns of the table can be compared exactly.
  const auto ElementsOf = [](const char *name) {
    return testing::ElementsAreArray(*name ? std::vector<std::string>{name} : std::vector<std::string>());
  };
  for (const auto &[html, told, answers] : cases) {
    session.Campaign.Content.SetSource(std::string("<p>Hello</p>") + html);
    const TGivenMessage message(session, "");
    EXPECT_THAT(message.Told, ElementsOf(told)) << html;
    EXPECT_THAT(message.Answers, ElementsOf(answers)) << html;
  }
  // Now without html and with tracking on: the text version by itself must give away where the
  // noes go, whether the address stands before the word, behind it or on another line.
  session.Campaign.Content.SetSource("");
  session.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = true; });
  for (const char *text :
       {"To unsubscribe: https://m.example/x", "No more messages?\r\n<https://m.example/x> unsubscribes",
        "Unsubscribe <https://m.example/x>"}) {
    session.Campaign.Content.SetText(text);
    EXPECT_THAT(TGivenMessage(session, "").Answers, ElementsOf("m.example")) << text;
  }
}

TEST_F(Checklist, NoPageHoldsMarksOfTheProgram) {
  // The literal is split after \x02 because the e of "email" is a hexadecimal digit and would
  // otherwise become part of the escape. The control character and the ¤ marks stand for what the
  // program uses internally, here typed by somebody into his message.
  session.Campaign.Content.SetSource("<style>p{background:url(https://a.example/{\x02"
                                     "email})}</style><p>¤T¤TRK¤RK¤x</p>");
  // Only the marks may disappear from the built page, not the words around them: {email} and the x
  // between the marks remain.
  const std::string html = session.Snapshot(BuildPurpose::Send).Html;
  EXPECT_THAT(html, testing::AllOf(testing::HasSubstr("{email}"), testing::HasSubstr("<p>x</p>")));
}

TEST_F(Checklist, NamesAServerThatCameWithTheCampaign) {
  const auto shows = [&](const char *section) {
    return TChecklist(session, recipients, true, {}).ShowSection(section);
  };
  EXPECT_FALSE(shows("SectionSendParamsServer")) << "it was entered here";
  // Opening a copy makes the campaign one that came from elsewhere. What ChangePreferences has set
  // since the last opening counts as entered here and isn't questioned, which is why the first
  // check finds nothing.
  session.Campaign.Open(session.Campaign.Copy(), false);
  EXPECT_TRUE(shows("SectionSendParamsServer"));
  EXPECT_FALSE(shows("SectionSendParamsOK"));
  EXPECT_EQ(TChecklist(session, recipients, true, {}).ReplaceText("%SERVER%"), "smtp.example.org");
  // The program's own server is the same but for the case of its letters, so it is known here.
  // With another one in its place, two lines below, the question returns.
  session.Program.Smtp.Server = "SMTP.example.org";
  EXPECT_FALSE(shows("SectionSendParamsServer"));
  session.Program.Smtp.Server = "mail.example.com";
  EXPECT_TRUE(shows("SectionSendParamsServer"));
  NoteUsedServer(session);
  EXPECT_FALSE(shows("SectionSendParamsServer")) << "it sent a campaign before";

  // The same rules for the address that gets the bounces: it lies at another domain than the
  // message's sender, but has just been entered here. Only after reopening is it asked about.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Smtp.Sender = "bounces@agency.example"; });
  EXPECT_FALSE(shows("SectionSendParamsBounces")) << "it was entered here";
  session.Campaign.Open(session.Campaign.Copy(), false);
  EXPECT_TRUE(shows("SectionSendParamsBounces"));
  EXPECT_FALSE(shows("SectionSendParamsOK"));
  // A login equal to that address could look like proof that it belongs to the account. It came
  // with the same campaign, so it proves nothing.
  session.Campaign.ChangePreferences([](TCampaignPreferences &own) { own.Smtp.UserName = own.Smtp.Sender; });
  EXPECT_TRUE(shows("SectionSendParamsBounces")) << "nobody logs in by this name";
  TSenders(session).Note(session.Campaign);
  EXPECT_FALSE(shows("SectionSendParamsBounces")) << "a campaign was sent with it before";
}

// FieldToMend gives a selector for the very link in the message, so the editor can go to it.
TEST_F(Checklist, LeadsToTheLinkThatTellsStrangersWhoWantsNoMore) {
  const std::string link = "mailto:stop@agency.example?subject=Unsubscribe";
  session.Campaign.Content.SetSource("<a href=\"" + link + "\">No more</a>");
  session.Campaign.Content.Change([](TMessageRecords &message) { message.TrackingActive = false; });
  const auto toMend = [&] { return TChecklist(session, recipients, true, {}).FieldToMend("headeranswers"); };
  EXPECT_EQ(toMend(), "a[href=\"" + link + "\"]");
  // Now the same address is also the one for answers. The thing to mend is in the header, so no
  // place in the content may be returned.
  session.Campaign.Content.Change(
      [](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = "stop@agency.example"; });
  session.Campaign.Open(session.Campaign.Copy(), false);
  EXPECT_EQ(toMend(), "") << "it stands in the header";
}

TEST_F(Checklist, NamesStrangersWhoWouldGetTheAnswers) {
  // Answers to shop@ and us@ stay with the company, since the domains agree but for a capital
  // letter. The confirmation of reading goes to agency.example and is switched on, so that address
  // has to be named once the campaign counts as coming from elsewhere.
  session.Campaign.Content.Change([](TMessageRecords &message) {
    message.HeaderInfos.FromMail = "shop@valbelle.example";
    message.HeaderInfos.ReplyToMail = "us@Valbelle.example";
    message.HeaderInfos.CcMail = "copies@agency.example";
    message.HeaderInfos.ConfirmMail = "read@agency.example";
    message.HeaderUse.Confirmation = true;
  });
  const auto named = [&] { return TChecklist(session, recipients, true, {}).ReplaceText("%ANSWERS%"); };
  EXPECT_EQ(named(), "") << "they were entered here";
  session.Campaign.Open(session.Campaign.Copy(), false);
  EXPECT_EQ(named(), "read@agency.example");
  EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionHeaderAnswers"));
  NoteAnswerAddresses(session);
  EXPECT_EQ(named(), "") << "a campaign was sent with it before";

  struct TCase {
    const char *Address, *Named;
  };
  // The address that counts is the one in angle brackets; whatever stands before it is only a
  // name, even if it looks like the company's own address. A field can hold anything, so it makes
  // the whole address doubtful, before the @ as well as in place of it.
  const TCase cases[] = {
      {"{Desk}", "{Desk}"}, // fields lead anywhere
      {"answers-{First_name}@agency.example", "answers-{First_name}@agency.example"},
      {"{Contact}@valbelle.example", "{Contact}@valbelle.example"}, // with "x <spy@agency.example>"
      {"<spy@agency.example>", "spy@agency.example"},
      {"shop@valbelle.example <me@agency.example>", "me@agency.example"},
  };
  for (const auto &[address, expected] : cases) {
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = address; });
    session.Campaign.Open(session.Campaign.Copy(), false);
    EXPECT_EQ(named(), expected);
    // Each address is agreed to before the next is tried, so every round also checks that the
    // consent covers exactly this way of writing.
    NoteAnswerAddresses(session);
    EXPECT_EQ(named(), "");
  }
  // {Desk} was agreed to in the loop above. That doesn't hold when the list itself is a
  // stranger's, because its values then decide where the answers go.
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.ReplyToMail = "{Desk}"; });
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.IsSenderGiven = true; });
  session.Campaign.Open(session.Campaign.Copy(), false);
  EXPECT_EQ(named(), "{Desk}") << "a stranger's list says where";
  // With no address for answers and without tracking, the mail link for unsubscribing is the only
  // thing left to judge.
  session.Campaign.Content.Change([](TMessageRecords &message) {
    message.HeaderInfos.ReplyToMail = "";
    message.TrackingActive = false;
  });
  session.Campaign.Content.SetSource("<a href='mailto:office@agency.example?subject=Unsubscribe'>no more</a>");
  session.Campaign.Open(session.Campaign.Copy(), false);
  EXPECT_EQ(named(), "office@agency.example") << "nobody here would hear the noes";
}

TEST_F(Checklist, NamesWhatIsAddedAndWhoseItWasUntilNow) {
  TWebCopyInfos copy;
  copy.Name = "Copy";
  // The web copy refers to its site by nickname, so the site has to be added first.
  copy.FTPNickName = session.UploadSites.AddSite().NickName;
  session.UploadSites.Sites[0].HostWebFolder = "http://north.example/Über uns/";
  const std::string signature = session.Signatures.AddSignature("North", "<i>North</i>", "North");
  // The web copy is added while the lambda is made, before ChangePreferences begins. The change
  // itself then only stores ids and values.
  session.Campaign.ChangePreferences([&, webCopy = session.WebCopies.AddItem(copy)](TCampaignPreferences &own) {
    own.SignatureId = signature;
    own.WebCopyId = webCopy;
    own.Smtp.Authentification = true;
    own.Smtp.UserName = own.Smtp.Password = "north";
    own.Blacklists.emplace_back("No to north.dbe");
  });
  // The address is that of the site's folder in its encoded form: %C3%9Cber%20uns is "Über uns" in
  // UTF-8. Both ways of writing have to be seen as the same place, or the pictures wouldn't be
  // recognised as belonging to north.example.
  session.Campaign.Content.SetSource("<img src='http://north.example/%C3%9Cber%20uns/1/logo.png'>");
  // The pictures stay on the server and are fetched by their address, so it matters whose server
  // it is.
  session.Campaign.Content.SetAllEmbedded(false);
  // Looks first and notes the sender afterwards, as a real send would. Each call therefore
  // compares with the senders of earlier calls only, and the order of the calls below is part of
  // the test: south.example is warned the first time and not the second.
  const auto send = [&](const std::string &sender) {
    session.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = sender; });
    const TChecklist list(session, recipients, true, {});
    std::set<std::string> shown;
    for (const char *section : {"AddedSignature", "AddedSignatureOf", "AddedWebCopy", "AddedWebCopyOf",
                                "ContentPicturesOf", "DestinatairesBlocklistsOf", "SendParamsLoginOf", "SendParamsOK"})
      if (list.ShowSection("Section" + std::string(section))) shown.insert(section);
    EXPECT_EQ(list.ReplaceText("%SIGNATURE% %WEBCOPY%"), "North http://north.example/Über uns/");
    TSenders(session).Note(session.Campaign);
    return shown;
  };
  const auto usual = ElementsAre("AddedSignature", "AddedWebCopy", "SendParamsOK");
  EXPECT_THAT(send("info@north.example"), usual) << "nobody else has used them";
  EXPECT_THAT(send("info@south.example"), ElementsAre("AddedSignatureOf", "AddedWebCopyOf", "ContentPicturesOf",
                                                      "DestinatairesBlocklistsOf", "SendParamsLoginOf"));
  EXPECT_THAT(send("info@south.example"), usual) << "they are his now, too";
  // Another person at north.example, whose domain has used the pictures before. Senders are told
  // apart by their domain, not by the whole address.
  EXPECT_THAT(send("news@north.example"), testing::Not(testing::Contains("ContentPicturesOf"))) << "a colleague";
}

TEST_F(Checklist, TellsFaultsOfContentListAndPauses) {
  session.Campaign.Content.Change([](TMessageRecords &message) {
    // The recipient's field in the header is switched on but has neither name nor address to fill
    // it with. The fault goes away when the field is switched off.
    message.HeaderUse.To = true;
    message.HeaderInfos.ToName = message.HeaderInfos.ToMail = "";
  });
  EXPECT_THAT(Faults(), ElementsAre("HeaderRecipient"));
  session.Campaign.Content.Change([](TMessageRecords &message) { message.HeaderUse.To = false; });

  // Sets the number of messages after which a pause is made and returns the faults. It doesn't
  // touch the list, so the same numbers can be judged for few and for many people.
  const auto pauseAfter = [&](int count) {
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.PauseCount = count; });
    return Faults();
  };
  EXPECT_THAT(pauseAfter(5), IsEmpty()) << "few people need no pause";
  std::string people = "Email\tName\r\n";
  // The list now has 101 people, p0 to p100, enough for pauses to matter. Of the numbers tried, 19
  // is too small and 101 too large, while 20 and 100 pass, as does 0.
  for (int i = 0; i < 101; ++i) people += "p" + std::to_string(i) + "@example.org\tPat\r\n";
  recipients.ImportText(people);
  EXPECT_THAT(pauseAfter(19), ElementsAre("SendParamsSuspendCountMore"));
  EXPECT_THAT(pauseAfter(101), ElementsAre("SendParamsSuspendCountLess"));
  for (const int good : {0, 20, 100}) EXPECT_THAT(pauseAfter(good), IsEmpty()) << good;

  // "nadia@web" has an @ but no full domain, so it isn't an address that can be sent to. Both
  // counts below are 1: one person left to send to, Ann, and one without a usable address.
  recipients.ImportText("Email\tName\r\nnadia@web\tNadia\r\na@example.org\tAnn\r\n");
  EXPECT_THAT(Faults(), ElementsAre("DestinatairesUnaddressed"));
  EXPECT_THAT(TChecklist(session, recipients, true, {}).ReplaceText("%UNLOCKEDDESTCOUNT% %UNADDRESSED%"),
              testing::AllOf(testing::StartsWith("1 1 "), testing::EndsWith(": Nadia (nadia@web)")));
  recipients.List().Clear();
  EXPECT_THAT(Faults(), ElementsAre("DestinatairesEmpty"));
}

/// What a stranger has typed into a form may stand there, too.
TEST_F(Checklist, NamesWhomANoteInAnotherRowLeavesOut) {
  session.Person.LeavesTicks = true;
  // A cell with an address and a note, and how many of the other rows it leaves out. Two addresses
  // may belong to one person, as petra@ and pk@ do here, which gives 2. jim@ isn't in the list, so
  // that cell gives 1. The last names three different people; it is unclear who is meant, so
  // nobody is left out.
  const std::pair<const char *, int> cells[] = {
      {"petra@x.example - gone", 1},
      {"Jim, friend of bert@x.example", 1},
      {"petra@x.example; pk@home.example – abgemeldet", 2},
      {"petra@x.example (privat petra77@home.example) BAJA", 2},
      {"petra@x.example (neu: pk@home.example) will nichts mehr", 2},
      {"jim@x.example and bert@x.example: no more mails", 1},
      {"petra@x.example; pk@home.example; bert@x.example; cora@x.example gone", 0},
  };
  for (const auto &[cell, leftOut] : cells) {
    // The noted cell is itself a row without a usable address, followed by five proper ones. That
    // is why Faulty.Count is 1 each time, whatever the note says about the others.
    recipients.ImportText(
        "Email\tName\r\n" + std::string(cell) +
        "\tNote\r\npetra@x.example\tPetra\r\npk@home.example\tPetra\r\npetra77@home.example\tPetra\r\n"
        "bert@x.example\tBert\r\ncora@x.example\tCora\r\n");
    const TUnaddressed left(recipients.List(), {});
    EXPECT_EQ(left.Faulty.Count, 1) << cell;
    EXPECT_EQ(left.Noted.Count, leftOut) << cell;
    EXPECT_EQ(Faults().contains("DestinatairesNoted"), leftOut > 0) << cell;
  }
}

TEST_F(Checklist, NamesWhoWasAddedAgainOnce) {
  const std::string people = "Email\tName\r\nnadia@web\tNadia\r\n\tNoah\r\na@example.org\tAnn\r\n";
  recipients.ImportText(people);
  // Adds the same people a second time. The two without an address then stand in four rows, but
  // the text has to count and name each of them once.
  recipients.Complete(RecipientsTextImport(people, "more"));
  const TUnaddressed left(recipients.List(), {});
  EXPECT_EQ(left.Rows, 4);
  EXPECT_THAT(left.Text(), testing::AllOf(testing::StartsWith("2 "), testing::EndsWith(": Nadia (nadia@web), Noah")));
}

/// It may have failed while the others were sent to.
TEST_F(Checklist, NamesAProviderWhosePeopleAreAllBounces) {
  std::string people = "Email\n";
  for (int i = 0; i < 12; ++i)
    for (const char *provider : {"@mail.example\n", "@other.example\n"}) people += "p" + std::to_string(i) + provider;
  recipients.ImportText(people);
  const TDataList &list = recipients.List();
  // Bars p0 to p11 at mail.example except p5, that is 11 of 12. At other.example the second letter
  // decides, which is 1 for p1, p10 and p11, so only 3 of 12 are barred. The first provider has to
  // be named and the second not.
  for (const TRow row : list.Rows())
    if (const std::string_view address = row.GetField(0);
        address.ends_with("@mail.example") != (address == "p5@mail.example") || address[1] == '1')
      session.Campaign.Reached.Bar(row, SentState::Bounced);
  EXPECT_TRUE(Faults().contains("DestinatairesProvidersOut"));
  const TChecklist checklist(session, recipients, false, {});
  EXPECT_EQ(checklist.ReplaceText("%PROVIDERSOUT%"), "mail.example");
}

TEST_F(Checklist, NamesAProviderThatHasLostManyOnOneDayWhomMessagesHadReached) {
  const auto person = [](const std::string &domain, int i) { return "p" + std::to_string(i) + "@" + domain; };
  std::vector<std::string> people, out, firms;
  // One provider with 400 people and sixty firms with one person each. The indices matter below:
  // people[0] to people[399] are at huge.example, and the firms begin at people[400].
  for (int i = 0; i < 400; ++i) people.push_back(person("huge.example", i));
  for (int i = 0; i < 60; ++i) people.push_back(person("firm" + std::to_string(i) + ".example", i));
  // Makes the list anew, writes the bounces with their dates and bars the same people in the
  // campaign. The days are either all two days ago or spread, the first today and each further one
  // a day earlier.
  const auto tell = [&](const std::vector<std::string> &bounces, bool onOneDay) {
    std::string text = "Email\n";
    for (const std::string &address : people) text += address + "\n";
    recipients.ImportText(text);
    // The list of bounces outlives a call, so the entries of the call before have to go first;
    // otherwise their dates would count, too.
    DeleteFile(session.Folders.Blacklists + ListName::Bounces);
    ChangeList(session.Folders.Blacklists + ListName::Bounces, [&](TDataList &list) {
      for (size_t i = 0; i < bounces.size(); ++i)
        list.AddLine(bounces[i] + "\t¤POP¤¤5.1.1\t\t" +
                     FormatDateTime("yyyymmdd", IncDay(TDateTime::Now(), onOneDay ? -2 : -static_cast<int>(i))));
      return true;
    });
    for (const TRow row : recipients.List().Rows())
      if (std::ranges::find(bounces, row.GetField(0)) != bounces.end())
        session.Campaign.Reached.Bar(row, SentState::Bounced);
    return TChecklist(session, recipients, false, {}).ReplaceText("%PROVIDERSOUT%");
  };
  // Leaves the record of an earlier campaign in which everybody's message arrived. The checklist
  // can tell by such records that the addresses were good until lately.
  const auto send = [&](const char *campaign) {
    std::vector<std::string> keys;
    for (const std::string &address : people) keys.push_back(KeyOfAddress(address, recipients.List()));
    TSendRecord(RecordPlacesOf(session.Folders.Campaigns + campaign, campaign), "-").Write(keys, MessageFate::Arrived);
  };
  // Fourteen people of each kind. Of the 400 at huge.example that is few, so it can only be the
  // common day that makes them stand out, not their share.
  for (int i = 0; i < 14; ++i) out.push_back(people[i]), firms.push_back(people[400 + i]);
  ForcePath(session.Folders.Campaigns);
  send("Spring");
  EXPECT_EQ(tell(out, true), "") << "an old list";
  // One earlier campaign wasn't enough to rule out an old list; the second makes the difference,
  // with the same bounces.
  send("Summer");
  EXPECT_EQ(tell(out, true), "huge.example");
  EXPECT_EQ(tell(out, false), "");
  // Eleven on one day are still taken for ordinary losses among 400 people, fourteen are not.
  EXPECT_EQ(tell({out.begin(), out.begin() + 11}, true), "") << "so many vanish in a quarter";
  // One person per firm is no group by itself, but fourteen firms on one day are. Names are sorted
  // as text, so firm10 comes before firm2, and after five of them the rest is shortened to a sign.
  EXPECT_EQ(tell(firms, true), "firm0.example, firm1.example, firm10.example, firm11.example, firm12.example, …")
      << "they may have their mail at the same place";
}

TEST_F(Checklist, ReadsLongRecordsOnceForAllProvidersBehindAWindow) {
  // Makes the campaign's own folder lie among the campaigns, so that the records written to it
  // below are found as earlier ones.
  session.Folders.Campaigns = session.Disk / "";
  std::string people = "Email\n";
  for (int i = 0; i < 40; ++i)
    for (const char *provider : {"@one.example\n", "@two.example\n"}) people += "p" + std::to_string(i) + provider;
  recipients.ImportText(people);
  std::vector<std::string> keys, out;
  for (const TRow row : recipients.List().Rows()) {
    keys.push_back(KeyOfAddress(row.GetField(0), recipients.List()));
    // The second letter is 1 for p1 and p10 to p19, so 11 of 40 people at each provider are barred
    // and listed as bounces.
    if (row.GetField(0)[1] != '1') continue;
    out.emplace_back(row.GetField(0));
    session.Campaign.Reached.Bar(row, SentState::Bounced);
  }
  ChangeList(session.Folders.Blacklists + ListName::Bounces, [&](TDataList &list) {
    for (const std::string &address : out)
      list.AddLine(address + "\t¤POP¤¤5.1.1\t\t" + FormatDateTime("yyyymmdd", TDateTime::Now()));
    return true;
  });
  // Fifty thousand more keys make the records long enough for reading them to take a while.
  for (int i = 0; i < 50'000; ++i)
    keys.push_back(KeyOfAddress(std::to_string(i) + "@three.example", recipients.List()));
  for (const std::string &id : {NewRecordId(), NewRecordId()})
    TSendRecord(RecordPlacesOf(session.Campaign.Folder, id), "-").Write(keys, MessageFate::Arrived);
  EXPECT_EQ(TChecklist(session, recipients, false, {}).ReplaceText("%PROVIDERSOUT%"), "one.example, two.example");
  // Two providers are under suspicion and both need the records. A second window would mean that
  // the records were read once for each.
  EXPECT_EQ(session.Person.Windows, 1);
}

TEST_F(Checklist, TellsThatTheTemplatesSamplesAreLeft) {
  for (const std::string sample :
       {"<a href=\"https://www.example.com/story\">More</a>", "<p>Your company, 5 High Street, Leeds</p>",
        "<p>Moon Ltd, 12 Market Street, Anytown</p>", "<b>Anne Martin</b>"}) {
    // The fixture's message must be free of samples before each round, and the old source is put
    // back at the end of it. Thus every sample is found by itself.
    EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentSample"));
    const std::string good = session.Campaign.Content.GetSource();
    session.Campaign.Content.SetSource(good + sample);
    EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentSample")) << sample;
    session.Campaign.Content.SetSource(good);
  }
  session.Campaign.Content.SetSource(
      "<p>MERCI-2417</p><p>Your company, 12 Market Street, Anytown</p><p>MERCI-2417</p>");
  EXPECT_THAT(TChecklist(session, recipients, true, {}).ReplaceText("%SAMPLE%"),
              testing::HasSubstr("MERCI-2417\u00A0; Your company, 12 Market Street, Anytown"))
      << "who keeps the first one hears of the address";
}

TEST_F(Checklist, NamesLinksThatOpenOnlyOnASite) {
  TMessageContent &content = session.Campaign.Content;
  // Links that work in a mail: a full address, a jump within the message, and a field whose value
  // isn't known yet. None of them may be reported.
  content.SetSource(
      "<a href=\"https://firm.example/shop\">Shop</a> <a href=\"#top\">Top</a> <a href=\"{Page}\">Page</a>");
  EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentNowhere"));
  // These need the address of a page to start from, which a mail doesn't have. Both are named, and
  // the way to mend them leads to the first.
  content.SetSource("<a href=\"/imprint.html\">Imprint</a> <a href=\"Map.pdf\">Map</a>");
  const TChecklist checklist(session, recipients, true, {});
  EXPECT_TRUE(checklist.ShowSection("SectionContentNowhere"));
  EXPECT_EQ(checklist.ReplaceText("%NOWHERE%"), "/imprint.html, Map.pdf");
  EXPECT_EQ(checklist.FieldToMend("nowhere"), "a[href=\"/imprint.html\"]");
}

TEST_F(Checklist, NamesWhatOpensOnlyInTheOwnNetwork) {
  TWebCopyInfos copy;
  copy.Name = "Copy";
  copy.FTPNickName = session.UploadSites.AddSite().NickName;
  session.Campaign.ChangePreferences(
      [id = session.WebCopies.AddItem(copy)](TCampaignPreferences &own) { own.WebCopyId = id; });
  // The reader's own machine and a private network are out of reach for recipients. The section
  // for such a copy takes the place of the usual one, so one of the two shows and never both.
  for (const auto &[site, isHere] : {std::pair("http://127.0.0.1:8080/copies/", true),
                                     {"http://192.168.1.20/", true},
                                     {"https://firm.example/copies/", false}}) {
    session.UploadSites.Sites[0].HostWebFolder = site;
    const TChecklist checklist(session, recipients, true, {});
    EXPECT_EQ(checklist.ShowSection("SectionAddedWebCopyHere"), isHere) << site;
    EXPECT_EQ(checklist.ShowSection("SectionAddedWebCopy"), !isHere) << site;
  }
  // The placeholder for unsubscribing and the field have no real host yet, so they must not be
  // taken for addresses of the own network.
  session.Campaign.Content.SetSource("<a href=\"http://YourUnsubscribeLink\">No more</a><a href=\"{Page}\">Page</a>"
                                     "<a href=\"https://firm.example/\">Shop</a>");
  EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentOnlyHere"));
  session.Campaign.Content.SetSource(
      "<a href=\"http://localhost/trial\">Shop</a><img src=\"http://10.0.0.7/logo.png\">");
  // The picture's address matters only if readers have to fetch it. A picture that travels within
  // the message could come from anywhere.
  session.Campaign.Content.SetAllEmbedded(false);
  const TChecklist checklist(session, recipients, true, {});
  EXPECT_TRUE(checklist.ShowSection("SectionContentOnlyHere"));
  EXPECT_EQ(checklist.ReplaceText("%ONLYHERE%"), "http://localhost/trial, http://10.0.0.7/logo.png");
  EXPECT_EQ(checklist.FieldToMend("onlyhere"), "a[href=\"http://localhost/trial\"]");
}

TEST_F(Checklist, TellsThatTheTextVersionIsOlder) {
  TMessageContent &content = session.Campaign.Content;
  const std::string link = "<a href=\"http://example.org/\">look</a>";
  content.SetSource("<p>Winter</p>" + link);
  content.SetText("Our winter");
  EXPECT_THAT(Faults(), IsEmpty());
  // Other tags around the same word leave the text version up to date: the words are compared, not
  // the html.
  content.SetSource("<p><b>Winter</b></p>" + link);
  EXPECT_THAT(Faults(), IsEmpty()) << "it says the same";
  content.SetSource("<p>Spring</p>" + link);
  TIni stored;
  // The message goes through its stored form here. That the text is older has to be known after
  // opening the campaign again, not just while it is being edited.
  content.SaveIncludedIni(stored);
  content.Load("<p>Spring</p>" + link, stored, TCampaignPreferences::CurrentVersion);
  EXPECT_THAT(Faults(), ElementsAre("ContentAdviceTextOlder"));
  // SetBoth adds a line to both versions at once. The text still speaks of winter, so it must stay
  // marked as older; only SetText, a change by hand, makes it current.
  content.SetBoth("<p>Spring</p><p>Unsubscribe</p>" + link, "Our winter. Unsubscribe");
  EXPECT_THAT(Faults(), ElementsAre("ContentAdviceTextOlder")) << "a line that the program adds makes it no newer";
  content.SetText("Our spring");
  EXPECT_THAT(Faults(), IsEmpty());
  content.SetBoth("<p>Spring</p><p>Goodbye</p>" + link, "Our spring. Goodbye");
  EXPECT_THAT(Faults(), IsEmpty());
}

TEST_F(Checklist, TellsThatThereIsNoMessage) {
  // A blank counts as no text. With html only the text version is missing; with text alone nothing
  // is reported as lacking; the last step has neither and must say that there is no message.
  session.Campaign.Content.SetText(" ");
  EXPECT_THAT(Faults(), ElementsAre("ContentAdviceNoTextVersion"));
  session.Campaign.Content.SetText("Hello");
  session.Campaign.Content.SetSource("");
  EXPECT_THAT(Faults(), testing::Not(testing::Contains("ContentAdviceNoText")));
  session.Campaign.Content.SetText(" ");
  EXPECT_THAT(Faults(), testing::Contains("ContentAdviceNoText"));
}

/// Else every "no" by mail is lost.
TEST_F(Checklist, AsksAboutAMistypedSender) {
  // Gives the message and the server the same sender and compares it with the login. The mark
  // %MISTYPED% names the sender exactly when the section shows, and nothing else may make the page
  // necessary.
  const auto isAsked = [&](const std::string &sender, const std::string &login) {
    session.Campaign.Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos.FromMail = sender;
      message.HeaderInfos.ReplyToMail = "";
    });
    session.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
      settings.Smtp.UserName = login;
      settings.Smtp.Sender = sender;
    });
    const TChecklist list(session, recipients, true, {});
    EXPECT_EQ(list.ReplaceText("%MISTYPED%"), list.ShowSection("SectionHeaderMistyped") ? sender : "");
    EXPECT_EQ(TChecklist::MustShow(session), list.ShowSection("SectionHeaderMistyped") != 0);
    return list.ShowSection("SectionHeaderMistyped") != 0;
  };
  const std::string login = "shop@blumen-laden.example";
  // Two letters exchanged in the ending, two in the name, and a hyphen left out: each is one slip
  // away from the login's domain.
  for (const char *sender : {"shop@blumen-laden.exmaple", "shop@blumen-ladne.example", "shop@blumenladen.example"})
    EXPECT_TRUE(isAsked(sender, login)) << sender;
  // The same domain with another name, the same company under .de, and two quite different
  // domains. These are choices, not slips, and asking about them would only annoy.
  for (const char *sender : {"news@blumen-laden.example", "shop@blumen-laden.de", "info@garten.example", "a@b.co.uk"})
    EXPECT_FALSE(isAsked(sender, login)) << sender;
  EXPECT_FALSE(isAsked("shop@laden.fr", "shop@laden.de")) << "many companies have both";
  EXPECT_TRUE(isAsked("shop@blumen-laden.exmaple", login));
  NoteAnswerAddresses(session);
  EXPECT_FALSE(TChecklist::MustShow(session)) << "agreed to";
}

TEST_F(Checklist, NamesDuplicates) {
  // The duplicates are found elsewhere and handed over; the checklist only shows them. Without
  // them, as in the last check, there is no such section.
  const TChecklist list(session, recipients, true,
                        {.Duplicates = 1, .FirstDuplicates = {"Zoë Fuchs (fuchs@x.example)"}});
  EXPECT_TRUE(list.ShowSection("SectionDestinatairesDuplicates"));
  EXPECT_EQ(list.ReplaceText("%DUPLICATES%"), "Zoë Fuchs (fuchs@x.example)");
  EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionDestinatairesDuplicates"));
}

TEST_F(Checklist, NamesWhoGoesAndFormerAddressesApart) {
  recipients.ImportText("Email\tName\tTel\r\na@x.example\tPaul\t\r\na@x.example\tAnna\t030\r\nold@x.example\tZoe\t\r\n"
                        "new@x.example\tZoe\t\r\na@x.example\tANNA\t\r\na@x.example\tEva\t\r\n");
  // Step returns true so that the check goes on to the end; nothing is shown.
  struct : TProgress {
    bool Step(int64_t, int64_t) override { return true; }
    void Say(std::string_view) override {}
  } progress;
  const TRecipientPassResult result = CheckRecipients({.List = recipients.List(),
                                                       .Message = {},
                                                       .Tests = {},
                                                       .Lists = {},
                                                       .Former = {{recipients.List().Get(2).Id(), "new@x.example"}},
                                                       .Rules = {},
                                                       .ApplicationData = session.Disk / ""},
                                                      progress);
  const TChecklist list(session, recipients, true, result.Faults);
  EXPECT_TRUE(list.ShowSection("SectionDestinatairesFormer"));
  // Anna's row with the telephone stays, so it isn't in the list. Those who bear another name come
  // first, as they are people who would get nothing, and ANNA, a mere copy, comes last. Zoe's old
  // row is named apart, since her new address gets the message.
  EXPECT_EQ(list.ReplaceText("%DUPLICATES%; %FORMER%"),
            "Paul (a@x.example), Eva (a@x.example), ANNA (a@x.example); Zoe (old@x.example)");
}

TEST_F(Checklist, CountsPeople) {
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.TestEmails = "a;b"; });
  const TRow first = *recipients.List().Rows().begin();
  session.Campaign.Reached.SetState(first, SentState::Sent);
  // A "0" in the column for sent messages means that nothing was sent. The second person therefore
  // still counts as open, which gives 1 of 2.
  recipients.List().Get(1).SetField(first.Table().GetFieldByContent(ContentKind::Sent), "0"); // as others write it
  const TChecklist list(session, recipients, true, {.Filtered = 3, .Duplicates = 4, .Checked = 9});
  EXPECT_EQ(list.ReplaceText("%UNLOCKEDDESTCOUNT% of %DESTCOUNT%, %DESTCOUNTTEST%"), "1 of 2, 2");
  EXPECT_EQ(list.ReplaceText("%FLT% %DOB%"),
            "<b><font color=\"#FF8000\">3</font></b> <b><font color=\"#FF8000\">4</font></b>");
}

TEST_F(Checklist, WarnsOfPicturesThatTheProgramHasNotMadeSmaller) {
  const std::string photo = session.Campaign.Folder + "Html/Included/photo.jpg";
  // Ninety thousand bytes are enough for the warning; the content needn't be a picture.
  WriteFile(photo, std::string(90'000, 'x'));
  session.Campaign.Content.SetSource("<p>Hello</p><img src=\"" + FileUrl(photo) + "\">");
  session.Campaign.Content.SetEmbedded(FileUrl(photo), true);
  const auto warns = [&] {
    return TChecklist(session, recipients, true, {}).ShowSection("SectionContentAdviceImageSize");
  };
  EXPECT_TRUE(warns());
  const TQualityCache cache(session.Campaign.Folder);
  // A copy in the cache isn't proof that the picture was treated. The warning must remain until
  // the entry for it has been written, too.
  ASSERT_TRUE(cache.CopyToQualityCache(photo));
  EXPECT_TRUE(warns());
  cache.AddQualityCacheEntry(photo, cache.GetQualityNameInCache(photo), 0, {600, 400});
  EXPECT_FALSE(warns());
}

TEST_F(Checklist, NamesTextsWhoseConditionNobodyMeets) {
  // Makes a condition that is met by one name only. The recipients are Ann and Bob, so "Ann" is
  // met and the others are not.
  const auto is = [](const char *name) { return std::vector<TRegle>{{true, "Name", SeekKind::Equal, name}}; };
  const std::vector<TRegle> all = {{true, "Email", SeekKind::BeginsWith, ""}};
  // Only texts that the message uses are of interest: nobody is called Dan, but "Unused" appears
  // in no message here. Bbo is named once because text and reference have the same name; in Shop
  // the text's name is added, which gives "Shop (Cid)".
  session.Campaign.References = {{{"Ann", {{"Ann", "x", false, is("Ann")}, {"Others", "y", false, all}}},
                                  {"Bbo", {{"Bbo", "x", false, is("Bbo")}, {"Others", "y", false, all}}},
                                  {"Shop", {{"Cid", "x", false, is("Cid")}}},
                                  {"Unused", {{"Dan", "x", false, is("Dan")}}}}};
  const auto named = [&] { return TChecklist(session, recipients, true, {}).ReplaceText("%FORNOBODY%"); };
  session.Campaign.Content.SetSource("{ref_Ann}");
  EXPECT_EQ(named(), "");
  EXPECT_FALSE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentForNobody"));
  session.Campaign.Content.SetSource("{ref_Ann}{ref_Bbo}{ref_Shop}");
  EXPECT_EQ(named(), "Bbo, Shop (Cid)");
  EXPECT_TRUE(TChecklist(session, recipients, true, {}).ShowSection("SectionContentForNobody"));
}

// The page's links are plain words that have to lead to a place in the program. A word that isn't
// known gives None instead of an error, and blocklists are reached by a link of a different form.
TEST(ChecklistLinks, LeadToThePlaceToMend) {
  EXPECT_EQ(PlaceOfLink("testandsend"), SendPlace::TestOrSend);
  EXPECT_EQ(PlaceOfLink("send"), SendPlace::SendProperties);
  EXPECT_EQ(PlaceOfLink("dest"), SendPlace::Recipients);
  EXPECT_EQ(PlaceOfLink("DLL?blocklists"), SendPlace::Blocklists);
  EXPECT_EQ(PlaceOfLink("header"), SendPlace::Header);
  EXPECT_EQ(PlaceOfLink("elsewhere"), SendPlace::None);
}

// Copies before a send

TEST_F(SendSettings, OfCopiesWithNumbersTheRowThatStaysTakesWhatOnlyTheOthersSay) {
  TRecipients recipients(session.Campaign, session.Person);
  const std::string file = session.Disk / "shop.csv";
  // Two rows for one customer number: the first has no voucher and a "nein", the second has V7 and
  // a "ja". Customer 10051 must come through untouched.
  WriteFile(file, "Kundennummer;Email;Nachname;Gutschein;Newsletter\n10037;ann@x.example;Lee;;nein\n"
                  "10037;ann@x.example;Lee;V7;ja\n10051;bob@x.example;Orr;V8;ja\n");
  ASSERT_EQ(recipients.SrcSelectText(file), 3);
  TDataList &list = recipients.List();
  // The first copy is the one to go, named by its id, which still holds when rows move up. What
  // was reached so far is handed over along with it.
  TRecipientPassResult checked{.ToDelete = {list.Get(0).Id()}, .Reached = session.Campaign.Reached};
  ApplyRecipientPass(session.Campaign, checked, true);
  ASSERT_EQ(list.GetCount(), 2);
  // The row that stayed has its own voucher V7, but the "nein" of the deleted copy. A refusal in
  // one of the copies must outlast the merging, even against a "ja".
  EXPECT_EQ(list.Get(0).GetField(list.Fields().FindByCaption("Gutschein")), "V7");
  EXPECT_EQ(list.Get(0).GetField(list.Fields().FindByCaption("Newsletter")), "nein");
}

// Sending anew

TEST_F(Checklist, AResetForgetsWhoWasReachedAndTheResults) {
  session.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.StartSendCmp = "202601010000";
    settings.SendCount = 2;
  });
  // Marks the whole list as sent to, which the check of AllDestHaveReceived confirms. Only then
  // can the reset show that it makes everybody open again.
  session.Campaign.Reached.RazSent(recipients.List(), true);
  ForcePath(session.Campaign.Folder + "Tracking/");
  // Any file of results will do; HasResults has to be false after the reset.
  WriteFile(session.Campaign.Folder + "Tracking/Results.txt", "x");
  EXPECT_TRUE(session.Campaign.AllDestHaveReceived());
  TrackingAndEmailsDBClear(session.Campaign);
  EXPECT_EQ(session.Campaign.SentCount(), 0);
  EXPECT_EQ(session.Campaign.Preferences.StartSendCmp, "");
  EXPECT_EQ(session.Campaign.Preferences.SendCount, 0) << "it stands beside that date";
  EXPECT_FALSE(session.Campaign.HasResults());
  EXPECT_TRUE(session.Campaign.IsDirty());
}
