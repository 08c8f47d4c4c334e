/*
 * Parses whole messages from literals and checks the parts, names, flags and decoded texts that
 * TBlockMsg finds in them. TParsed turns the line ends into CR LF, keeps the buffer and parses at
 * once; the tests then read the message directly or through Types and Contents. Containers don't
 * appear among the parts, and a message that isn't split is its own single part. Besides
 * well-formed mail the cases cover broken structures, the two profiles, reuse after Clear and
 * large inputs that have to be finished within a time limit.
 */
#include "engine/scoring/mime/BlockMsg.h"
#include "engine/blocks/BlockDecode.h"
#include <ctime>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

/// A message and the buffer that it is parsed in. "\n" in the text becomes CR LF.
struct TParsed {
  // The blocks of the message refer to this text, so it has to live as long as they are used.
  std::string buffer;
  TBlockMsg message;

  explicit TParsed(std::string_view text, TMimeProfile profile = ScoringMail) : message(profile) {
    for (char c : text) buffer += c == '\n' ? "\r\n" : std::string(1, c);
    message.Parse(buffer);
  }

  // A part without a Content-Type gives an empty string, not a default type.
  std::vector<std::string> Types() const {
    std::vector<std::string> types;
    for (TBlockPart *part : message.Parts) types.push_back(part->MimeType.Str());
    return types;
  }
  // Decoding is asked for here, part by part, after the parse; Body alone may still hold the
  // encoded form.
  std::vector<std::string> Contents() const {
    std::vector<std::string> contents;
    for (TBlockPart *part : message.Parts) contents.push_back(part->DecodeContent().Str());
    return contents;
  }
};

std::string Encoded(const std::string &data) {
  std::string text;
  StrBase64(data, true, Base64Chars, '=', text);
  return text;
}

// Of processor time: other programs on the machine don't count.
template <class TAction> double Milliseconds(TAction action) {
  const std::clock_t start = std::clock();
  action();
  return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

} // namespace

TEST(BlockMsg, PlainMessageIsItsOnlyPart) {
  TParsed p("Subject: hello\n again\nFrom: a@example.com\n\nThe text\n");
  EXPECT_EQ(p.message.TypeCode, mtNone);
  ASSERT_EQ(p.message.GetPartCount(), 1);
  EXPECT_EQ(p.message.GetPart(0), &p.message);
  // An index behind the last part gives null, so a caller can test the pointer instead of the
  // count.
  EXPECT_EQ(p.message.GetPart(1), nullptr);
  EXPECT_EQ(p.message.TextPart, &p.message);
  EXPECT_EQ(p.message.GetTextBlock().View(), "The text");
  EXPECT_EQ(p.message.FindHeaderValue("subject").View(), "hello again");
  // The header length includes the empty line, so the body starts right behind it.
  EXPECT_EQ(p.message.Header.Len, static_cast<int>(p.buffer.find("The")));
}

TEST(BlockMsg, PartsAreFlatAndInOrder) {
  // Delimiters match whatever their case (--IN) and with blanks behind them, but --outer is more
  // than the boundary out and stays text. The inner multipart is opened up in place, which puts
  // its two parts before the plain one.
  TParsed p("Content-Type: multipart/mixed; boundary=\"out\"\n\nThis is a multi-part message in MIME format\n\n"
            "--out\nContent-Type: multipart/related; boundary=in\n\n"
            "--IN\nContent-Type: text/html; charset=utf-8\nContent-Transfer-Encoding: quoted-printable\n\n"
            "<p>caf=C3=A9</p>\n\n--in  \nContent-Type: image/gif; name=\"=?utf-8?Q?caf=C3=A9.gif?=\"\n"
            "Content-Id: <pic@1>\nContent-Disposition: inline; filename=x.gif\nContent-Transfer-Encoding: base64\n\n" +
            Encoded("GIF89a\x40\x01\xF0" + std::string(20, '\0')) + "\n--in--\n\n--out\n\nplain\n--outer\n--out--\n");
  EXPECT_THAT(p.Types(), ElementsAre("text/html", "image/gif", ""));
  // The UTF-8 pair C3 A9 has become the single byte E9, so the texts are compared in Windows-1252.
  EXPECT_EQ(p.message.GetHtmlBlock().View(), "<p>caf\xE9</p>");
  EXPECT_EQ(p.message.GetPart(0)->BodyPos("caf"), 3);
  EXPECT_EQ(p.message.GetTextBlock().View(), "plain\r\n--outer");
  const TBlockPart &picture = *p.message.GetPart(1);
  // The Content-Disposition name is preferred to the encoded one in Content-Type.
  EXPECT_EQ(picture.FileName, "x.gif");
  EXPECT_EQ(picture.Extension.View(), "gif");
  EXPECT_EQ(picture.ContentId.View(), "pic@1");
  EXPECT_EQ(picture.ImageKind, "G");
  // A GIF stores its size after the six letters, low byte first: 40 01 is 0x0140 = 320, and F0
  // with the first of the added zeros is 240.
  EXPECT_EQ(picture.ImageWidth, 320);
  EXPECT_EQ(picture.ImageHeight, 240);
  EXPECT_EQ(picture.Flags, bpRelated | bpInline | bpBase64 | bpParsed | bpOpenEnd);
  EXPECT_THAT(p.message.Attachments, ElementsAre(&picture));
  EXPECT_EQ(p.message.Flags, bpParsed | bpMimePreamble | bpBareFileName);
  // Unlike Parts, this list includes the containers; the part without a type adds nothing.
  std::vector<std::string> types;
  for (TBlock type : p.message.ContentTypes) types.push_back(type.Str());
  EXPECT_THAT(types, ElementsAre("multipart/mixed", "multipart/related", "text/html", "image/gif"));
}

TEST(BlockMsg, EveryNameOfAnAttachmentCounts) {
  // The shown name comes from Content-Disposition if that has one, but the extensions of both
  // headers are kept, so a.exe still counts beside filename=plain. The form filename* goes before
  // filename. Numbered pieces are joined by number, not by position: *0 "a b" and *1 ".exe" give
  // "a b.exe".
  const struct {
    const char *Type, *Disposition, *Name, *Extensions;
  } table[] = {
      {"name=a.txt", "filename=b.exe", "b.exe", "exe,txt"},
      {"name=\"=?utf-8?Q?caf=C3=A9.scr?=\"", "x=1", "caf\xE9.scr", "scr"},
      {"x=1", "filename*=UTF-8''caf%C3%A9.exe; filename=a.txt", "caf\xE9.exe", "exe,txt"},
      {"x=1", "filename*1=\".exe\"; filename*0=\"a b\"", "a b.exe", "exe"},
      {"name*0*=iso-8859-1'fr'%E9; name*1*=%2Epif; name*2=f", "x=1", "\xE9.piff", "piff"},
      {"name=plain", "x=1", "plain", ""},
      {"name=a.exe", "filename=plain", "plain", "exe"},
  };
  for (const auto &row : table) {
    const std::string type = row.Type, disposition = row.Disposition;
    TParsed p("Content-Type: application/x; " + type + "\nContent-Disposition: attachment; " + disposition + "\n\n-");
    std::string extensions;
    for (const TBlock extension : p.message.Extensions) extensions += (extensions.empty() ? "" : ",") + extension.Str();
    EXPECT_EQ(p.message.FileName, row.Name) << row.Type << row.Disposition;
    EXPECT_EQ(extensions, row.Extensions) << row.Type << row.Disposition;
  }
}

TEST(BlockMsg, BoundariesThatAreWrittenOtherwise) {
  // The boundary holds a blank, which the first two rows write as %20 or split over two numbered
  // pieces.
  const std::string parts = "--x y\nContent-Type: text/plain\n\none\n--x y\nContent-Type: "
                            "message/delivery-status\n\nAction: failed\n--x y--\n";
  // With a wrong boundary a multipart/report is still split at the delimiter that is found, while
  // multipart/mixed is not.
  const std::pair<const char *, size_t> table[] = {
      {"multipart/mixed; boundary*=us-ascii''x%20y", 2},
      {"multipart/mixed; boundary*0=\"x\"; boundary*1=\" y\"", 2},
      {"multipart/report; boundary=other", 2}, // the one that is there
      {"multipart/mixed; boundary=other", 0},
  };
  for (const auto &[type, count] : table) {
    TParsed p("Content-Type: " + std::string(type) + "\n\n" + parts);
    // Without any split the message itself counts as one part, hence the minimum of 1.
    EXPECT_EQ(p.message.Parts.size(), std::max<size_t>(count, 1)) << type;
    // The first two rows are multipart/mixed and get the flag too, once their delivery-status part
    // is found.
    EXPECT_EQ(p.message.Has(bpReport), count == 2) << type;
  }
}

TEST(BlockMsg, TransferEncodingsWithAndWithoutAType) {
  // In the first text =3D is an equals sign, and an equals sign at a line end joins the lines or,
  // at the very end, vanishes. In the second, # announces three bytes and 86)C holds the values
  // 24, 22, 9 and 35, which make 97, 98 and 99: abc.
  const std::pair<const char *, const char *> table[] = {
      {"Content-Transfer-Encoding: quoted-printable\n\na=3Db=\nc=\n", "a=bc"},
      {"Content-Type: text/plain\nContent-Transfer-Encoding: x-uuencode\n\nbegin 644 a.txt\n#86)C\n`\nend\n", "abc"},
  };
  for (const auto &[text, content] : table) EXPECT_EQ(TParsed(text).Contents().front(), content) << text;
}

TEST(BlockMsg, BrokenStructures) {
  // A multipart that names no boundary can't be split, so it is treated as text and flagged.
  TParsed noBoundary("Content-Type: multipart/mixed\n\ntext\n");
  EXPECT_EQ(noBoundary.message.TypeCode, mtText);
  EXPECT_EQ(noBoundary.message.GetPartCount(), 1);
  EXPECT_TRUE(noBoundary.message.Has(bpBadStructure));

  // A boundary on a text type is used all the same if its delimiter occurs. The second part is
  // kept although nothing closes it.
  TParsed textWithBoundary(
      "Content-Type: text/plain; boundary=b\n\n--b\n\none\n--b\nContent-Type: text/plain\n\ntwo\n");
  EXPECT_TRUE(textWithBoundary.message.Has(bpBadStructure));
  EXPECT_THAT(textWithBoundary.Contents(), ElementsAre("one", "two"));

  // The delimiter stands where header lines are still expected; it ends the header, as the missing
  // empty line would have.
  TParsed headerWithoutEnd("Content-Type: multipart/mixed; boundary=b\n--b\n\none\n--b--\n");
  EXPECT_TRUE(headerWithoutEnd.message.Has(bpBadStructure));
  EXPECT_THAT(headerWithoutEnd.Contents(), ElementsAre("one"));

  // The boundary is never used in the body, so the type is given up and everything is read as
  // plain text.
  TParsed noParts("Content-Type: multipart/mixed; boundary=b\n\njust text\n");
  EXPECT_EQ(noParts.message.TypeCode, mtNone);
  EXPECT_EQ(noParts.message.GetTextBlock().View(), "just text");

  // The last piece has neither header fields nor a delimiter behind it and is dropped, but the
  // flag records that.
  TParsed leftOver("Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b\n\nleft over");
  EXPECT_TRUE(leftOver.message.Has(bpDroppedPart));
  EXPECT_THAT(leftOver.Contents(), ElementsAre("one"));

  TParsed alternatives("Content-Type: multipart/alternative; boundary=a\n\n--a\n"
                       "Content-Type: multipart/alternative; boundary=b\n\n--b\n\none\n--b--\n--a--\n");
  EXPECT_TRUE(alternatives.message.Has(bpNestedAlternative));
  EXPECT_THAT(alternatives.Contents(), ElementsAre("one"));

  // With two Content-Type fields the later one wins.
  TParsed twoTypes("Content-Type: text/html\nContent-Type: text/plain\n\n-");
  EXPECT_THAT(twoTypes.Types(), ElementsAre("text/plain"));
}

TEST(BlockMsg, TextThatIsHtml) {
  // The content decides against the declared type: the part counts as HTML and no longer as text.
  // The empty lines before the tag are not part of the block.
  TParsed p("Content-Type: text/plain\n\n\n<HTML>x</HTML>");
  EXPECT_EQ(p.message.TextPart, nullptr);
  EXPECT_EQ(p.message.GetHtmlBlock().View(), "<HTML>x</HTML>");
}

TEST(BlockMsg, HtmlWithoutAnythingToSeeIsLeftOut) {
  // Dots alone are nothing to see, so HtmlPart stays null and a reader falls back on the text
  // part.
  TParsed p("Content-Type: multipart/alternative; boundary=b\n\n--b\nContent-Type: text/plain\n\ntext\n"
            "--b\nContent-Type: text/html\n\n...\n--b--\n");
  EXPECT_EQ(p.message.HtmlPart, nullptr);
  EXPECT_EQ(p.message.GetTextBlock().View(), "text");
}

TEST(BlockMsg, ApplicationDataIsDecodedAsFarAsRulesLook) {
  // 3000 bytes are more than the 768 that other application data is decoded to; 768 bytes are 1024
  // characters of Base64. Archives and attached messages are needed whole, as the member names of
  // a zip may lie anywhere in it.
  const std::string data(3000, 'x');
  const struct {
    const char *name;
    size_t decoded;
  } cases[] = {{"a.bin", 768}, {"a.zip", 3000}, {"a.eml", 3000}};
  for (const auto &c : cases) {
    std::string header = std::string("Content-Type: application/x-data; name=\"") + c.name + "\"\n";
    TParsed p(header + "Content-Transfer-Encoding: base64\n\n" + Encoded(data));
    EXPECT_EQ(p.Contents().at(0), data.substr(0, c.decoded)) << c.name;
  }
}

TEST(BlockMsg, Attachments) {
  // A known start of the content decides even under the name a.dat, and LAME is found at offset 0,
  // 1 or 2. Without such a start the name decides for text, HTML and PDF, but the name a.mp3 alone
  // gives akNone.
  const struct {
    const char *name;
    std::string start;
    int kind;
  } cases[] = {
      {"a.dat", "PK\x03\x04\x14" + std::string(1, '\0'), akArchive},
      {"a.dat", "%PDF-1.4", akPdf},
      {"a.mp3", "xxLAME3.97", akMp3},
      {"a.mp3", "xLAME3.97", akMp3},
      {"a.mp3", "LAME3.97", akMp3},
      {"a.mp3", "", akNone},
      {"a.txt", "", akText},
      {"a.HTML", "", akHtml},
      {"a.pdf", "", akPdf},
  };
  for (const auto &c : cases) {
    std::string header =
        std::string("Content-Type: application/x-data\nContent-Disposition: attachment; filename=") + c.name;
    TParsed p(header + "\nContent-Transfer-Encoding: base64\n\n" + Encoded(c.start + "and other data"));
    EXPECT_EQ(p.message.Kind, c.kind) << c.name << ' ' << c.start;
    EXPECT_EQ(p.message.GetAttachmentCount(), 1);
  }
}

TEST(BlockMsg, UuencodedFiles) {
  TParsed file("Subject: x\n\nbegin 644 cat.txt\n#0V%T\n`\nend\n");
  EXPECT_EQ(file.message.FileNameBlock.View(), "cat.txt");
  EXPECT_TRUE(file.message.Has(bpAttachment));
  EXPECT_EQ(file.Contents().at(0).substr(0, 3), "Cat");

  // "begin here" has no file mode and remains text; the text ends before the real begin line.
  TParsed behindText("Subject: x\n\nLook,\nbegin here\nbegin 644 cat.txt\n#0V%T\n`\nend\n");
  EXPECT_FALSE(behindText.message.Has(bpAttachment));
  EXPECT_EQ(behindText.message.GetTextBlock().View(), "Look,\r\nbegin here");
}

TEST(BlockMsg, DeliveryReport) {
  // The first group of fields describes the report and the next one the recipient. The address is
  // taken without its rfc822 prefix, and status 5.2.2 means a full mailbox.
  TParsed p(
      "Content-Type: multipart/report; boundary=b\n\n--b\n\nsorry\n\n--b\nContent-Type: message/delivery-status\n\n"
      "Reporting-MTA: dns; mx\n\nFinal-Recipient: rfc822; anna@example.com\nAction: failed\nStatus: 5.2.2\n\n--b--\n");
  EXPECT_TRUE(p.message.Has(bpReport));
  EXPECT_EQ(p.message.Dsn.Recipient.View(), "anna@example.com");
  EXPECT_EQ(p.message.Dsn.State, dsMailboxFull);
}

TEST(BlockMsg, ReturnedMailProfile) {
  // The text names the attached file in double angle brackets, and that part becomes ReturnedPart
  // under the ReturnedMail profile.
  const std::string text = "Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain\n\n"
                           "It came back: <<message.txt>>\n\n--b\nContent-Type: text/plain; name=message.txt\n"
                           "Content-Transfer-Encoding: base64\n\nU3Vi\namVjdA==\n\n--b--\n";
  TParsed returned(text, ReturnedMail);
  EXPECT_EQ(returned.message.ReturnedPart, returned.message.GetPart(1));
  // This profile leaves the Base64 body as it came, line break included; DecodeContent has to cope
  // with the break.
  EXPECT_EQ(returned.message.GetPart(1)->Body.View(), "U3Vi\r\namVjdA==");
  EXPECT_EQ(returned.message.GetPart(1)->DecodeContent().View(), "Subject");
  TParsed scored(text);
  EXPECT_EQ(scored.message.ReturnedPart, nullptr);
  // The scoring profile takes the line break out of the body during the parse, before any content
  // is asked for.
  EXPECT_EQ(scored.message.GetPart(1)->Body.View(), "U3ViamVjdA==");
  EXPECT_EQ(scored.message.GetPart(1)->Kind, akText);
}

TEST(BlockMsg, IsReusedAfterClear) {
  TParsed p("Content-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b\n\ntwo\n--b--\n");
  // Written with CR LF because this text doesn't pass through TParsed.
  std::string other = "Subject: other\r\n\r\ntext";
  p.message.Parse(other);
  // A second Parse without Clear keeps the parts of the first message.
  EXPECT_EQ(p.message.GetPartCount(), 2) << "parsed twice without Clear";
  p.message.Clear();
  EXPECT_EQ(p.message.GetPartCount(), 0);
  p.message.Parse(other);
  EXPECT_THAT(p.Contents(), ElementsAre("text"));
}

TEST(BlockMsg, HostileMessagesEndSoon) {
  // Work that grows with the square of the length would take about 42 billion steps here, far
  // beyond the limit below.
  constexpr size_t largest = 204800;
  // Repeats the piece as long as the result stays within largest; TParsed may lengthen it again
  // with CR.
  auto filled = [](std::string text, std::string_view repeated) {
    while (text.size() + repeated.size() <= largest) text += repeated;
    return text;
  };
  // 10000 multiparts, each inside the one before and with its own boundary. One part must remain
  // that still reaches the end of the text.
  std::string nested;
  for (int i = 0; i < 10000; ++i)
    nested += "Content-Type: multipart/mixed; boundary=" + std::to_string(i) + "\n\n--" + std::to_string(i) + "\n";
  EXPECT_THAT(TParsed(nested + "\nthe end").Contents(), ElementsAre(testing::EndsWith("the end")));

  const std::string multipart = "Content-Type: multipart/mixed; boundary=b\n\n";
  // These inputs repeat what invites a new search or a new start: delimiters, nested containers
  // with the same boundary, header and folded lines, quotes left open, encoded words, begin lines
  // without a name, Base64 without valid characters and escapes that are never completed.
  const std::string texts[] = {
      nested + "\nthe end",
      filled(multipart, "--b\n\nx\n"),
      filled(multipart, "--b\nContent-Type: multipart/mixed; boundary=b\n\n"),
      filled("", "a:\n"),
      filled("Subject:" + std::string(50000, ' ') + "\n", " x\n"),
      filled("Content-Type: x", ";type=\""),
      filled("Content-Type: x; name=", "=?utf-8?Q?=41?= "),
      filled("a: b\n\n", "begin 9\n"),
      filled("Content-Type: text/plain\nContent-Transfer-Encoding: base64\n\n", "!?\n"),
      filled("Content-Type: text/plain; charset=iso-2022-jp\n\n", "\x1B$"),
  };
  for (const std::string &text : texts) {
    // The content is decoded inside the measured time as well, since parsing alone would leave
    // that work out.
    double time = Milliseconds([&text] {
      TParsed p(text);
      for (TBlockPart *part : p.message.Parts) part->DecodeContent();
    });
    EXPECT_LT(time, 500) << text.substr(0, 80);
  }
}
