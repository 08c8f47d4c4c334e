/*
 * Tests how returned mails, replies and complaints that come into a mailbox or a folder of files
 * end up as rows in block lists, as questions to a person, or as nothing. A typical test writes
 * mails to a temporary folder or a small POP3 server, starts the collection, waits for its end and
 * then reads the saved lists back from disk. What decides is usually the proof inside a
 * Message-ID: it ties a mail to one recipient by a key kept in the lists folder. A mail that
 * carries it is acted on at once, one without it is put before a person. Runs within one test
 * share the folder, so later steps build on the rows, answers and removals that earlier steps left
 * there.
 */
#include "deliverability/BounceCollection.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/Collections.h"
#include "deliverability/EditedList.h"
#include "deliverability/bounces/MailAddresses.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "engine/hashing/HashFile.h"
#include "peers/Peers.h"
#include "shared/Ask.h"
#include "shared/Ciphers.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/ScriptedAsk.h"
#include "support/ScriptedServer.h"
#include "support/WaitUntil.h"
#include <chrono>
#include <gmock/gmock.h>
#include <stop_token>
#include <thread>
#include <utility>

using namespace testing;

namespace {

// Read and deleted without adding a row: with one of these, one bounce and one ordinary mail,
// three are examined and one is found.
const std::string AutoReply = "From: a@b.example\r\nTo: news@shop.example\r\nSubject: Autoreply\r\n"
                              "Auto-Submitted: auto-replied\r\n\r\nBack on Monday.\r\n";
// The control case: it counts as examined but has to survive a run that deletes.
const std::string Ordinary = "From: a@b.example\r\nTo: news@shop.example\r\nSubject: Hello\r\n\r\nThank you!\r\n";

/// Anybody could write it.
std::string UnprovenBounce(const std::string &address) {
  // Ends with a line break right after the server's answer, so a caller can append quoted headers
  // directly.
  return "From: MAILER-DAEMON@shop.example\r\nTo: news@shop.example\r\nSubject: Undelivered Mail Returned to "
         "Sender\r\n\r\n<" +
         address + ">: 550 5.1.1 User unknown\r\n";
}

} // namespace

// Gives each test its own folder, its own scripted person and its own job queue, so that nothing
// learnt in one test reaches the next.
class BounceCollection : public Test {
protected:
  // Expected texts are partly written out in English and partly fetched by Loc, so the language
  // has to be fixed first. Some tests switch it and don't switch back; this undoes that for the
  // next one.
  BounceCollection() {
    SetLanguage("us");
    LoadLanguage();
  }
  // Says nothing about encryption, so the collection has to find out by itself how the peer talks.
  TPopSetup Setup(const TPopPeer &peer, bool apop = false) const {
    return {.Host = "127.0.0.1",
            .UserName = "me",
            .Password = "secret",
            .TimeOut = 5000,
            .Port = peer.Port(),
            .Apop = apop};
  }
  // Turns the asynchronous job into a plain call: it starts the job, waits until OnEnd has
  // delivered, and returns a copy of the results. The lists folder is overwritten here, so a test
  // can't choose another one through the request.
  TBouncesResults Run(TBouncesRequest request) {
    request.BlacklistsFolder = disk / "lists/";
    TBouncesResults results;
    bool ended = false;
    // The handle is kept in the fixture, not in a local variable, so it outlives this call.
    job = DownloadBounces(jobs, std::move(request), {.OnEnd = [&](TBouncesResults &result) {
                            results = result;
                            ended = true;
                          }});
    EXPECT_TRUE(WaitUntil([&] { return ended; }));
    return results;
  }
  /// With the header of what was sent.
  std::string Bounce(const std::string &address) const {
    // The quoted Message-ID is folded: its value stands on a line of its own behind the quote
    // mark. So the tests that use this also check that a folded header inside a quotation is put
    // together again.
    return UnprovenBounce(address) + "\r\n> From: news@shop.example\r\n> Message-ID:\r\n>   " + MessageIdFor(address);
  }
  // Makes the id that a newsletter to this recipient would have carried. The key comes from the
  // same lists folder that Run passes on, otherwise the proof wouldn't be recognized. The address
  // is hashed in lower case. The result ends with a line break, so the next header can follow
  // directly, while another line break behind it ends the header block.
  std::string MessageIdFor(const std::string &recipient, const std::string &domain = "shop.example") const {
    return WithProof(GetFullMessageID(domain, 10), CompanyKey(disk / "lists/"),
                     recipient.empty() ? "" : lowercaseStringToMd5(recipient)) +
           "\r\n";
  }
  /// Address, source with the message, and the platform's cause of each row.
  std::vector<std::string> Rows() const {
    TDataList list;
    LoadList(list, disk / "lists/" + ListName::Bounces);
    std::vector<std::string> rows;
    for (const TRow row : list.Rows()) {
      const TSourceOfRow source(row.GetField(ListColumn::Source));
      rows.push_back(std::string(row.GetField(ListColumn::Email)) + "|" + std::string(source.Name) +
                     std::string(source.Message) + "|" + std::string(row.GetField(ListColumn::Cause)));
    }
    return rows;
  }

  /// About whom the person is asked, with the words that he reads.
  std::vector<std::string> Asked(TClaim claim) const {
    std::vector<std::string> people;
    for (const TUnsettledPerson &person : LoadUnsettled(disk / "lists/"))
      if (person.Claim == claim) people.push_back(person.Who + ": " + person.Words);
    return people;
  }
  // Gives the same answer to every open question: true blocks the people concerned, false leaves
  // them free.
  void Settle(bool isBlocked) const {
    SettleDoubts(disk / "lists/", [&](const TUnsettledPerson &) { return isBlocked; });
  }

  // The order of these members matters. The jobs are built from the scripted person, who must
  // therefore be declared before them. Destruction runs backwards: first the handle, then the
  // jobs, then the person, and the folder last.
  TTemporaryFolder disk;
  // Gives the answers that a test has set and records the questions in Asked. An empty Asked
  // therefore proves that nobody was disturbed.
  TScriptedAsk ask;
  TJobs jobs{ask};
  TJobHandle job;
};

// The time stamp in the greeting is how a POP3 server offers APOP. As the setup doesn't ask for
// APOP, the client must not try it, and a password with a space has to arrive unchanged.
TEST_F(BounceCollection, LogsInNormallyWhereAGreetingOffersAnotherWay) {
  std::string login;
  TScriptedServer server([&](TScriptedServer::TConnection &connection, int) {
    connection.Write("+OK ready <1.2@old.example>\r\n");
    // A line comes with its line break, as the expected login shows, so an empty string can only
    // mean that the client has gone.
    for (std::string line; !(line = connection.ReadLine()).empty();) {
      const std::string command = line.substr(0, 4);
      // APOP is recorded too, otherwise an attempt that failed and fell back to USER and PASS
      // would go unnoticed.
      if (command == "USER" || command == "PASS" || command == "APOP") login += line;
      // CAPA is refused as by an old server, and the mailbox is empty, so the login is the only
      // thing under test.
      connection.Write(command == "STAT"                        ? "+OK 0 0\r\n"
                       : command == "CAPA" || command == "APOP" ? "-ERR what?\r\n"
                                                                : "+OK\r\n");
    }
  });
  const TBouncesResults results =
      Run({.Accounts = {{{.Host = "127.0.0.1", .UserName = "me", .Password = "top secret", .Port = server.Port()}}}});
  EXPECT_EQ(results.Error, "");
  EXPECT_EQ(login, "USER me\r\nPASS top secret\r\n");
}

// The peer speaks TLS from the first byte on a port that says nothing about it, and the setup
// doesn't mention it either.
TEST_F(BounceCollection, ReadsAMailboxThatIsEncryptedFromTheStartOnAnyPort) {
  TPopPeer peer(true);
  peer.AddMail("1", Ordinary);
  const TBouncesResults results = Run({.Accounts = {{Setup(peer)}}});
  EXPECT_EQ(results.Error, "");
  EXPECT_EQ(results.Examined, 1);
}

// Silence after connecting can mean that the server waits for a TLS handshake or just that it is
// slow. A greeting that comes late must not end in an error.
TEST_F(BounceCollection, TakesNoSlowServerForAnEncryptedOne) {
  bool isSlow = true;
  TScriptedServer server([&](TScriptedServer::TConnection &connection, int) {
    // std::exchange clears the flag, so only the first connection has to wait; a further one is
    // greeted at once.
    if (std::exchange(isSlow, false)) std::this_thread::sleep_for(std::chrono::milliseconds(3500));
    connection.Write("+OK ready\r\n");
    for (std::string line; !(line = connection.ReadLine()).empty();)
      connection.Write(line.starts_with("STAT")   ? "+OK 0 0\r\n"
                       : line.starts_with("CAPA") ? "-ERR what?\r\n"
                                                  : "+OK\r\n");
  });
  EXPECT_EQ(
      Run({.Accounts = {{{.Host = "127.0.0.1", .UserName = "me", .Password = "secret", .Port = server.Port()}}}}).Error,
      "");
}

// Both ways to log in are tried with a new mailbox but the same lists folder. So the second round
// meets a row that the first one saved.
TEST_F(BounceCollection, ReadsAMailboxAndDeletesWhatItHasSaved) {
  for (const bool apop : {false, true}) {
    TPopPeer peer;
    peer.AddMail("1", AutoReply);
    peer.AddMail("2", Bounce("lost@c.example"));
    peer.AddMail("3", Ordinary);
    // The second value of an account says whether mails are deleted. With false all three have to
    // stay.
    const TBouncesResults kept = Run({.Accounts = {{Setup(peer, apop), false}}});
    EXPECT_EQ(kept.Error, "");
    EXPECT_EQ(kept.Examined, 3);
    // In the round with APOP the address is already on the list, so the same bounce counts as
    // nothing new.
    EXPECT_EQ(kept.Found, apop ? 0 : 1) << "a new one the first time";
    EXPECT_EQ(peer.Count(), 3);
    const TBouncesResults deleted = Run({.Accounts = {{Setup(peer, apop), true}}});
    EXPECT_EQ(deleted.Found, 0) << "no new one";
    // The automatic reply and the bounce are gone, the ordinary mail stays. The bounce is deleted
    // even though this run added no row for it, because its row is there already.
    EXPECT_EQ(peer.Count(), 1);
    EXPECT_THAT(Rows(), ElementsAre("lost@c.example|¤POP¤|"));
  }
}

// Three ways to fail, each with its own advice: a login that is refused, a name that doesn't
// resolve and a port where nobody answers.
TEST_F(BounceCollection, TellsWhatToDoAboutAnAccountThatDoesntOpen) {
  TPopPeer peer;
  TPopSetup wrong = Setup(peer), strange = Setup(peer), closed = Setup(peer);
  wrong.Password = "wrong";
  // The ending .invalid is reserved and never resolves, so this doesn't depend on the network of
  // the machine.
  strange.Host = "pop.nowhere.invalid";
  closed.Port = 1;
  for (const auto &[setup, advice] :
       {std::pair(wrong, "refused the user name or the password (Authentication failed). Please check both"),
        std::pair(strange, "There is no server \"pop.nowhere.invalid\""),
        std::pair(closed, "does not respond on port 1. The usual ports are")})
    EXPECT_THAT(Run({.Accounts = {{setup, true}}}).Error, HasSubstr(advice));
}

// An IMAP server greets with "* OK" instead of "+OK". That is enough to tell the user that he has
// the wrong kind of server, rather than reporting a failed login.
TEST_F(BounceCollection, NamesThePortOfAnotherKindOfMailbox) {
  TScriptedServer imap([](TScriptedServer::TConnection &connection, int) {
    connection.Write("* OK [CAPABILITY IMAP4rev1 LOGIN] ready\r\n");
    while (!connection.ReadLine().empty()) connection.Write("* BAD what?\r\n");
  });
  const TBouncesRequest request{
      .Accounts = {{{.Host = "127.0.0.1", .UserName = "me", .Password = "secret", .Port = imap.Port()}}}};
  EXPECT_THAT(Run(request).Error, HasSubstr("isn't for POP3"));
}

// A folder is read like a mailbox, but only files that end in .eml count, in whatever case. So
// 4.txt is neither examined nor deleted, although it holds a complete bounce.
TEST_F(BounceCollection, ReadsAFolderOfMessageFiles) {
  ForcePath(disk / "mails/");
  WriteFile(disk / "mails/1.eml", AutoReply);
  WriteFile(disk / "mails/2.EML", Bounce("lost@c.example"));
  WriteFile(disk / "mails/3.eml", Ordinary);
  WriteFile(disk / "mails/4.txt", Bounce("other@c.example"));
  const TBouncesResults results = Run({.MessageFolder = disk / "mails/", .DeleteFiles = true});
  EXPECT_EQ(results.Examined, 3);
  EXPECT_EQ(results.Found, 1);
  // Deleted are 1.eml, an automatic reply, and 2.EML, whose bounce is saved. The ordinary mail and
  // the file of another type remain.
  EXPECT_THAT(FilesBelow(disk / "mails/"), UnorderedElementsAre(Key("3.eml"), Key("4.txt")));
  EXPECT_THAT(Rows(), ElementsAre("lost@c.example|¤EML¤|"));
  EXPECT_THAT(ReadFile(disk / "lists/" + ListName::Bounces), HasSubstr("5.1.1")) << "else nobody knows when it passes";
  // A folder that doesn't exist is an error, not an empty result.
  EXPECT_EQ(Run({.MessageFolder = disk / "none/"}).Error, Loc("qsBounceFolderMissing"));
}

// The outer Message-Id was made by the server that returned the mail and proves nothing. The one
// that counts is in a part of its own, encoded as base64, so the parts have to be decoded before
// the proof is looked for.
TEST_F(BounceCollection, AProofThatCameEncodedCountsWhateverTheReturnedMailIsCalled) {
  const std::string quoted = "Message-ID: " + MessageIdFor("lost@c.example");
  ForcePath(disk / "mails/");
  WriteFile(
      disk / "mails/1.eml",
      "From: MAILER-DAEMON@shop.example\r\nTo: news@shop.example\r\nSubject: Undelivered Mail Returned to Sender\r\n"
      "Message-Id: <20261229112233.4bXyZ12345z1Abc@mx.example>\r\nMIME-Version: 1.0\r\n"
      "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain\r\n\r\n"
      "<lost@c.example>: 550 5.1.1 User unknown\r\n--b\r\nContent-Type: text/rfc822-headers\r\n"
      "Content-Transfer-Encoding: base64\r\n\r\n" +
          QByteArray::fromStdString(quoted).toBase64().toStdString() + "\r\n--b--\r\n");
  EXPECT_EQ(Run({.MessageFolder = disk / "mails/"}).Found, 1);
  EXPECT_THAT(ask.Asked, IsEmpty());
}

// Each mail but the last has something that automatic mails have, too: words about an absence, a
// telling subject, name or sender, or a quoted original. Deleting one of them would lose an order.
TEST_F(BounceCollection, WhatAPersonMayHaveWrittenIsKept) {
  const std::string order = "\r\n\r\nTwelve candles for 450 euros, please.",
                    absence = order + " I am out of the office on Friday.", answer = "\r\nIn-Reply-To: ";
  // The field rest is put behind "Subject: ", so it starts with the subject and may go on with
  // further headers and the body. The blank line that ends the headers is part of it.
  const struct {
    const char *name;
    std::string from, rest;
  } mails[] = {
      {"absence", "a@b.example", "Candles" + absence},
      {"subject", "a@b.example", "Only an automatic response to my order?" + order},
      {"name", "Automatic Response Systems Ltd <a@b.example>", "Candles" + order},
      {"leaving", "a@b.example", "Re: News" + answer + MessageIdFor("a@b.example") + "\r\nUnsubscribe\r\n" + order},
      {"postmaster", "Yves <postmaster@b.example>",
       "Re: News" + answer + MessageIdFor("postmaster@b.example") + order +
           "\r\n\r\n----- Original message -----\r\nFrom: news@shop.example\r\nTo: postmaster@b.example\r\n"
           "Subject: News\r\n\r\nHello"},
      {"user", "a@b.example",
       "There was no user manual" + answer + MessageIdFor("a@b.example") + order +
           "\r\n\r\n----- Original message -----\r\nTo: a@b.example\r\n\r\nHello"},
      {"program", "a@b.example", "Candles\r\nAuto-Submitted: auto-replied" + absence},
  };
  ForcePath(disk / "mails/");
  for (const auto &[name, from, rest] : mails)
    WriteFile(disk / ("mails/" + std::string(name) + ".eml"),
              "From: " + from + "\r\nTo: news@shop.example\r\nSubject: " + rest + "\r\n");
  EXPECT_EQ(Run({.MessageFolder = disk / "mails/", .DeleteFiles = true}).Found, 0);
  // Only program.eml is gone. It has the same text about an absence as absence.eml, but its
  // Auto-Submitted header says that a program sent it.
  EXPECT_THAT(FilesBelow(disk / "mails/"),
              UnorderedElementsAre(Key("absence.eml"), Key("subject.eml"), Key("name.eml"), Key("leaving.eml"),
                                   Key("postmaster.eml"), Key("user.eml")));
  EXPECT_THAT(ask.Asked, IsEmpty());
}

// The forwarding colleague is not the one who wants no more mail. The question has to name the
// person in the forwarded header block, with his words and not hers.
TEST_F(BounceCollection, WhoseNoAColleaguePassesOnIsAskedAbout) {
  ForcePath(disk / "mails/");
  // The two forwarded mails share this beginning and end and differ in the request itself, and in
  // whether a separator line stands above the quoted headers.
  const std::string begin = "From: ines@shop.example\r\nTo: news@shop.example\r\nSubject: Fwd: no more\r\n\r\n",
                    end = "Date: Monday, August 5, 2026 10:00\r\nSubject: no more\r\nTo: ines@shop.example\r\n\r\n";
  WriteFile(disk / "mails/1.eml", begin + "---------- Forwarded message ---------\r\nFrom: Luc <luc@c.example>\r\n" +
                                      end + "Please remove me from your list.\r\n");
  // Forwarded in the same way, but it contains an order and no refusal, so nobody is asked about
  // Nina.
  WriteFile(disk / "mails/2.eml", begin + "Twelve candles for her\r\n\r\nFrom: Nina <nina@c.example>\r\n" + end +
                                      "Twelve candles, please.\r\n");
  // A receipt that a mail was read. The sentence "Do not write to this address" comes from the
  // mail program and must not be taken for a wish of the reader.
  WriteFile(disk / "mails/3.eml", "From: pia@c.example\r\nTo: news@shop.example\r\nSubject: Read: News\r\n"
                                  "MIME-Version: 1.0\r\nContent-Type: multipart/report; "
                                  "report-type=disposition-notification; boundary=b\r\n\r\n--b\r\n\r\nYour message "
                                  "was read. Do not write to this address.\r\n--b\r\nContent-Type: "
                                  "message/disposition-notification\r\n\r\nDisposition: "
                                  "manual-action/MDN-sent-manually; displayed\r\n--b--\r\n");
  Run({.MessageFolder = disk / "mails/"});
  EXPECT_THAT(Asked(TClaim::Perhaps), ElementsAre("luc@c.example: Please remove me from your list."));
}

// The same words lead to different results, depending on what else stands in the mail. Blocked at
// once is only who uses a clear phrase, proves his address and adds little more than his name. The
// other replies here are put before a person, as a wrong guess would cost a customer or annoy
// somebody who said no.
TEST_F(BounceCollection, WhoSaysNoInHisOwnWordsIsAskedAbout) {
  // The quoted newsletter contains words for a no in several languages. It is appended to each
  // reply below, so a search that ran into the quotation would find a no in an order for candles.
  const std::string signature = "\r\n\r\nEmil Klein\r\nKlein & Co, 12 Long Street\r\n" + std::string(700, 'x'),
                    name = "\r\n\r\nEmil Klein",
                    news = "\r\n\r\nFrom: Shop <news@shop.example>\r\nSent: Monday, August 5, 2026\r\nTo: Emil\r\n"
                           "Subject: News\r\n\r\nHello,\r\nour news. " +
                           std::string(600, 'x') + "\r\nUnsubscribe: no more mail, abmelden, darse de baja\r\n";
  // The first array holds phrases that may block without a question. The second holds refusals
  // with a condition, a negation, further text or too few words, and near misses such as a waiting
  // list. The third holds ordinary answers that refuse nothing.
  const char *const clear[] = {"Please unsubscribe me.",
                               "Please remove my address from your list",
                               "Hi Maria, please remove me from your mailing list. Thank you!",
                               "Could you please take me off this list, thanks",
                               "Bitte nehmen Sie mich aus dem Verteiler.",
                               "Bitte streichen Sie mich von der Liste",
                               "Merci de me retirer de votre liste",
                               "Désabonnez-moi svp",
                               "Por favor, denme de baja",
                               "Elimínenme"},
                    *const noes[] = {"Take me\r\noff this list",
                                     "Please don't remove me from your list",
                                     "Please remove me from your list if you have no candles",
                                     "Please don't send the blue candles this time",
                                     "I do not want to receive these emails any more",
                                     "I don’t wish to get this",
                                     "Please cancel my subscription",
                                     "Please take me off the list, my son is ill",
                                     "Opt out",
                                     "Delete my data",
                                     "Stop sending me this!",
                                     "Please take us off the waiting list, thank you",
                                     "Bitte streichen Sie mich von der Warteliste",
                                     "Remove",
                                     "STOP",
                                     "Bitte löschen Sie meine Adresse",
                                     "Bitte keine weiteren Mails mehr!",
                                     "Ich möchte das nicht mehr bekommen",
                                     "Merci de ne plus m’envoyer de messages",
                                     "Supprimez mon adresse",
                                     "No quiero recibir más correos",
                                     "Por favor, no envíen más mensajes"},
                    *const others[] = {"Twelve candles, please.", "Ich habe eine neue Adresse: Langstr. 12",
                                       "Merci, je veux recevoir douze bougies de plus", "Quiero doce velas más",
                                       "Where is my order? You did not send it."};
  ForcePath(disk / "mails/");
  std::vector<std::string> blocked;
  std::vector<Matcher<std::string>> asked;
  // The lambda below reads this by reference, so assigning another text changes what later mails
  // have under their words.
  std::string below = signature;
  int number = 100;
  // Without a receiver the answered id belongs to the writer himself, so the mail proves his
  // address. With another receiver the proof is genuine but speaks for somebody else. The writer's
  // address is returned for the expectations.
  const auto write = [&](const std::string &words, const std::string &receiver = "") {
    const std::string from = "p" + std::to_string(++number) + "@c.example";
    WriteFile(disk / ("mails/" + from + ".eml"),
              "From: Emil Klein <" + from + ">\r\nTo: news@shop.example\r\nSubject: Re: News\r\nIn-Reply-To: " +
                  MessageIdFor(receiver.empty() ? from : receiver) + "Content-Type: text/plain; charset=utf-8\r\n\r\n" +
                  words + below + news);
    return from;
  };
  // Even the clear phrases are only asked about here, because a long text stands below them that
  // could say anything.
  for (const char *words : clear) asked.push_back(testing::StartsWith(write(words) + ": " + words));
  // The words are shown on one line with a plain apostrophe: "Take me\r\noff this list" becomes
  // "Take me off this list", and "don’t" becomes "don't".
  for (const char *words : noes)
    asked.push_back(testing::StartsWith(write(words) + ": " + Replace(Replace(words, "\r\n", " "), "’", "'")));
  below = name;
  // The same phrases again, now with just a name below. This makes the difference between a
  // question and a block.
  for (const char *words : clear) blocked.push_back(write(words));
  asked.push_back(
      HasSubstr(write("> If you want no more, you can always\r\nunsubscribe\r\n\r\nTwelve candles, please.")));
  // Written from one address in answer to a mail to another. A clear phrase doesn't help then, as
  // nobody knows yet which of the two is meant.
  const std::string unproven = write("Please unsubscribe me.", "office@c.example"); // he has several addresses
  for (const char *words : others)
    asked.push_back(HasSubstr(write(words))); // a line or two: nobody knows all words for a no
  // An order under a long footer is asked about just like a short one, so the length of a mail
  // doesn't hide it from the person.
  below = signature;                          // or the footer of his company
  for (const char *words : others) asked.push_back(HasSubstr(write(words)));
  // The sender's own copy of the newsletter. It carries a valid proof for him and the word
  // "Unsubscribe", but as its own Message-ID and not as an answer, so it must neither block him
  // nor raise a question.
  WriteFile(disk / "mails/own.eml", "From: shop@c.example\r\nTo: shop@c.example\r\nSubject: News\r\nMessage-ID: " +
                                        MessageIdFor("shop@c.example") +
                                        "\r\nNews. Unsubscribe here\r\n"); // he gets it, too
  EXPECT_THAT(Run({.MessageFolder = disk / "mails/"}).Unsubscribed, testing::UnorderedElementsAreArray(blocked));
  EXPECT_THAT(Asked(TClaim::Answered), testing::UnorderedElementsAreArray(asked));
  const std::string words = ": Please unsubscribe me. Emil Klein";
  // The program has no list of recipients in this run, so the hash in the proof can't be turned
  // into an address and the writer is the only one who can be named.
  EXPECT_THAT(Asked(TClaim::Perhaps), ElementsAre(unproven + words));

  // Clears the open questions, so that the next run shows only what it asks itself.
  DeleteFile(disk / "lists/" + BesideLists::Unsettled);
  THashFile sentTo; // whose message it was
  sentTo.InsertStr("office@c.example");
  sentTo.SaveToFile(disk / "hfeml1.dat");
  Run({.ApplicationData = disk / "", .MessageFolder = disk / "mails/"});
  EXPECT_THAT(Asked(TClaim::Perhaps), ElementsAre("office@c.example" + words));
  sentTo.InsertStr(unproven); // he gets it at both, or somebody who gets it writes in his name
  sentTo.SaveToFile(disk / "hfeml1.dat");
  DeleteFile(disk / "lists/" + BesideLists::Unsettled);
  Run({.ApplicationData = disk / "", .MessageFolder = disk / "mails/"});
  EXPECT_THAT(Asked(TClaim::Perhaps), ElementsAre(unproven + words, "office@c.example" + words));
  // Where the writer is asked about as well, Reader tells for whom the answered message was made.
  EXPECT_THAT(LoadUnsettled(disk / "lists/"),
              testing::Contains(testing::Field(&TUnsettledPerson::Reader, "office@c.example")))
      << "the person has to know";
}

/// Servers on the way give messages other ids.
TEST_F(BounceCollection, WhoAnswersWithoutAProofIsAskedAboutUnlessHeOnlySaysThanks) {
  // The answered id comes from a relay and has no proof, so none of these may block anybody. Below
  // each answer stands a quoted newsletter with "No more" and "Unsubscribe", which must not count
  // as the writer's words.
  ForcePath(disk / "mails/");
  for (const auto &[who, words] : {std::pair("eva", "Please no more, thank you."),
                                   {"tim", "Lasst es gut sein, tim@d.example"},
                                   {"ida", "2 tickets for Saturday, please"},
                                   {"supplier", "I order 2 pallets, please"},
                                   {"jan", "Thank you very much!"}})
    WriteFile(disk / "mails/" + who + ".eml",
              std::string("From: ") + who + "@c.example\r\nTo: news@shop.example\r\nSubject: Re: News\r\n" +
                  "In-Reply-To: <0102018@relay.example>\r\n\r\n" + words +
                  "\r\n\r\nOn Sat, 2 Jan 2027 Shop wrote:\r\n> No more winter!\r\n> Unsubscribe\r\n");
  // Stands in for the lookup among recipients: it knows eva and ida by their first letters. Tim is
  // asked about although it doesn't know him; the supplier and jan are not.
  const TBouncesResults results = Run({.MessageFolder = disk / "mails/", .IsRecipient = [](std::string_view who) {
                                         return who[0] == 'e' || who[0] == 'i';
                                       }});
  EXPECT_THAT(results.Unsubscribed, IsEmpty());
  EXPECT_THAT(BounceReport(results, false), HasSubstr("Replies to read: 2."));
  EXPECT_THAT(Asked(TClaim::Perhaps), UnorderedElementsAre("eva@c.example: Please no more, thank you.",
                                                           "tim@c.example: Lasst es gut sein, tim@d.example",
                                                           "ida@c.example: 2 tickets for Saturday, please"));
  // Doubtful::Wait makes an open question count like a block. It holds back tim until somebody
  // decides, but not ida, who only placed an order.
  const auto lists =
      ReadRowlists(disk / "lists/", {disk / "lists/" + ListName::DefaultEmails}, {}, Doubtful::Wait).Lists;
  EXPECT_TRUE(lists->IsInBlackList("tim@c.example"));
  EXPECT_FALSE(lists->IsInBlackList("ida@c.example")) << "her newsletter doesn't wait for somebody to read her order";
}

// The first reply is the bare word, the other two have the original below it, as mail programs
// quote it: once behind a block of headers, once in a nested quotation. From each, only the one
// word is the person's own, and it has to be enough to block him.
TEST_F(BounceCollection, WhoAsksInAnHtmlMailGetsNothingMore) {
  const char *replies[] = {
      "<p>Unsubscribe</p>",
      "<html><head><style>p{margin:0}</style></head><body><div class=\"WordSection1\"><p "
      "class=\"MsoNormal\">Unsubscribe</p>"
      "<div style=\"border-top:solid 1pt\"><p><b>From:</b> Shop &lt;news@shop.example&gt;<br><b>Sent:</b> "
      "Monday<br><b>To:</b> "
      "a@b.example<br><b>Subject:</b> News</p></div><p>Hello, our news</p></div></body></html>",
      "<div dir=\"auto\">Unsubscribe</div><br><div class=\"gmail_quote\"><div dir=\"ltr\">On Mon, 5 Aug 2026, Shop "
      "&lt;news@shop.example&gt; wrote:<br></div><blockquote><p>Hello, our news</p></blockquote></div>"};
  ForcePath(disk / "mails/");
  int number = 0;
  std::vector<std::string> blocked;
  for (const char *reply : replies) {
    const std::string from = "p" + std::to_string(++number) + "@c.example";
    blocked.push_back(from);
    WriteFile(disk / ("mails/" + from + ".eml"),
              "From: " + from + "\r\nTo: news@shop.example\r\nIn-Reply-To: " + MessageIdFor(from) +
                  "Subject: Re: News\r\nMIME-Version: 1.0\r\nContent-Type: text/html; "
                  "charset=utf-8\r\n\r\n" +
                  reply + "\r\n");
  }
  Run({.MessageFolder = disk / "mails/"});
  TDataList list;
  LoadList(list, disk / "lists/" + ListName::DefaultEmails);
  std::vector<std::string> found;
  for (const TRow row : list.Rows()) found.emplace_back(row.GetField(0));
  EXPECT_THAT(found, testing::UnorderedElementsAreArray(blocked));
}

// Goes through the ways in which an unsubscription by mail arrives: prepared text or free words,
// from the address that got the newsletter or from another one. Whoever is proven is blocked, a
// doubtful reply goes to a person, and a mail without a fitting proof can only raise a question.
TEST_F(BounceCollection, WhoAsksByMailGetsNothingMore) {
  ForcePath(disk / "mails/");
  // The parameter answered takes whole header lines with their line breaks. If it is left out, the
  // mail proves nothing by its headers.
  const auto write = [&](const char *name, const std::string &from, const std::string &subject, const std::string &text,
                         const std::string &answered = "") {
    WriteFile(disk / "mails/" + name, "From: " + from + "\r\nTo: news@shop.example\r\n" + answered +
                                          "Subject: " + subject +
                                          "\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n" + text + "\r\n");
  };
  const auto add = [&](const char *name, const std::string &from, const std::string &subject, const std::string &text) {
    write(name, from, subject, text, "In-Reply-To: " + MessageIdFor(AddressWithin(from)));
  };
  // The prepared texts come in the language of the message, so their accents have to survive the
  // encoding of subject and body.
  SetLanguage("fr");
  LoadLanguage();
  // The header proves the private address, the prepared body names the one at work without a
  // proof. So the first is blocked and the second asked about.
  add("1.eml", "Zoé <zoe@private.example>",
      "=?utf-8?Q?D=C3=A9sinscription?=", Replace(Loc("qsUSBMailtoBody"), "{email}", "zoe@work.example"));
  add("2.eml", "otto@c.example", "unsubscribe", "Sent by a mail program. news@shop.example");
  add("3.eml", "anna@c.example", "How do I unsubscribe?", "Please tell me.");
  // The quotation speaks of being out of the office. If it were read along, this no would pass for
  // a notice of absence.
  add("5.eml", "vera@c.example", "Re: Autumn news",
      "BAJA!\r\n\r\nEl 5 ago. 2026 la tienda escribi=F3:\r\n> Hola Vera,\r\n> Get out of the office!");
  add("7.eml", "udo@c.example", "Re: News", "Hallo Maria,\r\n\r\nbitte melden Sie mich ab.\r\n");
  // The word stands only in the quotation; her own words are "Thank you!". So she is asked about
  // and not blocked.
  add("6.eml", "ivy@c.example", "Re: Autumn news", "Thank you!\r\n\r\nOn 5 Aug. the shop wrote:\r\n> Unsubscribe");
  // The subject alone would say yes to unsubscribing while the text says the contrary. The pair of
  // this one and the next shows why a question in the subject leads to a question to a person,
  // whatever the answer is.
  add("10.eml", "loyal@c.example", "Re: Unsubscribe?", "No, please go on! I love it.");
  add("11.eml", "weary@c.example", "[EXTERN] AW: Unsubscribe?", "Yes please");
  add("12.eml", "family@c.example", "Unsubscribe",
      Replace(Loc("qsUSBMailtoBody"), "{email}", "kim@work.example") + " (" + Trim(MessageIdFor("kim@work.example")) +
          ")\r\nKind regards\r\nKlein & Co, 12 Long Street");
  std::string encoded = Replace(Loc("qsUSBMailtoBody"), "{email}", "lea@work.example") + " (" +
                        Trim(MessageIdFor("lea@work.example")) + ")";
  // Breaks the text softly, as quoted-printable does. The first break goes in at 70 and takes
  // three characters, so the next line starts at 73 and its break belongs at 143, which is 70 +
  // 73. Each full line thus keeps 70 characters, and the id is only complete again after decoding.
  for (size_t at = 70; at < encoded.size(); at += 73) encoded.insert(at, "=\r\n"); // in the middle of the id
  write("13.eml", "lea@home.example", "Unsubscribe", encoded, "Content-Transfer-Encoding: quoted-printable\r\n");
  // The address has wandered to the next line and contains characters that a narrow pattern for
  // addresses would miss. If just a part of it were found, it wouldn't fit its proof.
  const std::string wrapped = Replace(Loc("qsUSBMailtoBody"), " {email}", "\r\nr&d.o'brien@work.example") + " (" +
                              Trim(MessageIdFor("r&d.o'brien@work.example")) + ")";
  add("14.eml", "Pat O'Brien <pat.o'brien@c.example>", "Unsubscribe", wrapped);
  add("15.eml", "pat.o'hara@c.example", "Re: News", "unsubscribe");
  // Two traps in one mail: postmaster is a usual sender of bounces, and the telephone number
  // contains 450, which could pass for the code of a server. It still has to be read as a wish and
  // not as a bounce.
  write("16.eml", "postmaster@c.example", "Unsubscribe",
        Replace(Loc("qsUSBMailtoBody"), "{email}", "postmaster@c.example") + " (" +
            Trim(MessageIdFor("postmaster@c.example")) + ")\r\n\r\nKlein Ltd, Tel. +49 30 450 1234");
  // No proof at all, and in the next mail one that belongs to somebody else. Both lead to a
  // question under TClaim::Perhaps.
  write("8.eml", "max@c.example", "unsubscribe", "");
  write("9.eml", "mia@c.example", "unsubscribe", "", "In-Reply-To: " + MessageIdFor("evil@c.example"));
  const TBouncesResults results = Run({.MessageFolder = disk / "mails/"});
  EXPECT_EQ(results.Found, 0);
  EXPECT_THAT(BounceReport(results, false), AllOf(HasSubstr("zoe@private.example"), HasSubstr("otto@c.example")));
  TDataList list;
  LoadList(list, disk / "lists/" + ListName::DefaultEmails);
  std::vector<std::string> blocked;
  for (const TRow row : list.Rows()) blocked.emplace_back(row.GetField(0));
  EXPECT_THAT(blocked, UnorderedElementsAre("zoe@private.example", "otto@c.example", "vera@c.example", "udo@c.example",
                                            "kim@work.example", "lea@work.example", "r&d.o'brien@work.example",
                                            "pat.o'hara@c.example", "postmaster@c.example"))
      << "her mail program writes from another address, and the mail proves whom it is about";
  // The subject is added in brackets where it speaks of unsubscribing, as the text alone wouldn't
  // explain the question. For ivy, whose subject is about the news, it is left out.
  EXPECT_THAT(Asked(TClaim::Answered),
              UnorderedElementsAre("ivy@c.example: Thank you!",
                                   "anna@c.example: Please tell me. (How do I unsubscribe?)",
                                   "loyal@c.example: No, please go on! I love it. (Re: Unsubscribe?)",
                                   "weary@c.example: Yes please ([EXTERN] AW: Unsubscribe?)"));
  const std::string named = "zoe@work.example: " + Replace(Loc("qsUSBMailtoBody"), "{email}", "zoe@work.example");
  EXPECT_THAT(Asked(TClaim::Perhaps),
              UnorderedElementsAre("max@c.example: unsubscribe", "mia@c.example: unsubscribe", HasSubstr(named)))
      << "anybody may write in somebody's name";

  // Asks the list about the address that is still in doubt. The same open question blocks it under
  // one rule and lets it through under the other.
  const auto waits = [&](Doubtful doubtful) {
    return ReadRowlists(disk / "lists/", {disk / "lists/" + ListName::DefaultEmails}, {}, doubtful)
        .Lists->IsInBlackList("zoe@work.example");
  };
  EXPECT_TRUE(waits(Doubtful::Wait));
  EXPECT_FALSE(waits(Doubtful::MayBeWrittenTo));
  // Decides for the people concerned. The mails stay in the folder, and the next run must not
  // raise the same questions again.
  Settle(false);
  Run({.MessageFolder = disk / "mails/"});
  EXPECT_THAT(Asked(TClaim::Perhaps), IsEmpty()) << "the mail is still there";
  // The same mail with a date in front is another mail, so the decision about the first doesn't
  // cover it. Only its question comes back, not those of the other files.
  WriteFile(disk / "mails/4.eml", "Date: Wed, 5 Aug 2026 10:00:00 +0000\r\n" + ReadFile(disk / "mails/1.eml"));
  Run({.MessageFolder = disk / "mails/"});
  EXPECT_THAT(Asked(TClaim::Perhaps), SizeIs(1)) << "he asks again";
  Settle(true);
  EXPECT_TRUE(waits(Doubtful::MayBeWrittenTo));

  int people = 0;
  // Each language contributes two subjects, sent with an empty body. The subject alone has to be
  // recognized, no matter which language is loaded when the mail is read.
  for (const std::string_view language : Languages) { // the message may have left in another one than today's
    SetLanguage(language);
    LoadLanguage();
    for (const char *text : {"qsUSBMailtoSubject", "qsUnsubscribeLine"}) {
      // HTTPEncode writes a byte as % and two hex digits, the encoding for subjects as = and two
      // hex digits, so replacing the sign is enough. The names start at 11.eml and overwrite some
      // of the files from above. The people blocked before aren't counted again, so the total
      // equals the number of new writers.
      ++people;
      add((std::to_string(people + 10) + ".eml").c_str(), "p" + std::to_string(people) + "@c.example",
          "=?utf-8?Q?" + Replace(HTTPEncode(Loc(text)), "%", "=") + "?=", "");
    }
  }
  EXPECT_THAT(Run({.MessageFolder = disk / "mails/"}).Unsubscribed, SizeIs(people));

  std::string proof = MessageIdFor("button@c.example");
  // Takes the id out of its angle brackets: for "<abc>" the closing one is at 4, so three
  // characters from 1 on are kept.
  proof = proof.substr(1, proof.find('>') - 1);
  // In an encoded subject an underscore means a space. An underscore that belongs to the id must
  // therefore be written as =5F, or the decoded proof would be another one.
  write("40.eml", "button@c.example",
        "=?utf-8?Q?Se_d=C3=A9sinscrire_(" + Replace(Replace(proof, "_", "=5F"), "@", "=40") + ")?=",
        "This message was made by a mail program that has a button for it.", "");
  write("41.eml", "other@c.example", "Unsubscribe (" + proof + ")", "Hello", "");
  EXPECT_THAT(Run({.MessageFolder = disk / "mails/"}).Unsubscribed, testing::Contains("button@c.example"));
  EXPECT_THAT(Asked(TClaim::Perhaps), testing::Contains(HasSubstr("other@c.example"))) << "anybody can write that";
}

/// An agency has a blacklist for each customer, and a campaign minds only its own.
TEST_F(BounceCollection, ANoByMailCountsForAllWhoMayHaveSent) {
  // Two small files make a campaign here: one names its blacklist, the other its sender. From
  // these the collection works out which lists a no belongs to.
  const auto campaign = [&](const std::string &name, const std::string &sender) {
    const std::string folder = disk / ("campaigns/" + name + "/");
    ForcePath(folder);
    WriteFile(folder + "Preferences.ini", "[Blacklists]\r\n0=" + name + ".dbe\r\n");
    WriteFile(folder + "Header.ini", "[From]\r\nEmail=" + sender + "\r\n");
  };
  campaign("Alpha", "news@alpha.example");
  campaign("Beta", "news@beta.example");
  campaign("Bakery", "bakery@gmx.net");
  campaign("Garage", "garage@gmx.net");
  // Adding nobody creates an empty list. Archived.dbe belongs to none of the campaigns, so it
  // can't be ruled out for any sender and is expected in each result below.
  for (const char *list : {"Alpha.dbe", "Beta.dbe", "Bakery.dbe", "Garage.dbe", "Archived.dbe"})
    AddToBlacklist(disk / "lists/" + list, {});
  ForcePath(disk / "mails/");
  // Reads each list on its own, so it shows exactly which ones hold the address. As doubts wait
  // here, an address that is only asked about is found as well.
  const auto listsWith = [&](const std::string &address) {
    std::vector<std::string> lists;
    for (const std::string &name : ListsOfAddresses(disk / "lists/"))
      if (ReadRowlists(disk / "lists/", {disk / "lists/" + name}, {}, Doubtful::Wait).Lists->IsInBlackList(address))
        lists.push_back(name);
    return lists;
  };
  const auto all =
      UnorderedElementsAre("DefaultEmails.dbe", "Alpha.dbe", "Beta.dbe", "Bakery.dbe", "Garage.dbe", "Archived.dbe");
  const auto alpha = UnorderedElementsAre("DefaultEmails.dbe", "Alpha.dbe", "Archived.dbe");
  const auto bakery = UnorderedElementsAre("DefaultEmails.dbe", "Bakery.dbe", "Archived.dbe");
  const struct {
    std::string To, Answered, Writer;
    Matcher<std::vector<std::string>> Lists;
  } mails[] = {{"stop@alpha.example", "alpha.example", "anna@c.example", alpha},
               {"stop@beta.example", "alpha.example", "cleo@c.example", alpha}, // it gets the answers to both
               {"office@agency.example", HostOfSender("Bakery@gmx.net"), "dora@c.example", bakery},
               {"office@agency.example", "agency.example", "bert@c.example", all}};
  for (const auto &[to, answered, writer, lists] : mails) {
    // The body names a second address without a proof. It is only asked about, but its question
    // has to apply to the same lists as the block of the writer.
    WriteFile(disk / "mails/1.eml", "From: " + writer + "\r\nTo: " + to + "\r\nIn-Reply-To: " +
                                        MessageIdFor(writer, answered) + "Subject: Unsubscribe\r\n\r\n" +
                                        Replace(Loc("qsUSBMailtoBody"), "{email}", "work." + writer) + "\r\n");
    const TBouncesResults results = Run({.CampaignsFolder = disk / "campaigns/", .MessageFolder = disk / "mails/"});
    EXPECT_THAT(results.Unsubscribed, ElementsAre(writer)) << to;
    EXPECT_THAT(listsWith(writer), lists) << to;
    EXPECT_THAT(listsWith("work." + writer), lists) << "the person is asked about him";
  }

  THashFile sentTo;
  // Lets the hash in the proof be matched to this address although the mail comes from another
  // one.
  sentTo.InsertStr("emil@c.example");
  sentTo.SaveToFile(disk / "hfeml1.dat");
  WriteFile(disk / "mails/1.eml",
            "From: emil@home.example\r\nTo: office@agency.example\r\nIn-Reply-To: " +
                MessageIdFor("emil@c.example", HostOfSender("bakery@gmx.net")) +
                "Subject: Re: News\r\n\r\nTwelve candles, please.\r\n"); // nobody knows all words for a no
  Run({.ApplicationData = disk / "", .CampaignsFolder = disk / "campaigns/", .MessageFolder = disk / "mails/"});
  TUnsettledPeople asked = LoadUnsettled(disk / "lists/");
  std::erase_if(asked, [](const TUnsettledPerson &person) { return person.Who != "emil@c.example"; });
  // Needed because Each is also satisfied by an empty container, so the next check alone would
  // pass if nobody were asked about.
  EXPECT_THAT(asked, testing::Not(testing::IsEmpty()));
  EXPECT_THAT(asked, testing::Each(testing::Field(&TUnsettledPerson::To, "bakery@gmx.net")))
      << "he answers from another address, and only the bakery asks about him";
}

/// From a private address, in words that no program knows.
TEST_F(BounceCollection, WhomAMailNamesIsAskedAboutWhenHeIsOnAList) {
  ForcePath(disk / "mails/");
  // Three addresses occur: the writer, the one he names as a recipient, and one in the signature.
  // The last isn't a recipient, so nobody is asked about it.
  WriteFile(disk / "mails/1.eml",
            "From: zeitler.privat@mail.example\r\nTo: laden@shop.example\r\nSubject: Newsletter\r\n\r\nGuten Tag, an "
            "h.zeitler@c.example bitte nichts mehr schicken. Danke, Hannelore (hannelore@other.example)\r\n");
  Run({.MessageFolder = disk / "mails/",
       .IsRecipient = [](std::string_view who) { return who == "h.zeitler@c.example"; }});
  std::vector<std::string> people;
  for (const TUnsettledPerson &person : LoadUnsettled(disk / "lists/")) people.push_back(person.Who + " " + person.To);
  EXPECT_THAT(people, UnorderedElementsAre("zeitler.privat@mail.example laden@shop.example",
                                           "h.zeitler@c.example laden@shop.example"));
}

TEST_F(BounceCollection, AnAnswerGoesToTheMailboxThatGotIt) {
  // Here no campaign is known that could claim the answer, so the question keeps the mailbox from
  // the To line.
  ForcePath(disk / "mails/");
  WriteFile(disk / "mails/1.eml",
            "From: anna@c.example\r\nTo: laden@shop.example\r\nSubject: Re: News\r\nIn-Reply-To: " +
                MessageIdFor("anna@c.example") + "\r\nTwo boxes, please\r\n");
  Run({.MessageFolder = disk / "mails/"});
  EXPECT_THAT(LoadUnsettled(disk / "lists/"), ElementsAre(Field(&TUnsettledPerson::To, "laden@shop.example")));
}

TEST_F(BounceCollection, BouncesAndComplaintsNameTheCampaignThatTheyQuote) {
  // The headers of a sent newsletter as a bounce quotes them. The campaign's message stands in the
  // unsubscribe link between the first and the second &, so "h?3&K7&5&" gives K7.
  const auto copyOf = [this](const std::string &message, const std::string &to) {
    return "To: " + to + "\r\nMessage-ID: " + MessageIdFor("anne@c.example") +
           "List-Unsubscribe: <http://news.example/h?3&" + message + "&5&" +
           HTTPEncode(lowercaseStringToMd5("anne@c.example")) + ">\r\n\r\nHello\r\n";
  };
  const std::string report = "--b\r\nContent-Type: message/feedback-report\r\n\r\nFeedback-Type: abuse\r\n"
                             "--b\r\nContent-Type: message/rfc822\r\n\r\n";
  // An empty message leaves the quoted headers out. The bounce then proves its recipient but names
  // no campaign.
  const auto add = [&](const char *name, const std::string &date, const std::string &message) {
    WriteFile(disk / "mails/" + name, "Date: " + date + "\r\n" + Bounce("anne@c.example") +
                                          "------ This is a copy of the message's headers. ------\r\n" +
                                          (message.empty() ? "" : copyOf(message, "anne@c.example")));
  };
  ForcePath(disk / "mails/");
  // A row without a campaign is there before the run. The new bounces must add rows for K7 and K9
  // beside it and not a second one without a message.
  AddBounceToList(disk / "lists/", {"anne@c.example"}, ListSource::MessageFiles); // by an earlier version
  add("1.eml", "Mon, 3 Aug 2026 10:00:00 +0000", "K7");
  add("2.eml", "Tue, 4 Aug 2026 10:00:00 +0000", "K9");
  add("3.eml", "Wed, 5 Aug 2026 10:00:00 +0000", "");
  // The provider has replaced the recipient by "undisclosed-recipients". Who complained can only
  // be found by the hash in the quoted id, which the file of recipients below turns into an
  // address.
  WriteFile(disk / "mails/4.eml",
            "From: feedback@c.example\r\nTo: news@shop.example\r\nSubject: Spring\r\nContent-Type: "
            "multipart/report; report-type=feedback-report; boundary=b\r\n\r\n" +
                report + copyOf("K9", "undisclosed-recipients:;") + "--b--\r\n");
  THashFile sentTo;
  sentTo.InsertStr("anne@c.example");
  sentTo.SaveToFile(disk / "hfeml1.dat");
  // The second time nothing may change: the same three rows, and the complaint isn't counted
  // again. Found is 0 even in the first round, although rows are added, because the address itself
  // isn't new.
  for (int time = 0; time < 2; ++time) {
    const TBouncesResults results = Run({.ApplicationData = disk / "", .MessageFolder = disk / "mails/"});
    EXPECT_EQ(results.Found, 0) << "she is known";
    EXPECT_EQ(results.Complaints, time == 0 ? 1 : 0);
    EXPECT_THAT(Rows(),
                UnorderedElementsAre("anne@c.example|¤EML¤K7|", "anne@c.example|¤EML¤K9|", "anne@c.example|¤EML¤|"));
  }
  TDataList list;
  LoadList(list, disk / "lists/" + ListName::Bounces);
  // The dates are written as year, month and day with a fixed width, so comparing them as text
  // orders them like days.
  for (const TRow row : list.Rows())
    EXPECT_LE(row.GetField(ListColumn::Date), "20260805") << "when it came back, not when it was collected";
  LoadList(list, disk / "lists/" + ListName::Abuses);
  // Stops the test here if the list is empty, as the next lines read its first row.
  ASSERT_EQ(list.GetCount(), 1);
  EXPECT_EQ(list.Get(0).GetField(ListColumn::Email), "anne@c.example") << "whom the provider hides";
  EXPECT_EQ(list.Get(0).GetField(ListColumn::Source), "¤EML¤K9");
}

TEST_F(BounceCollection, AComplaintIsKeptWithTheSenderWhomItIsAbout) {
  const std::string proven = "anne@c.example", unproven = "bert@c.example";
  ForcePath(disk / "mails/");
  // Both complaints quote the same newsletter, whose id speaks for anne. So the one about bert has
  // no fitting proof and needs the person's yes below before it counts.
  for (const std::string &person : {proven, unproven})
    WriteFile(disk / "mails/" + person + ".eml",
              "From: feedback@c.example\r\nTo: agency@shop.example\r\nSubject: Spring\r\nContent-Type: "
              "multipart/report; report-type=feedback-report; boundary=b\r\n\r\n--b\r\nContent-Type: "
              "message/feedback-report\r\n\r\nFeedback-Type: abuse\r\nOriginal-Rcpt-To: " +
                  person + "\r\n--b\r\nContent-Type: message/rfc822\r\n\r\nFrom: Bakery <news@bakery.example>\r\nTo: " +
                  person + "\r\nMessage-ID: " + MessageIdFor(proven) + "\r\nHello\r\n--b--\r\n");
  ask.Answer(Modal::Yes);
  EXPECT_EQ(Run({.MessageFolder = disk / "mails/"}).Complaints, 2);
  const TAskedPeople asked(disk / "lists/");
  // What is kept is the sender of the quoted newsletter, the bakery, and not the agency whose
  // mailbox got the complaint.
  for (const std::string &person : {proven, unproven})
    EXPECT_THAT(asked.ToldTo(person), ElementsAre(PlaceOfCompany("news@bakery.example"))) << person;
}

// By hand all mails of the mailbox are read, as often as somebody collects.
TEST_F(BounceCollection, AMailFromBeforeSomebodyWasFreedDoesntBlockHimAgain) {
  ForcePath(disk / "mails/");
  const auto add = [&](const std::string &name, const std::string &year, const std::string &mail) {
    WriteFile(disk / "mails/" + name, "Date: Mon, 5 Jan " + year + " 10:00:00 +0000\r\n" + mail);
  };
  // Both replies carry kim's proof. From kim it blocks, from lea it only raises a question.
  const std::string answer = "\r\nTo: news@shop.example\r\nSubject: unsubscribe\r\nIn-Reply-To: " +
                             MessageIdFor("kim@c.example") + "\r\n\r\n",
                    no = "From: kim@c.example" + answer, unproven = "From: lea@c.example" + answer,
                    complaint = "From: feedback@c.example\r\nTo: news@shop.example\r\nSubject: Spring\r\nContent-Type: "
                                "multipart/report; report-type=feedback-report; boundary=b\r\n\r\n--b\r\nContent-Type: "
                                "message/feedback-report\r\n\r\nFeedback-Type: abuse\r\n--b\r\nContent-Type: "
                                "message/rfc822\r\n\r\nTo: eva@c.example\r\nMessage-ID: " +
                                MessageIdFor("eva@c.example") + "\r\nHello\r\n--b--\r\n";
  add("1.eml", "2026", Bounce("gus@c.example"));
  add("2.eml", "2026", no);
  add("3.eml", "2026", complaint);
  add("7.eml", "2026", unproven);
  // The order matters, since the people are collected list by list and compared with a vector: gus
  // from the bounces, kim from the unsubscribed, eva from the complaints.
  const std::vector<std::string> names{ListName::Bounces, ListName::DefaultEmails, ListName::Abuses};
  const auto blocked = [&] {
    std::vector<std::string> people;
    for (const std::string &name : names) {
      TDataList list;
      LoadList(list, disk / "lists/" + name);
      for (const TRow row : list.Rows()) people.emplace_back(row.GetField(ListColumn::Email));
    }
    return people;
  };
  const std::vector<std::string> all{"gus@c.example", "kim@c.example", "eva@c.example"};
  Run({.MessageFolder = disk / "mails/"});
  EXPECT_EQ(blocked(), all);
  Settle(true);
  // The rows are taken out as an edit of the list. The next run has to remember that these people
  // were freed, so an empty list isn't the same here as one that never had them.
  for (const std::string &name : names) {
    TEditedList list;
    list.Open(disk / "lists/" + name);
    list.DeleteAll([](const TRow &) { return true; });
    list.Save();
  }
  // The four mails are still in the folder, older than the removal. They must not bring back a
  // row, a question or a count.
  const TBouncesResults again = Run({.MessageFolder = disk / "mails/"});
  EXPECT_THAT(blocked(), IsEmpty());
  EXPECT_THAT(Asked(TClaim::Perhaps), IsEmpty());
  EXPECT_EQ(again.Found + again.Complaints + static_cast<int>(again.Unsubscribed.size()), 0);

  // The same contents with a date far in the future, and so after the removal. A new bounce, no or
  // complaint blocks again.
  add("4.eml", "2099", Bounce("gus@c.example"));
  add("5.eml", "2099", no);
  add("6.eml", "2099", complaint);
  Run({.MessageFolder = disk / "mails/"});
  EXPECT_EQ(blocked(), all) << "these came later";
}

/// It tells of everybody at each start.
TEST_F(BounceCollection, WhoWasTakenOffIsNoBounceBecauseThePlatformTellsItAgain) {
  const std::string lists = disk / "lists/", list = lists + ListName::Bounces;
  const int64_t now = std::time(nullptr);
  // Passes one record as the platform reports it: address, cause and the moment in Unix time,
  // separated by tabs. The result is the number of people added.
  const auto tell = [&](int64_t moment) {
    return AddBounceToList(lists, {"free@c.example\t550\t" + std::to_string(moment)}, "C1");
  };
  EXPECT_EQ(tell(now - 60), 1);
  ChangeList(list, [](TDataList &rows) { return rows.Clear(), true; });
  // Clearing the rows alone would let the next report bring the address back. This remembers the
  // removal, and the moment of a report then decides: one from before it is ignored, one from
  // after it counts.
  KeepRemoved(list, {"free@c.example"});
  EXPECT_EQ(tell(now - 60), 0);
  EXPECT_EQ(tell(now + 60), 1) << "by the next message";
}

TEST_F(BounceCollection, ABouncePassesThoughThePlatformTellsItAgain) {
  const std::string lists = disk / "lists/", list = lists + ListName::Bounces;
  const int64_t day = 86'400, now = std::time(nullptr);
  const auto tell = [&](int64_t moment) {
    return AddBounceToList(lists, {"full@c.example\t5.2.2\t" + std::to_string(moment)}, "C1");
  };
  // The moment of the bounce lies 40 days back, though it is told today. The row has to keep that
  // moment, or it would seem new with each start and never expire.
  EXPECT_EQ(tell(now - 40 * day), 1);
  EXPECT_EQ(tell(now - 40 * day), 0);
  TBounceCauses causes;
  causes.LoadBouncesDef(AssetsFolder());
  // An empty TIni gives the rules as they are without any settings. A full mailbox of 40 days ago
  // has expired under them, one of 2 days ago hasn't.
  const auto pass = [&](TDataList &rows) {
    return DeleteRoutingBounceExpired(rows, causes, LoadRoutingBouncesConfig(TIni(), causes));
  };
  ChangeList(list, pass);
  EXPECT_THAT(Rows(), IsEmpty()) << "he was told of today, but bounced long ago";
  // The row has expired, and the same report must not bring it back. Only a bounce at another
  // moment does.
  EXPECT_EQ(tell(now - 40 * day), 0);
  EXPECT_EQ(tell(now - 2 * day), 1) << "by another message";
}

// Keep = false asks for a fresh list. The old rows may go only when every account was read,
// otherwise a wrong password would empty it.
TEST_F(BounceCollection, ReplacesOldRowsOnlyAtTheEndOfAGoodRun) {
  AddBounceToList(disk / "lists/", {"old@c.example"}, ListSource::Pop);
  AddBounceToList(disk / "lists/", {"routed@c.example\t550"}, "C1");
  TPopPeer first, second;
  first.AddMail("1", Bounce("a@c.example"));
  second.AddMail("1", Bounce("b@c.example"));
  TPopSetup wrong = Setup(second);
  wrong.Password = "wrong";
  EXPECT_NE(Run({.Keep = false, .Accounts = {{Setup(first), true}, {wrong, true}}}).Error, "");
  EXPECT_THAT(Rows(), ElementsAre("old@c.example|¤POP¤|", "routed@c.example|C1|550", "a@c.example|¤POP¤|"));
  first.AddMail("2", Bounce("c@c.example"));
  const TBouncesResults results = Run({.Keep = false, .Accounts = {{Setup(first), true}, {Setup(second), true}}});
  EXPECT_EQ(results.Found, 2);
  // After the good run old@ and a@ are gone, because no mail in the mailboxes speaks for them any
  // more. The routed row stays, as it comes from the platform and not from a mailbox.
  EXPECT_THAT(Rows(), ElementsAre("routed@c.example|C1|550", "c@c.example|¤POP¤|", "b@c.example|¤POP¤|"));
}

TEST_F(BounceCollection, DeletesNothingWhenTheListCannotBeSaved) {
  // A file takes the place of the folder, so neither the list nor the key for the proofs can be
  // stored. The bounce therefore can't be proven and needs the yes below to get as far as saving.
  WriteFile(disk / "lists", "a file where the folder should be");
  ForcePath(disk / "mails/");
  WriteFile(disk / "mails/1.eml", Bounce("lost@c.example"));
  ask.Answer(Modal::Yes); // nor is there a place for what would prove it
  const TBouncesResults results = Run({.MessageFolder = disk / "mails/", .DeleteFiles = true});
  EXPECT_NE(results.Error, "");
  EXPECT_EQ(results.Found, 0);
  // The most important check: a mail is deleted only after its row is saved, even though
  // DeleteFiles is set.
  EXPECT_TRUE(FileExists(disk / "mails/1.eml"));
}

TEST_F(BounceCollection, WhatProvesNothingBlocksNobodyWithoutAQuestion) {
  TPopPeer peer;
  peer.AddMail("1", Bounce("lost@c.example"));
  // Whoever gets newsletters knows their sender, their links and his own Message-ID.
  peer.AddMail("2", UnprovenBounce("best.customer@c.example") + "\r\n> From: news@shop.example\r\n> Message-ID: " +
                        MessageIdFor("evil@c.example") + "> List-Unsubscribe: <http://news.example/h?3&K7&5&" +
                        HTTPEncode(lowercaseStringToMd5("best.customer@c.example")) + ">\r\n");
  peer.AddMail("3",
               UnprovenBounce("other@c.example") + "\r\n> Message-ID: " + MessageIdFor("")); // several people share it
  const std::string complaint = "From: x@evil.example\r\nTo: news@shop.example\r\nContent-Type: multipart/report; "
                                "boundary=b\r\n\r\n--b\r\nContent-Type: message/feedback-report\r\n\r\n"
                                "Feedback-Type: abuse\r\nOriginal-Rcpt-To: anne@c.example\r\n--b--\r\n";
  // A request with Silent set never opens a question. Without it the person is asked.
  const auto run = [&](bool asks) {
    return Run({.Accounts = {{Setup(peer), true}}, .Silent = asks ? nullptr : std::make_shared<TSilentServers>()});
  };
  EXPECT_EQ(run(false).Unproven, 2) << "at the start of the program nobody is asked";
  ask.Answer(Modal::No);
  EXPECT_EQ(run(true).Unproven, 2);
  // One question covers both addresses. That there is just one also shows that the silent run
  // before it asked nothing.
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("best.customer@c.example, other@c.example")));
  EXPECT_THAT(Rows(), ElementsAre("lost@c.example|¤POP¤|"));
  // The proven bounce has been deleted. The two that were declined stay in the mailbox, so a later
  // yes can still use them.
  EXPECT_EQ(peer.Count(), 2) << "they wait for another answer";
  ask.Answer(Modal::Yes);
  EXPECT_EQ(run(true).Found, 2);
  EXPECT_THAT(Rows(), UnorderedElementsAre("best.customer@c.example|¤POP¤K7|", "lost@c.example|¤POP¤|",
                                           "other@c.example|¤POP¤|"));
  // The addresses are on the list now, so no proof is needed any more, and after this the mailbox
  // is empty.
  EXPECT_EQ(run(true).Found, 0) << "known now: no further question";
  EXPECT_EQ(peer.Count(), 0);
  peer.AddMail("4", complaint);
  EXPECT_EQ(run(false).Complaints, 0);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(run(true).Complaints, 1);

  const std::string link = "<http://news.example/h?3&K7&5&" + HTTPEncode(lowercaseStringToMd5("evil@c.example")) + ">";
  // The complaint names fifth@, but the newsletter it quotes was made for evil@ in both the id and
  // the link. The new part is put in before the closing boundary, so the report stays well formed.
  peer.AddMail("5", Replace(Replace(complaint, "anne@", "fifth@"), "--b--",
                            "--b\r\nContent-Type: message/rfc822\r\n\r\nMessage-ID: " + MessageIdFor("evil@c.example") +
                                "List-Unsubscribe: " + link + "\r\n\r\nHello\r\n--b--"));
  run(false);
  EXPECT_THAT(ReadFile(disk / "lists/" + ListName::Abuses), Not(HasSubstr("fifth@"))) << "it is about evil alone";
  // No file of recipients exists here, so the hash can't be turned into an address and is kept in
  // place of one.
  EXPECT_EQ(LoadUnsettled(disk / "lists/").front().Who, lowercaseStringToMd5("evil@c.example"));
}

TEST_F(BounceCollection, WhoeverHasDeclinedAMailIsntAskedAboutItAgain) {
  ForcePath(disk / "mails/");
  ForcePath(disk / "data/");
  // ApplicationData is given here, unlike in the test before, where a declined mail is asked about
  // again. With it the refusal is remembered from one run to the next.
  const auto collect = [&](const char *name, const std::string &date) {
    WriteFile(disk / "mails/" + name, "Date: " + date + "\r\n" + UnprovenBounce("customer@c.example"));
    return Run({.ApplicationData = disk / "data/", .MessageFolder = disk / "mails/"}).Found;
  };
  ask.Answer(Modal::No);
  EXPECT_EQ(collect("1.eml", "Mon, 3 Mar 2025 10:00:00 +0000"), 0);
  // The same file with the same date is the same mail. It is neither counted nor asked about, so
  // the number of questions stays at one.
  EXPECT_EQ(collect("1.eml", "Mon, 3 Mar 2025 10:00:00 +0000"), 0);
  EXPECT_EQ(ask.Asked.size(), 1u);
  ask.Answer(Modal::Yes);
  EXPECT_EQ(collect("2.eml", "Tue, 4 Mar 2025 10:00:00 +0000"), 1) << "another mail";
}

// A full mailbox passes, an unknown user doesn't. If an unproven bounce could replace the cause,
// anybody could turn a temporary block into a lasting one.
TEST_F(BounceCollection, WhatProvesNothingMakesNoFullMailboxOneThatIsGone) {
  ForcePath(disk / "mails/");
  const std::string list = disk / "lists/" + ListName::Bounces,
                    full = Replace(Bounce("full@c.example"), "550 5.1.1 User unknown", "552 5.2.2 Mailbox full");
  // Returns the whole file, so comparing two results shows the slightest change to a row, its
  // cause included.
  const auto collect = [&](const std::string &mail, bool keep = true) {
    WriteFile(disk / "mails/1.eml", mail);
    Run({.Keep = keep, .MessageFolder = disk / "mails/"});
    return ReadFile(list);
  };
  const std::string listed = collect(full);
  EXPECT_THAT(listed, HasSubstr("5.2.2"));
  EXPECT_EQ(collect(UnprovenBounce("full@c.example")), listed);
  // When the list is made anew, the only mail there is unproven. The row must still come out as it
  // was, with its old cause.
  EXPECT_EQ(collect(UnprovenBounce("full@c.example"), false), listed) << "when the list is made anew";
  EXPECT_THAT(ask.Asked, IsEmpty());
  // The proven mail may do what the unproven one may not: 5.1.1 takes the place of 5.2.2.
  EXPECT_THAT(collect(Bounce("full@c.example")), AllOf(HasSubstr("5.1.1"), Not(HasSubstr("5.2.2"))));
}

TEST_F(BounceCollection, AStartReadsOnlyWhatIsNewTheNewestFirst) {
  TPopPeer peer;
  // The number makes the unique id that the server reports, by which a later start can tell which
  // mails it has read already.
  const auto add = [&](int number, const std::string &mail) {
    peer.AddMail(std::to_string(1'700'000'000 + number) + ".M1.h", mail);
  };
  const auto run = [&](bool atStart, bool deletes = true) {
    return Run({.ApplicationData = disk / "data/",
                .Accounts = {{Setup(peer), deletes}},
                .Silent = atStart ? std::make_shared<TSilentServers>() : nullptr});
  };
  ForcePath(disk / "data/");
  // Makes 502 mails: a proven bounce at the old end, 499 ordinary ones, an unproven bounce and a
  // proven one at the new end.
  add(0, Bounce("old@c.example"));
  for (int i = 1; i < 500; ++i) add(i, Ordinary);
  add(500, UnprovenBounce("customer@c.example"));
  add(501, Bounce("new@c.example"));
  TBouncesResults results = run(true);
  EXPECT_EQ(results.Examined, 500);
  EXPECT_EQ(results.Unread, 2);
  EXPECT_THAT(Rows(), ElementsAre("new@c.example|¤POP¤|"));
  results = run(true);
  EXPECT_EQ(results.Examined, 2) << "it goes on where it was";
  EXPECT_THAT(Rows(), UnorderedElementsAre("new@c.example|¤POP¤|", "old@c.example|¤POP¤|"));
  // Nothing is new, so nothing is read, but the unproven bounce is still reported as open.
  results = run(true);
  EXPECT_EQ(results.Examined, 0);
  EXPECT_EQ(results.Unproven, 1) << "the person still has to say what it is";
  ask.Answer(Modal::Yes);
  // Two proven bounces were deleted, which leaves 500 of the 502. Collecting by hand ignores what
  // was read before and asks about the open one.
  EXPECT_EQ(run(false).Examined, 500) << "whoever collects by hand gets all";
  // The address is known since the yes, so this start reads the one open mail again and can delete
  // it. The 499 ordinary ones remain.
  EXPECT_EQ(run(true).Examined, 1) << "known now, and deleted";
  EXPECT_EQ(peer.Count(), 499);
  // The account now keeps its mails instead of deleting them. What was noted under the old rule no
  // longer holds, so all are read again.
  EXPECT_EQ(run(true, false).Examined, 499) << "another rule for them";
}

TEST_F(BounceCollection, WhoseReaderThereWasNoTimeToFindComesAgain) {
  // Plays a program that is closed just when the last mail has been read: the stop comes from
  // Step, at done == total, and so before the search for the reader is finished. With IsShort off
  // it never stops.
  class TPatience : public TProgress {
  public:
    bool IsShort = true;
    bool Step(int64_t done, int64_t total) override {
      if (IsShort && done == total) stop_.request_stop();
      return true;
    }
    void Say(std::string_view) override {}
    std::stop_token Stop() const override { return stop_.get_token(); }

  private:
    std::stop_source stop_;
  } ended, patient;
  patient.IsShort = false;
  const std::string no = "From: Emil <emil@home.example>\r\nTo: news@shop.example\r\nSubject: Re: News\r\n"
                         "Date: Fri, 01 Jan 2027 23:20:00 +0000\r\nIn-Reply-To: ";
  TPopPeer peer;
  // Forty mails, and the newest is the reply. It comes from home but proves the address at the
  // office, which only a search through the recipients can reveal.
  for (int i = 100; i < 140; ++i)
    peer.AddMail(std::to_string(1'700'000'000 + i) + ".M1.h",
                 i < 139 ? Ordinary : no + MessageIdFor("emil@office.example") + "\r\nPlease unsubscribe me.\r\n");
  THashFile sentTo;
  sentTo.InsertStr("emil@office.example");
  sentTo.SaveToFile(disk / "hfeml1.dat");
  // Calls the reading directly and not through Run, because the test needs its own progress
  // object. The lists folder therefore has to be given here.
  const auto read = [&](TProgress &progress) {
    return ReadNewMails({.BlacklistsFolder = disk / "lists/",
                         .ApplicationData = disk.Path(),
                         .Accounts = {{Setup(peer)}},
                         .Silent = std::make_shared<TSilentServers>()},
                        progress);
  };
  const std::string words = ": Please unsubscribe me.";
  EXPECT_GE(read(ended).Examined, 16);
  EXPECT_THAT(Asked(TClaim::Perhaps), ElementsAre("emil@home.example" + words)) << "he is asked about meanwhile";
  // If the first run has read at least 16 of the 40, at most 24 are left, and the reply comes
  // again: 25. More would mean that the finished ones were read twice.
  EXPECT_LE(read(patient).Examined, 25) << "the others were read";
  EXPECT_THAT(Asked(TClaim::Perhaps), ElementsAre("emil@home.example" + words, "emil@office.example" + words));
}

/// Each id is compared with a million addresses.
TEST_F(BounceCollection, WhoQuotesManyMessagesNamesNobodyByThem) {
  ForcePath(disk / "mails/");
  THashFile sentTo;
  // One quoted message leads to its reader, thirty of them don't: then the writer himself is asked
  // about, though each of the ids is genuine.
  for (const int count : {1, 30}) {
    const std::string number = std::to_string(count), reader = "reader" + number + "@c.example";
    sentTo.InsertStr(reader);
    std::string mail = "From: p" + number + "@b.example\r\nTo: news@shop.example\r\nSubject: Re: News\r\n" +
                       "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n" +
                       "--b\r\nContent-Type: text/plain\r\n\r\nPlease unsubscribe me.\r\n";
    for (int i = 0; i < count; ++i)
      mail += "--b\r\nContent-Type: message/rfc822\r\n\r\nMessage-ID: " + MessageIdFor(reader) + "\r\nNews\r\n";
    WriteFile(disk / ("mails/" + number + ".eml"), mail + "--b--\r\n");
  }
  sentTo.SaveToFile(disk / "hfeml1.dat");
  Run({.ApplicationData = disk.Path(), .MessageFolder = disk / "mails/"});
  EXPECT_THAT(Asked(TClaim::Perhaps),
              UnorderedElementsAre(testing::StartsWith("reader1@c"), testing::StartsWith("p30@b")));
}

// The number of mails and the list of their names both come from the server, so neither may decide
// how long a start takes or how much memory it needs.
TEST_F(BounceCollection, AStartBelievesNoServerThatClaimsToHaveBillionsOfMails) {
  std::string names;
  for (int i = 1; i <= 1000; ++i) names += std::to_string(i) + " u" + std::to_string(i) + "\r\n";
  for (const bool hasNames : {false, true}) {
    std::vector<std::string> read;
    TScriptedServer server([&](TScriptedServer::TConnection &connection, int) {
      connection.Write("+OK ready\r\n");
      for (std::string line; !(line = connection.ReadLine()).empty();) {
        const std::string command = line.substr(0, 4);
        if (command == "RETR") read.push_back(line);
        const bool isRefused = command == "CAPA" || (command == "UIDL" && !hasNames);
        connection.Write(isRefused           ? "-ERR what?\r\n"
                         : command == "RETR" ? "+OK\r\n" + Ordinary + ".\r\n"
                         : command == "STAT" ? "+OK 2000000000 100\r\n"
                                             : "+OK\r\n");
        while (command == "UIDL" && hasNames && connection.Write(names)) continue; // without end
      }
    });
    const TBouncesResults results =
        Run({.ApplicationData = disk.Path(),
             .Accounts = {{{.Host = "127.0.0.1", .UserName = "me", .Password = "secret", .Port = server.Port()}, true}},
             .Silent = std::make_shared<TSilentServers>()});
    EXPECT_EQ(results.Error, "");
    EXPECT_EQ(results.Examined, 500);
    // Stops here if nothing was read, as the next line needs a first entry. That entry shows that
    // the newest mail is asked for first, even when the number is absurd.
    ASSERT_EQ(read.size(), 500u);
    EXPECT_EQ(read.front(), "RETR 2000000000\r\n");
  }
}

TEST_F(BounceCollection, KeepsWhatItFoundWhenItIsStopped) {
  TPopPeer peer;
  for (int i = 0; i < 3000; ++i) peer.AddMail(std::to_string(i), Bounce("a" + std::to_string(i) + "@c.example"));
  TBouncesResults results;
  bool ended = false;
  // Doesn't use Run, because it also needs OnProgress to cancel the job as soon as more than ten
  // mails are done.
  job = DownloadBounces(
      jobs, {.BlacklistsFolder = disk / "lists/", .Accounts = {{Setup(peer), true}}},
      {.OnEnd =
           [&](TBouncesResults &result) {
             results = result;
             ended = true;
           },
       .OnProgress = [](int64_t done, int64_t, const std::string &, bool &cancel) { cancel = done > 10; }});
  ASSERT_TRUE(WaitUntil([&] { return ended; }));
  EXPECT_EQ(results.Error, Loc("qsBounceUserAbort"));
  EXPECT_LT(results.Found, 3000);
  // The number reported and the rows saved have to agree, however far the job got before it
  // noticed the cancellation.
  EXPECT_EQ(Rows().size(), static_cast<size_t>(results.Found));
  // Nothing is deleted after a cancellation, although the account asks for it. The mails can be
  // collected again, and their rows are known by then.
  EXPECT_EQ(peer.Count(), 3000);
}

TEST_F(BounceCollection, ABrokenConnectionLosesNothing) {
  // The second message breaks off.
  TScriptedServer server([this](TScriptedServer::TConnection &connection, int) {
    connection.Write("+OK ready\r\n");
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      if (line.starts_with("CAPA")) connection.Write("-ERR\r\n");
      else if (line.starts_with("STAT")) connection.Write("+OK 2 300\r\n");
      else if (line.starts_with("RETR 1")) connection.Write("+OK\r\n" + Bounce("lost@c.example") + ".\r\n");
      else if (line.starts_with("RETR")) return (void)connection.Write("+OK\r\nFrom: MAILER");
      else connection.Write("+OK\r\n");
    }
  });
  const TBouncesResults results =
      Run({.Accounts = {
               {{.Host = "127.0.0.1", .UserName = "me", .Password = "secret", .TimeOut = 2000, .Port = server.Port()},
                true}}});
  // The break is reported as an error, but the first bounce was complete and has to be on the list
  // all the same.
  EXPECT_NE(results.Error, "");
  EXPECT_EQ(results.Found, 1);
  EXPECT_THAT(Rows(), ElementsAre("lost@c.example|¤POP¤|"));
}
