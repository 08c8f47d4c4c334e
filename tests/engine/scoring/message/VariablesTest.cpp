/*
 * Checks the text that TParsedMsg gives for its rule variables against a table of expected values.
 * The fixture builds a dictionary from ShopSections, loads ShopMessage, adds a virus result and
 * parses the words, in that order and anew for each test. Values() then asks for one variable
 * through SetRegexFields, the same call that rules use, and joins the answer into one string. The
 * last test builds its own message, without a dictionary, to reach the limit on links.
 */
#include "Dictionary.h"
#include "ShopMessage.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <cstdlib>
#include <gmock/gmock.h>

namespace {

// Joins the values with |, so that us-ascii and utf-8 become us-ascii|utf-8 and their order is
// tested too. No value and one empty value both give an empty string, so an empty entry in the
// table doesn't tell them apart. The name matters for header fields, which share one id.
std::string Values(TParsedMsg &message, int32_t id, TBlock name = {}) {
  TBlockList values;
  message.SetRegexFields(id, name, &values);
  std::string text;
  // The separator depends on whether text is still empty, so empty values at the front leave no |
  // behind.
  for (const TBlock value : values) text.append(text.empty() ? "" : "|").append(value.View());
  return text;
}

// clang-format off: a table reads best as it stands
constexpr std::pair<std::string_view, std::string_view> ShopValues[] = {
    {"Id", "01c72d83$387c89c0$0100a8c0@pc"},
    {"Bound", "----=_NextPart_000_0001_01C72D8B.995C1000"},
    {"Url", "http://www.shop.example/a/buy.html?id=7|https://shop.example/|cheap.com"},
    {"Img", "http://img.shop.example/p/pic.gif"},
    {"Cid", "01c72d83$43836a00$0100a8c0@pc"},
    {"FromDom", "shop.example"},
    {"Subject", "New prices at cheap.com"},
    {"Html", "/HT/HD/TI/MT/ST/hd/BO,bgc=#FFFFFF/CM/P/TX/p/P/TX/p/TA/TR/TD,al=#c/FT,col=#FFFFFF/TX/ft/A/TX/a/A/IM,src/a/"
             "IM,cid/NO/td/tr/ta/P/TX/p/P/TX/p/bo/ht"},
    {"Table", "TX/TA/TR/TD/TX/IM/IM/td/tr/ta/TX"},
    {"Class", "big"},
    {"Name", "generator|top"},
    {"From", "\"John Smith\" <JohnSmith@shop.example>"},
    {"Generator", "Shop Editor"},
    {"AdnFrom", "\"mL mL\" <W0W1@L.example>"},
    {"Charset", "us-ascii|utf-8"},
    {"Domain", "cheap.com|shop.example"},
    {"Content",
     "\r\nName: Ann\r\nPhone: 01 42 68 53 00 \r\n Buy now !%IMG%! !%CID%!\r\nJohnSmith@shop.example\r\nBest regards"},
    {"FirstLine", "Name: Ann"},
    {"LastLine", "Best regards"},
    {"Mailer", "Shop Mail 2"},
    {"ContentType", "multipart/mixed; boundary=\"----=_NextPart_000_0001_01C72D8B.995C1000\""},
    {"MimeType", "multipart/mixed"},
    {"Multipart", "mixed"},
    {"Tags", "EBPHFAf"},
    {"Host", "www.shop.example|shop.example|cheap.com"},
    {"HttpHost", "www.shop.example|shop.example"},
    {"List", ""},
    {"Filename", "logo.png|ann-2007.pdf|song.mp3|all.zip"},
    {"Received", "(qmail 123 invoked by uid 1); 1 Jan 2007 09:00:12 -0000|from mx.shop.example [192.0.2.7] by "
                 "mail.home.example with ESMTP id A1B2 for <ann@home.example>; Mon, 1 Jan 2007 10:00:09 +0100|from "
                 "pc.shop.example [10.1.2.3] by mx.shop.example with SMTP id C3D4; Mon, 1 Jan 2007 10:00:05 +0100"},
    {"AdnRec", "(qmail NUM by NUM);DATE|from host [IP] by host with esmtp id for <@>;DATE|from host [IP] by host with "
               "smtp id;DATE"},
    {"Rcvd", "from pc.shop.example [10.1.2.3] by mx.shop.example with SMTP id C3D4; Mon, 1 Jan 2007 10:00:05 +0100"},
    {"AdnRcvd", "from host [IP] by host with smtp id;DATE"},
    {"Labo", "from mx.shop.example [192.0.2.7] by mail.home.example with ESMTP id A1B2 for <ann@home.example>; Mon, 1 "
             "Jan 2007 10:00:09 +0100"},
    {"AdnLabo", "from host [IP] by host with esmtp id for <@>;DATE"},
    {"AdnId", "xxxxxxxx$xxxxxxxx$xxxxxxxx"},
    {"AdnCid", "xxxxxxxx$xxxxxxxx$xxxxxxxx@ll"},
    {"AdnBound", "----=_nextpart_ddd_dddd_hhhhhhhh.hhhhhhhh"},
    {"AdnHtml", "/HT/HEAD"},
    {"AdnTable", "TX/TA/TR/TD/TX/IM/IM/td/tr/ta/TX"},
    {"AdnText", "ec:aec:dddddeal!%u%!!%u%!e@ecl"},
    {"Unsub", "mailto:out@shop.example|http://shop.example/out"},
    {"XSpamStatus", "No"},
    {"Thid", "AcctgZZcIgABAgMEBQaBBwgJCgsMDQ=="},
    {"AdnThid", "01C72D81965C2200-0102030405068107-08090A0B0C0D-"},
    {"ById", "C3D4"},
    {"AdnById", "hhhh"},
    {"Addr", "JohnSmith@shop.example"},
    {"Alias", "John Smith"},
    {"User", "JohnSmith"},
    {"UrlParam", "id=7"},
    {"Comments", "a remark"},
    {"Date", "Mon, 1 Jan 2007 10:00:00 +0100"},
    {"Agent", "Shop Agent"},
    {"To", "Ann Lee <ann@home.example>, bob@home.example"},
    {"Phone", "01 42 68 53 00"},
    {"adnRecip", "qsb=ccb,e#e/DUE"},
    {"Counts", "H3I2C1P6R3B4G1Z1A3"},
    {"AddrWords", "John|Smith"},
    {"http", "www.shop.example/a/buy.html?id=7"},
    {"HtmlTags", "<meta name=\"generator\" content=\"Shop Editor\">|<body bgcolor=\"#FFFFFF\">|<p class=\"big\" "
                 "id=\"top\">|<table border=\"0\">|<td align=\"center\">|<font color=\"#FFFFFF\">|<a "
                 "href=\"http://www.shop.example/a/buy.html?id=7\">|<a href=\"https://shop.example/\">|<img "
                 "src=\"http://img.shop.example/p/pic.gif\" width=\"10\" height=\"10\">|<img "
                 "src=\"cid:01c72d83$43836a00$0100a8c0@pc\">|<foo>"},
    {"Replyto", "Sales <JohnSmith@shop.example>"},
    {"Encoding", ""},
    {"Virus", "Drweb.Trojan.A|Ls.unknown 1"},
    {"ImgSize", "P100x050"},
    {"BadTag", "<foo>"},
    {"AdnUrl", "www.llll.example/l/lll.llll?ll=d|llll.example/|lllll.com"},
    {"AdnFilename", "llll.png|0-dddd.pdf|llll.lld|lll.lll"},
    {"TagParam", "body.bgcolor=#FFFFFF|table.border=0|td.align=center|font.color=#FFFFFF"},
    {"AdnTagParam", "body.bgcolor=#FFFFFF,table.border=0,td.align=center,font.color=#FFFFFF"},
    {"Emails", "JohnSmith@shop.example|bounce@shop.example"},
    {"AdnSubject", "aaa llllll ll lllll.lll"},
    {"Ole", "Produced By Shop"},
    {"UrlPath", "a/buy.html"},
    {"ImgPath", "p/pic.gif"},
    {"Ip", "10.1.2.3"},
    {"RcvdFrom", "pc.shop.example [10.1.2.3]"},
    {"AdnRcvdFrom", "l.l.l [i]"},
    {"RcvdBy", "mx.shop.example"},
    {"AdnRcvdBy", "l.l.l"},
    {"RcvdWith", "SMTP"},
    {"AdnRcvdWith", "SMTP"},
    {"Words",
     "New|prices|at|cheap.com|Name|Ann|Phone|01|42|68|53|00|Buy|now|JohnSmith@shop.example|Best|regards|John|Smith"},
    {"SpamType", "offer"},
    {"AdnDates", "2a01666cccf"},
    {"AdnLines", "###Mg"},
    {"LineWords", "2A2M2"},
    {"AdnTab", "S"},
    {"CharCounts", "C4000400000000103111111010200000112110010210011010010000000000000300160141001354202321011100000"},
    {"AdnCharCounts",
     "xx000x00000000x0xxxxxxx0x0x00000xxxxx00x0xx00xx0x00x0000000000000x00xx0xxx00xxxxx0xxxx0xxx00000"},
    {"Lines", "Name: Ann|Phone: 01 42 68 53 00 | Buy now !%IMG%! !%CID%!|JohnSmith@shop.example|Best regards"},
    {"ImgWeight", "0"},
    {"Hdr", "FPTKSDIXMY@m0==s?u"},
    {"Tokens", "name|phone"},
    {"AttExt", "png|pdf|mp3|exe"},
    {"Linktext", "Buy now|!%IMG%!|HttpInSubject"},
    {"Cc", "carl@home.example"},
    {"Invisible", "hidden words"},
    {"adnParts", "mthi???t0h0i0?0?0?0"},
    {"For", "ann@home.example"},
    {"Style", "p{color:red} "},
    {"AdnAttach", "PDF:4/Typ,Cat,Pag/FD!|MPEG1.0!Layer3!128!44100!JS Stereo!None!Original!NonCopyright"},
    {"PartMimeType", "multipart/mixed|text/plain|text/html|image/png|application/pdf|audio/mpeg|application/zip"},
    {"linkTags", " HSwFbUwa"},
    {"ImgFile", "pic.gif|01c72d83$43836a00$0100a8c0@pc"},
    {"ImgLink", "=pic.gif:"},
    {"Zip", "@all.zip:0a.exe"},
    {"AdnUrl2", "www.llll.example/l/lll.llll?ll=d:b?|llll.example/:??|lllll.com:?0"},
    {"Country", "US"},
    {"Profil", "US|Shop|Again"},
    {"ImgDomain", "shop.example"},
    {"UnsubText", ""},
    {"Sender", "John Smith"},
    {"AdnSize", "1"},
};
// clang-format on

class Variables : public testing::Test {
protected:
  void SetUp() override {
    // A local zone five hours behind UTC, while the message is dated +0100. A value worked out in
    // local time by mistake would then differ from the expected one, and the zone of the machine
    // doesn't matter. The 1 replaces a TZ that is already set.
    setenv("TZ", "EST5EDT", 1);
    message_.LoadFromBlock(ShopMessage, true);
    // Plays the part of a virus scanner. The variable Virus expects this result as "Ls.unknown 1",
    // after "Drweb.Trojan.A" from the X-Drweb field.
    message_.VirusState.Infected = true;
    message_.VirusState.VirusName = "unknown 1";
    // A step of its own that has to follow the load, since the words come from the message just
    // read.
    message_.ParseWords();
  }
  // The environment belongs to the whole process, so tests that run later would otherwise get this
  // zone too.
  void TearDown() override { unsetenv("TZ"); }

  // Declared before message_, which holds a pointer to it: members are built in this order and
  // destroyed in reverse, so the dictionary outlives the message.
  TLsDico dico_ = MakeDico(ShopSections);
  TParsedMsg message_{&dico_};
};

TEST_F(Variables, AllHaveTheirValues) {
  for (const auto &[name, expected] : ShopValues) EXPECT_EQ(Values(message_, GetVariableId(name)), expected) << name;
  // A negative id must give the same values as the positive one.
  EXPECT_EQ(Values(message_, -7), Values(message_, 7));
}

// The name after @ chooses the field. Without a prefix it is looked up in the header of the
// message, with text- or html- in the header of that body part, and All gives that part's whole
// header. A field that isn't there gives an empty string and no error.
TEST_F(Variables, HeaderFieldsByName) {
  const std::pair<std::string_view, std::string_view> fields[] = {
      {"@X-Mailer", "Shop Mail 2"},
      {"@text-Content-Type", "text/plain; charset=us-ascii"},
      {"@html-All", "Content-Type: text/html; charset=utf-8"},
      {"@Missing", ""},
  };
  // All four go through the one id HeaderFieldVariable, so here the name alone tells them apart.
  for (const auto &[name, expected] : fields) EXPECT_EQ(Values(message_, HeaderFieldVariable, name), expected) << name;
}

// Eleven links, one more than the lists take, so each of the three must stop at ten.
TEST(LinkShapes, StopAfterTen) {
  std::string text = "Subject: x\n\n";
  for (int i = 0; i < 11; ++i) text += "http://www.a" + std::to_string(i) + ".com/\n";
  TParsedMsg message;
  message.LoadFromBlock(text, true);
  EXPECT_EQ(message.UrlAdnList.size(), 10);
  EXPECT_EQ(message.UrlAdn2List.size(), 10);
  EXPECT_EQ(message.LinkDomains.Count(), 10);
  // So many links are written as + instead of a digit; the three links of the shop message give H3
  // in Counts.
  EXPECT_EQ(message.CountsAdn.substr(0, 2), "H+");
}

} // namespace
