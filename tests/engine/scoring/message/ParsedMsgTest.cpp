/*
 * Feeds short handmade mails to the message parser and compares its public fields with what a
 * reader would expect. A test loads a text or a file, which fills the header fields, the list of
 * servers and the body text, and then reads the results. Where the body is cleaned by patterns, a
 * small dictionary is compiled from text first and must outlive the message that points to it.
 * Several tests load one object again and again, so they also prove that nothing of the previous
 * mail remains. The last test bounds the processor time for mails built to be slow.
 */
#include "engine/scoring/message/ParsedMsg.h"
#include "Dictionary.h"
#include "base/Files.h"
#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The name is fixed, so a later run overwrites the file of an earlier one.
std::string TempFile(const std::string &name) { return std::filesystem::temp_directory_path() / name; }

// Copies the blocks, so that a list can be compared by content with a vector of strings.
std::vector<std::string> Strings(const TBlockList &list) {
  std::vector<std::string> strings;
  for (const TBlock block : list) strings.push_back(block.Str());
  return strings;
}

// ---- loading ----

TEST(Loading, KeepsTheBeginningOfLongMessages) {
  TParsedMsg message;
  const std::string header = "Subject: x\n\n";
  // The limit is 200 * 1024 = 204,800 bytes. The longer mail comes first, so the second one, which
  // fits exactly, also proves that the mark is taken back.
  for (const size_t size : {300'000U, 204'800U}) {
    message.LoadFromBlock(header + std::string(size - header.size(), 'x'), false);
    EXPECT_EQ(message.MsgStream.size(), 204'800);
    EXPECT_EQ(message.Truncated, size > 204'800) << size;
  }
}

TEST(Loading, TellsWhereTheBodyBegins) {
  // The offset counts the empty line as header. First case: 5 bytes for "A: b", 11 for the subject
  // and 1 for the empty line make 17. With two bytes per line break it is 6 + 12 + 2 = 20.
  const struct {
    std::string_view Message;
    int32_t Body;
  } cases[] = {
      {"A: b\nSubject: x\n\nbody", 17},
      {"A: b\r\nSubject: x\r\n\r\nbody", 20},
      {"\r\nReceived: b\r\nSubject: x\r\n\r\nbody", 29}, // blanks in front of the header belong to it
  };
  for (const bool headerOnly : {false, true})
    for (const auto &c : cases) {
      TParsedMsg message;
      // Reading the header alone must find the same border as reading the whole mail.
      message.HeaderOnly = headerOnly;
      message.LoadFromBlock(c.Message, true);
      EXPECT_EQ(message.Subject.View(), "x");
      EXPECT_EQ(message.GetHeaderLength(), c.Body) << headerOnly << c.Message;
    }
}

TEST(Loading, OfAFile) {
  const std::string path = TempFile("message.eml");
  WriteFile(path, "Subject: " + std::string(1'014, 'x') + "\n\nbody"); // the empty line lies across the first kilobyte
  TParsedMsg message;
  message.HeaderOnly = true;
  EXPECT_TRUE(message.LoadFromFile(path, true));
  EXPECT_EQ(message.Subject.Len, 1'014);
  // 9 bytes of name and 1,014 of text make 1,023, so the first line feed is the last byte of the
  // first kilobyte and the second one opens the next. The stored header ends before both.
  EXPECT_EQ(message.MsgStream.size(), 1'023);
  // After a failed load the object must not show the file or the hits of the mail before.
  EXPECT_FALSE(message.LoadFromFile(path + ".missing", true));
  EXPECT_EQ(message.FileName, "");
  EXPECT_EQ(message.HeaderHits, 0);
}

TEST(Loading, TakesFieldsFromOutlookAndLeavesItsTextAlone) {
  TParsedMsg message;
  message.LoadFromBlock("Subject: old\nFrom: a@b.example\n\nbody", true);
  // The copy is taken before the call and shows whether the parser wrote into the text of its
  // caller. The subject is folded, and its line break with the blank must shrink to one blank.
  const std::string header = "Subject: a\r\n long one\r\nFrom: c@d.example\r\n\r\n", copy = header;
  message.LoadOutlookData(header);
  EXPECT_EQ(header, copy);
  EXPECT_EQ(message.Subject.View(), "a long one");
  EXPECT_EQ(message.FromBox.Address.View(), "c@d.example");
  // The body comes from the first load, as the separate header replaces fields only.
  EXPECT_EQ(message.BodyText.View(), "body");
}

// ---- fields ----

TEST(Fields, RepeatedOnesAndParameters) {
  TParsedMsg message;
  message.LoadFromBlock("Date: 1\nSubject: first\nDate: 2\nSubject: second\n"
                        "Content-Type: multipart/mixed; boundary=\"abc\"\n\n",
                        true);
  // Repeated fields are settled differently: the last date counts, but the first subject.
  EXPECT_EQ(message.DateBlock.View(), "2");
  EXPECT_EQ(message.Subject.View(), "first");
  EXPECT_EQ(message.Boundary.View(), "abc");
}

TEST(Fields, SubjectLosesTagsOfFilters) {
  // Brackets alone are not enough: "[Info]" stays because it names no filter. A tag that is never
  // closed takes the rest of its word with it, and then nothing is left.
  const std::pair<std::string_view, std::string_view> subjects[] = {
      {"[SPAM] *** Hello", "Hello"},    {"[Info] Hello", "[Info] Hello"},
      {"(***) :-(( Hello", "Hello"},    {"SPAM: Buy now", "Buy now"},
      {"**SPAM** Hello", "Hello"},      {"{virus} [bulk] Hello", "Hello"},
      {"No spam here", "No spam here"}, {"[SPAM", ""}, // a first word that says so
  };
  for (const auto &[subject, expected] : subjects) {
    // The block is shortened in place, so each case starts with a fresh one.
    TBlock text = subject;
    TParsedMsg::CleanSubjectTag(text);
    EXPECT_EQ(text.View(), expected) << subject;
  }
}

TEST(Fields, SavedSubjectCountsOnlyWhereTheSubjectAgrees) {
  const std::string text(300, 'x');
  // The saved subject is believed if it equals the present one behind a known tag. "pills" is
  // merely the end of another sentence and is refused. A saved text of 256 characters may be the
  // beginning of a longer subject, in which case the full one is taken.
  const struct {
    std::string Saved, Subject, Expected;
  } cases[] = {
      {"Hello", "[SPAM] Hello", "Hello"},
      {"Meeting", "Buy pills", "Buy pills"},
      {"pills", "Buy no spam pills", "Buy no spam pills"},
      {text.substr(0, 256), "[SPAM] " + text, text},
      {"Hello", "[Werbung] Hello", "[Werbung] Hello"},
  };
  TParsedMsg message;
  for (const auto &c : cases) {
    message.LoadFromBlock("X-SPAM-SUBJECT: " + c.Saved + "\nSubject: " + c.Subject + "\n\n", true);
    EXPECT_EQ(message.Subject.View(), c.Expected);
  }
  TBlock value;
  // Still reads the last mail of the loop. Its tag is unknown to the parser, but once named by the
  // caller it comes off.
  EXPECT_TRUE(message.ReadUntaggedSubject(value, "[Werbung]"));
  EXPECT_EQ(value.View(), "Hello");
}

// ---- the way of a message ----

TEST(Hops, SkipRemarksOfServers) {
  TParsedMsg message;
  // The servers stand with the newest on top, so the first hop is the lowest line. The qmail line
  // names no sending server and must not count as the newest. Without a Date field the time of the
  // first hop stands in for it.
  message.LoadFromBlock(
      "Received: (qmail 1 invoked by uid 2); 1 Jan 2007 10:00:20 -0000\n"
      "Received: from b.example [192.0.2.2] by c.example for <me@c.example>; 1 Jan 2007 10:00:10 -0000\n"
      "Received: from a.example [192.0.2.1] by b.example for <old@b.example>; 1 Jan 2007 10:00:00 -0000\n"
      "Delivered-To: box@c.example\n\n",
      true);
  // Stops the test here, because the indexes below would otherwise reach past the list.
  ASSERT_EQ(message.ReceivedList.size(), 3);
  EXPECT_EQ(message.FirstHop, message.ReceivedList[2].get());
  EXPECT_EQ(message.SecondHop, message.ReceivedList[1].get());
  EXPECT_EQ(message.NewestReceived, message.ReceivedList[1].get());
  EXPECT_EQ(message.FirstHopIp.Text, "192.0.2.1");
  // The recipient named at the first hop wins over the Delivered-To field.
  EXPECT_EQ(message.DeliveredTo.View(), "old@b.example");
  EXPECT_EQ(message.FirstHopDate.UtcTime, message.MsgDate.UtcTime);
  // 10:00:10 less 10:00:00; the qmail line would have given 20.
  EXPECT_EQ(message.NewestRcvdDate.UtcTime - message.MsgDate.UtcTime, 10);
}

TEST(Identifiers, AddedByAServer) {
  // An identifier counts as added by a server if it is absent, if a remark says so, if it contains
  // the queue number Q77, or if its domain is that of the server. The last sign fails when the
  // sender lives in the same domain, and a foreign domain proves nothing.
  const struct {
    std::string_view Id, From;
    bool Added;
    std::string_view Block;
  } cases[] = {
      {"", "a@b.example", true, ""},
      {"<x1@home.example> (added by postmaster@home.example)", "a@b.example", true, "x1@home.example"},
      {"<x.Q77@any.test>", "a@b.example", true, "x.Q77@any.test"}, // the queue number of a server
      {"<x@relay.example>", "a@b.example", true, "x@relay.example"},
      {"<x@relay.example>", "a@relay.example", false, "x@relay.example"},
      {"<x@elsewhere.example>", "a@b.example", false, "x@elsewhere.example"},
  };
  for (const auto &c : cases) {
    TParsedMsg message;
    message.LoadFromBlock("Received: from a by relay.example id Q77; 1 Jan 2007 10:00:00 -0000\nFrom: " +
                              std::string(c.From) + "\nMessage-ID: " + std::string(c.Id) + "\n\n",
                          true);
    EXPECT_EQ(message.IdFromMta, c.Added) << c.Id;
    EXPECT_EQ(message.MsgIdBlock.View(), c.Block);
  }
}

// ---- texts ----

TEST(Body, LosesFootersOfVirusCheckers) {
  // A line of dashes or underscores opens a footer only if the text behind it speaks of viruses,
  // so the signature of Ann Smith stays. Two footers in a row both go, and a body that is nothing
  // but a footer becomes empty.
  const std::pair<std::string_view, std::string_view> texts[] = {
      {"Hello\n--\nNo virus found in this message.\n", "Hello"},
      {"Hello\n\n__\nChecked by X\nno virus\n--\nvirus free", "Hello"},
      {"Hello\n--\nAnn Smith\n", "Hello\n--\nAnn Smith"},
      {"--\nvirus", ""},
  };
  for (const auto &[text, expected] : texts) {
    TParsedMsg message;
    message.LoadFromBlock("Subject: x\n\n" + std::string(text), true);
    EXPECT_EQ(message.BodyText.View(), expected) << text;
  }
}

TEST(Body, LosesQuotedAnswers) {
  // The number in angle brackets is the weight of a hit. The pattern is bound to the beginning and
  // still has to match behind the dashes of a separator line.
  TLsDico dico = MakeDico("=== BodyAnswers: patterns\n<2>(?i)^original message\n"
                          "=== BodyUseless: patterns\n^scanned by\n=== BodyComment: patterns\nSent from my phone\n");
  // The first text holds two separators of weight 2, which makes 4, and is cut at the first one. A
  // dashed line that matches no pattern cuts nothing. The other two sections remove text without
  // adding weight.
  const struct {
    std::string_view Text, Expected;
    int32_t Weight;
  } cases[] = {
      {"Yes\n\n-----Original Message-----\nFrom: a\n---- Original message ----\nx", "Yes", 4},
      {"Yes\n---- other ----\nNo", "Yes\n---- other ----\nNo", 0},
      {"Yes\n--- \nscanned by X", "Yes", 0},
      {"Yes\nSent from my phone", "Yes", 0},
  };
  for (const auto &c : cases) {
    TParsedMsg message(&dico);
    message.LoadFromBlock("Subject: x\n\n" + std::string(c.Text), true);
    EXPECT_EQ(message.BodyText.View(), c.Expected) << c.Text;
    EXPECT_EQ(message.AnswerWeight, c.Weight) << c.Text;
  }
}

TEST(Body, OfHtmlThatIsAllAnswerStays) {
  TLsDico dico = MakeDico("=== BodyAnswers: patterns\n<2>(?i)^original message\n");
  TParsedMsg message(&dico);
  // The separator opens the text, so cutting there would leave nothing to judge. The answer is
  // noted, but the words stay.
  message.LoadFromBlock("Content-Type: text/html\n\n<p>-----Original Message-----</p>Hello", true);
  EXPECT_TRUE(message.AnswersRemoved);
  EXPECT_THAT(message.BodyText.Str(), HasSubstr("Hello"));
}

TEST(Body, LeadingFieldsAreTokens) {
  // A run of names with colons yields tokens in small letters and without hyphens, so "E-Mail"
  // becomes "email". A single field between empty lines is no run.
  const std::pair<std::string_view, std::vector<std::string>> texts[] = {
      {"Name: a\nE-Mail: b\nPhone: c\n\nHello", {"name", "email", "phone"}},
      {"Hello\nName: a\nMail: b", {}}, // a run at the end takes three
      {"Name: a\n\nMail: b\n\nHello", {}},
  };
  for (const auto &[text, tokens] : texts) {
    TParsedMsg message;
    message.LoadFromBlock("Subject: x\n\n" + std::string(text), true);
    EXPECT_EQ(Strings(message.Tokens), tokens) << text;
  }
}

// ---- the report ----

TEST(InfoFile, TellsWhatTheHeaderSays) {
  TParsedMsg message;
  // The subject hides an encoded line break followed by "From-Ip=1". Written as it is, it would
  // forge a line of the report, so both characters must come out as blanks.
  message.LoadFromBlock("Received: from a [192.0.2.1] by b; Mon, 1 Jan 2007 10:00:00 -0000\n"
                        "From: Ann <ann@a.example>\n"
                        "To: Bob <bob@b.example>, c@b.example, d@b.example\n"
                        "Subject: =?utf-8?Q?Hello=0D=0AFrom-Ip=3D1?=\n"
                        "Date: Mon, 1 Jan 2007 10:00:00 +0000\n"
                        "X-SPAM-SCORE: 7\n\nbody",
                        false);
  message.ParseHeader();
  const std::string path = TempFile("info.ini");
  message.SaveInfoFile(path);
  // Message is empty because the mail came from memory and not from a file. To-addr names the
  // first recipient only, while Recipients lists them all. The date goes through ttFormat here as
  // well, so the test doesn't fix its format.
  EXPECT_EQ(ReadFile(path), "[Antispam]\r\n"
                            "Message=\r\n"
                            "From=Ann <ann@a.example>\r\n"
                            "To=Bob <bob@b.example>, c@b.example, d@b.example\r\n"
                            "Subject=Hello  From-Ip=1\r\n"
                            "Date=Mon, 1 Jan 2007 10:00:00 +0000\r\n"
                            "From-Ip=192.0.2.1\r\n"
                            "From-addr=ann@a.example\r\n"
                            "From-name=Ann\r\n"
                            "To-addr=bob@b.example\r\n"
                            "To-name=Bob\r\n"
                            "MsgDate=" +
                                ttFormat(1167645600) +
                                "\r\n"
                                "X-SPAM-SCORE=7\r\n"
                                "Recipients=bob@b.example,c@b.example,d@b.example\r\n");
}

// ---- hostile mail ----

TEST(HostileMail, IsReadInMilliseconds) {
  // The sections give the search for answers, footers and phrases real patterns to try on the long
  // texts.
  TLsDico dico = MakeDico("=== BodyAnswers: patterns\n<2>(?i)^original message\n=== BodyUseless: patterns\n^scanned\n"
                          "=== Newsletters: phrases\nnewsletter\n=== HdrFieldNames: values\nsubject:S\n");
  // Stops just above 200,000 bytes. With the header added this stays below the 204,800 bytes that
  // are kept, so the parser works on the whole text.
  const auto repeat = [](std::string_view text) {
    std::string result;
    while (result.size() < 200'000) result += text;
    return result;
  };
  std::string links;
  // The running number makes each host different, so no link repeats an earlier one.
  for (int i = 0; links.size() < 200'000; ++i) links += "http://a" + std::to_string(i) + ".com/x\n";
  const std::string header = "From: Ann <ann@a.example>\nSubject: x\n\n";
  // Each text repeats something that starts a search: separators, links, addresses, tags, server
  // lines, fields, parts or objects of a document. Work that grows with the square of the length
  // would show at this size.
  const std::string messages[] = {
      header + repeat("----"),
      header + repeat("----\n"),
      header + repeat("---- x\n"),
      header + links,
      header + repeat("ann@example.com "),
      header + repeat("-- virus\n"),
      "Subject: " + repeat("[spam]") + "\n\n",
      "Subject: " + repeat("a.com ") + "\n\n",
      "To: " + repeat("Ann <a@b.example>, ") + "\n\n",
      repeat("Received: from a by b id c for <a@b.example>; 1 Jan 2007 10:00:00\n") + "Message-ID: <" +
          std::string(4'000, 'b') + "@a.b>\n\n",
      repeat("Subject: x\n") + "\n",
      "Content-Type: multipart/mixed; boundary=b\n\n" + repeat("--b\nContent-Id: <a>\nContent-Type: image/png\n\nx\n"),
      "Content-Type: application/pdf; name=a.pdf\n\n%PDF-1.4 " + repeat("1 0 obj /A "),
  };
  TParsedMsg message(&dico);
  for (const std::string &text : messages) {
    const std::clock_t start = std::clock(); // of the processor, whatever else the machine does
    message.LoadFromBlock(text, true);
    message.ParseWords();
    // Clock ticks times 1000 over ticks per second gives milliseconds.
    const long time = (std::clock() - start) * 1000 / CLOCKS_PER_SEC;
    EXPECT_LT(time, 300) << text.substr(0, 40);
    // Skipping as many bytes as the common header has shows the repeated part of the mails that
    // begin with it. All the texts are far longer than that, so the pointer stays inside.
    if (std::getenv("PRINT_TIMES")) printf("%5ld ms  %.30s %.20s\n", time, text.c_str(), text.c_str() + header.size());
  }
}

} // namespace
