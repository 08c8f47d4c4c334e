/*
 * Builds whole messages from small campaigns and compares their text. A campaign snapshot goes
 * into a builder, whose constructor already refuses files and addresses that mustn't leave; the
 * builder then fills in one recipient's values, or writes tags for a relay or a routing platform.
 * Most tests start from the same plain campaign and change what they need, often turning on
 * eight-bit bodies so that the expected HTML can be read without quoted-printable. Two foreign
 * readers check that the parts can be found again.
 */
#include "message/MsgBuilder.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "engine/blocks/BlockDecode.h"
#include "message/DataLines.h"
#include "message/LinkPlaces.h"
#include "message/ObjectCache.h"
#include "message/TextOfHtml.h"
#include "shared/Ciphers.h"
#include "shared/MessageProofs.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "support/TestFolders.h"
#include <cstdlib>
#include <gmime/gmime.h>
#include <gmock/gmock.h>
#include <unistd.h>

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// The name may contain folders, which are made first. TMPDIR must be set, since a null pointer
// can't become a string.
std::string TemporaryFile(const std::string &name, std::string_view content) {
  const std::string path = std::string(std::getenv("TMPDIR")) + "/" + name;
  ForcePath(FolderOf(path));
  WriteFile(path, content);
  return path;
}

// Values are given in this order. The name of the first column can be chosen, as the address is
// found by its kind.
TMessageColumns ColumnsWith(const std::string &email) {
  return {{email, ContentKind::Email},
          {"Prénom", ContentKind::FirstName},
          {"MD5", ContentKind::Md5},
          {"Nom_0", ContentKind::LastName}};
}

TMessageSnapshot Campaign() {
  TMessageSnapshot campaign;
  campaign.HeaderLines = {
      {"From", "Boutique <shop@x.fr>"}, {"To", " <{Email}>"}, {"Subject", "Bonjour {Prénom}"}, {"Mime-Version", "1.0"}};
  campaign.Text = "Bonjour {Prénom}, {inconnu}\r\n";
  campaign.Columns = ColumnsWith("Email");
  return campaign;
}

// Each call prepares a new builder, so changes made to the campaign in between take effect. The
// fields are views, and their strings must live until the call returns.
std::string Build(const TMessageSnapshot &campaign, std::vector<std::string_view> fields) {
  const TRecipient recipient{fields, 1};
  return TMsgBuilder(campaign).Text(&recipient);
}

struct TReadPart {
  std::string type, name, content;
  bool operator==(const TReadPart &) const = default;
};

// Lists the leaf parts of a message in their order, with decoded contents, as GMime sees them.
std::vector<TReadPart> ReadWithGMime(const std::string &file) {
  g_mime_init();
  GMimeStream *stream = g_mime_stream_file_open(file.c_str(), "rb", nullptr);
  GMimeParser *parser = g_mime_parser_new_with_stream(stream);
  GMimeMessage *message = g_mime_parser_construct_message(parser, nullptr);
  GMimePartIter *place = g_mime_part_iter_new(g_mime_message_get_mime_part(message));
  std::vector<TReadPart> parts;
  do {
    GMimeObject *part = g_mime_part_iter_get_current(place);
    // In a do loop, continue goes on to the condition, so a multipart is skipped and the iterator
    // still moves on.
    if (!GMIME_IS_PART(part)) continue;
    GMimeStream *content = g_mime_stream_mem_new();
    // Writing the wrapper out undoes the transfer encoding, so Base64 and quoted-printable parts
    // come back as their bytes.
    g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), content);
    const GByteArray *bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(content));
    const char *name = g_mime_part_get_filename(GMIME_PART(part));
    char *type = g_mime_content_type_get_mime_type(g_mime_object_get_content_type(part));
    // The bytes belong to the stream and are copied before it is released. The type is a string of
    // our own to free, the file name is not.
    parts.push_back({type, name ? name : "", std::string(reinterpret_cast<const char *>(bytes->data), bytes->len)});
    g_free(type);
    g_object_unref(content);
  } while (g_mime_part_iter_next(place));
  g_mime_part_iter_free(place);
  for (gpointer object : {gpointer(message), gpointer(parser), gpointer(stream)}) g_object_unref(object);
  return parts;
}

// The last name N is what most rules below ask for; the MD5 stays empty.
const std::vector<std::string_view> Zoe = {"zoe@x.fr", "Zoé", "", "N"};

} // namespace

// A recipient without a name is written as the bare address, without brackets. {inconnu} names no
// column and stands as it is, and the accent makes the subject an encoded word.
TEST(MsgBuilder, PlainTextMessage) {
  EXPECT_EQ(Build(Campaign(), Zoe), "From: \"Boutique\" <shop@x.fr>\r\n"
                                    "To: zoe@x.fr\r\n"
                                    "Subject: =?utf-8?Q?Bonjour_Zo=C3=A9?=\r\n"
                                    "Mime-Version: 1.0\r\n"
                                    "Content-Type: text/plain; charset=\"UTF-8\"\r\n"
                                    "Content-Transfer-Encoding: quoted-printable\r\n"
                                    "\r\n"
                                    "Bonjour Zo=C3=A9, {inconnu}\r\n");
}

TEST(MsgBuilder, OneTemplateInThreeModes) {
  auto campaign = Campaign();
  campaign.HeaderLines = {};
  campaign.Text = "{Prénom} {Nom_0} [é]";
  // Direct mode fills the fields in.
  EXPECT_THAT(Build(campaign, Zoe), testing::EndsWith("\r\nZo=C3=A9 N [=C3=A9]"));
  campaign.Mode = SendMode::Relay;
  campaign.Charset = "iso-8859-1";
  // A relay fills in the fields itself, so they keep their braces and the raw byte E9 of é, while
  // the same letter in the text is encoded as =E9.
  EXPECT_THAT(TMsgBuilder(campaign).Text(), testing::EndsWith("\r\n{Pr\xE9nom} {Nom_0} [=E9]"));
  campaign.Mode = SendMode::Routing;
  // For the routing platform fields stand in square brackets with their special bytes spelled out,
  // _E9 here and _C3_A9 in UTF-8. A bracket of the text itself is doubled, or it would open a tag.
  EXPECT_THAT(TMsgBuilder(campaign).Text(), testing::EndsWith("\r\n[Pr_E9nom] [Nom_0] [[=E9]"));
  campaign.Charset = "UTF-8";
  EXPECT_THAT(TMsgBuilder(campaign).Text(), testing::EndsWith("\r\n[Pr_C3_A9nom] [Nom_0] [[=C3=A9]"));
}

/// Web sites look for files by their UTF-8 names, and read queries in the charset of the page.
TEST(MsgBuilder, ValuesInPathsAreUtf8InEveryCharset) {
  auto campaign = Campaign();
  campaign.Charset = "iso-8859-1";
  campaign.HasHtml = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.EightBitBodies = true;
  // The same value is written in two ways: é is C3 A9 in the path, but the single byte E9 of the
  // page's charset behind the question mark.
  const std::string address = "http://a.fr/{Prénom}.png?n={Prénom}", sent = "http://a.fr/Zo%C3%A9.png?n=Zo%E9";
  campaign.Text = "What? " + address;
  campaign.Html = "<a href=\"" + address + "\">x</a><img src='" + address + "'>";
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message, HasSubstr("What? " + sent));
  EXPECT_THAT(message, HasSubstr("<a href=\"" + sent + "\">x</a><img src='" + sent + "'>"));

  // The tracking service puts the values where they stand.
  campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbUrl = "http://usb/?"};
  // Once the link is followed, its values go along as parameters. One field used twice needs two
  // of them, the first for the path and the second for the query.
  campaign.Links.AddTrackedLink(address, false);
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("&amp;Zo%C3%A9&amp;Zo%E9\">x</a>"));
  campaign.Mode = SendMode::Routing;
  // The tag with .2 is the query's value. The body is quoted-printable here, so = is written =3D.
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("http://a.fr/[lnk_Pr_E9nom].png?n=3D[lnk_Pr_E9nom.2]"))
      << "the platform gets a value for each";
}

TEST(MsgBuilder, LinksPixelAndSignatureStandWhereTheyBelong) {
  auto campaign = Campaign();
  campaign.HasHtml = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.HeaderLines.emplace_back("List-Unsubscribe", "{$List-Unsubscribe}");
  campaign.Html = "<html><body><a href=\"http://a.fr/?n={Prénom}\">x</a> <a href='http://b.fr/'>y</a></BODY></html>";
  campaign.Signature = {"<b>Shop</b>", "Bye, {Prénom}"};
  campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbUrl = "http://usb/?"};
  campaign.Links.TrackedLinksClear(true);
  campaign.Links.AddTrackedLink("http://a.fr/?n={Prénom}", true);
  campaign.EightBitBodies = true;
  // An MD5 has 16 bytes, which make 22 Base64 characters without padding; its plus sign is written
  // %2B for use in a link.
  const std::string md5 = "jAKgStjmOdR88e%2BFCwYgfg"; // of zoe@x.fr
  const std::string message = Build(campaign, Zoe);
  // The followed link has number 0 and the counting picture -1. Picture and signature are put
  // before the end of the body, which is found in capitals too, and the link that isn't registered
  // stays plain.
  EXPECT_THAT(message, HasSubstr("<a href=\"http://hit/?3&amp;CID&amp;0&amp;" + md5 +
                                 "&amp;Zo%C3%A9\">x</a> <a href='http://b.fr/'>y</a>"
                                 "<img src=\"http://hit/?3&amp;CID&amp;-1&amp;" +
                                 md5 +
                                 "\" border=\"0\" width=\"1\" height=\"1\">\r\n"
                                 "<b>Shop</b>\r\n</BODY></html>"));
  EXPECT_THAT(message, HasSubstr("\r\nBye, Zoé\r\n"));
  // The header has the same address as the link, but with bare ampersands, as it isn't HTML.
  EXPECT_THAT(message, HasSubstr("List-Unsubscribe: <http://hit/?3&CID&0&" + md5 + "&Zo%C3%A9>\r\n"));
  // Without an end of the body, picture and signature go to the end of the page. A preview has no
  // picture, as looking at it must not count as an opening.
  campaign.Html = "<p>no end";
  EXPECT_THAT(Build(campaign, Zoe), ContainsRegex("<p>no end<img src=[^>]*>\r\n<b>Shop</b>\r\n</HTML>"));
  campaign.Purpose = BuildPurpose::Preview;
  EXPECT_THAT(Build(campaign, Zoe), Not(HasSubstr("<img")));
}

TEST(MsgBuilder, TellsWhetherMessagesDiffer) {
  // IsPersonal decides whether one message will do for all. Dates, campaign variables, unknown
  // names and a name with blanks inside the braces are the same for everyone; a field counts
  // wherever it is filled in, also in scripts, styles and conditional comments, but not in a plain
  // comment.
  const struct {
    std::string_view header, text, html, signature;
    bool isPersonal;
  } cases[] = {
      {"all@x.fr", "{$date} {*TIME} {$mine}", "{$date} {unknown} { Prénom }", "Shop", false},
      {"{Email}", "", "", "", true},
      {"all@x.fr", "{prénom}", "", "", true},
      {"all@x.fr", "{$calclng}", "", "", true},
      {"all@x.fr", "{{Prénom}", "", "", true}, // the inner one is filled in
      {"all@x.fr", "{REF_offer}", "", "", true},
      {"all@x.fr", "", "<img alt='{Pr&eacute;nom}'>", "", true},
      {"all@x.fr", "", "<!-- {Prénom} -->", "", false},
      {"all@x.fr", "", "<!--[if mso]>{Prénom}<![endif]-->", "", true},
      {"all@x.fr", "", "<script>{Prénom}</script>", "", true},
      {"all@x.fr", "", "<style>p:after {content:'{Prénom}'}</style>", "", true},
      {"all@x.fr", "", "<p>News</p>", "Thank you, {Prénom}!", true},
  };
  for (const auto &[header, text, html, signature, isPersonal] : cases) {
    TMessageSnapshot campaign = Campaign();
    campaign.References = std::make_shared<TReferences>(TReferences{{{"Offer", {}}}});
    campaign.Language.Mode = DetectLanguage;
    // The message ID alone doesn't make a message personal, as it can be changed afterwards.
    campaign.HeaderLines = {{"To", std::string(header)}, {"Message-ID", "{$message-id}"}};
    campaign.Text = text;
    campaign.Html = html;
    campaign.HasHtml = !html.empty();
    if (!signature.empty()) campaign.Signature = {std::string(signature), std::string(signature)};
    EXPECT_EQ(TMsgBuilder(campaign).IsPersonal(), isPersonal) << header << text << html << signature;
  }
  // No field is used here; the counting picture alone makes the message differ.
  TMessageSnapshot tracked = Campaign();
  tracked.HeaderLines = {{"List-Unsubscribe", "{$List-Unsubscribe}"}};
  tracked.Text = "News";
  tracked.HasHtml = true;
  tracked.Purpose = BuildPurpose::Send;
  tracked.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbUrl = "http://usb/?"};
  EXPECT_TRUE(TMsgBuilder(tracked).IsPersonal()) << "each opening is counted";
}

TEST(MsgBuilder, OutlookReadsTheRecipientsValuesToo) {
  auto campaign = Campaign();
  campaign.HasHtml = true;
  campaign.EightBitBodies = true;
  campaign.HeaderLines = {{"Subject", "{Prénom}, our news"}};
  // Eva stands in two meta tags, a comment and the title. The first three are dropped and the
  // title is replaced by the recipient's subject, while fields in conditional comments are filled
  // in like the rest of the page.
  campaign.Html = "<meta name=author content=Eva><meta property=og:title content=Eva><!-- Eva: he never pays "
                  "--><title>Eva's</title>"
                  "<!--[if mso]><a href=\"http://a.fr/{Prénom}\">{Prénom}</a><![endif]-->"
                  "<!--[if !mso]><!-->{Prénom}<!--<![endif]-->";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("<!--[if mso]><a href=\"http://a.fr/Zo%C3%A9\">Zoé</a><![endif]-->"
                                              "<!--[if !mso]><!-->Zoé<!--<![endif]-->"));
  EXPECT_THAT(Build(campaign, Zoe), Not(HasSubstr("Eva"))) << "only the source shows it";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("<title>Zoé, our news</title>"));
}

TEST(MsgBuilder, MailProgramsMayUnsubscribeByAPost) {
  // One-click unsubscribing is announced only if the address that does it uses https: the hit
  // address for Service, the other one for ServiceConfirmed. The second row shows that https at
  // the wrong one doesn't count. A page of one's own gets the link, but not the announcement.
  const struct {
    UnsubscribeKind kind;
    std::string hitUrl, usbUrl;
    bool told;
  } cases[] = {{UnsubscribeKind::Service, "https://hit/?", "http://usb/?", true},
               {UnsubscribeKind::Service, "http://hit/?", "https://usb/?", false},
               {UnsubscribeKind::ServiceConfirmed, "http://hit/?", "https://usb/?", true},
               {UnsubscribeKind::Own, "https://hit/?", "https://usb/?", false}};
  for (const auto &[kind, hitUrl, usbUrl, told] : cases) {
    auto campaign = Campaign();
    campaign.HeaderLines.emplace_back("List-Unsubscribe", "{$List-Unsubscribe}");
    campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = hitUrl, .UsbUrl = usbUrl, .UsbKind = kind};
    // The header line is there from the start, but it is left out until a link is registered as
    // the one that unsubscribes.
    EXPECT_THAT(Build(campaign, Zoe), Not(HasSubstr("List-Unsubscribe"))) << "no link unsubscribes";
    campaign.Links.AddTrackedLink("http://a.fr/", true);
    const std::string message = Build(campaign, Zoe);
    EXPECT_THAT(message, HasSubstr("\r\nList-Unsubscribe: <http"));
    EXPECT_EQ(message.find("\r\nList-Unsubscribe-Post: List-Unsubscribe=One-Click\r\n") != std::string::npos, told);
  }
}

TEST(MsgBuilder, MissingFilesStopTheMessage) {
  // The constructor throws, so a missing file is known before any recipient is handled.
  auto campaign = Campaign();
  campaign.Attachments = {"/nowhere/price list.pdf"};
  EXPECT_THROW(TMsgBuilder{campaign}, EMissingFile);
  campaign.Attachments.clear();
  campaign.EmbeddedObjects = {"file:///nowhere/a.png"};
  EXPECT_THROW(TMsgBuilder{campaign}, EMissingFile);
  // An outside picture that was never fetched stays outside.
  campaign.EmbeddedObjects = {"http://a.fr/a.png"};
  campaign.HasHtml = true;
  campaign.Html = "<img src=\"http://a.fr/a.png\">";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("<img src=3D\"http://a.fr/a.png\">"));
}

TEST(MsgBuilder, OnlyTheCampaignsOwnFilesTravel) {
  // With a campaign folder set, attachments must lie in Attached and pictures in Html/Included or
  // the cache. Even the campaign's own preferences, or a picture given as an attachment, are
  // refused.
  auto campaign = Campaign();
  campaign.CampaignFolder = std::string(std::getenv("TMPDIR")) + "/campaign/";
  const std::string own = TemporaryFile("campaign/Attached/own.txt", "own"), secret = TemporaryFile("id_rsa", "secret");
  const std::string link = campaign.CampaignFolder + "Attached/link.txt",
                    settings = TemporaryFile("campaign/Preferences.ini", "Password=x"),
                    picture = TemporaryFile("campaign/Html/Included/a.png", "x");
  // The link lies in the right folder but leads out of it, so the check has to follow it. symlink
  // fails if the name is taken, which means that TMPDIR must be empty at the start.
  ASSERT_EQ(symlink(secret.c_str(), link.c_str()), 0);
  campaign.Attachments = {own};
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("own.txt"));
  for (const std::string &foreign : {secret, link, settings, picture}) {
    campaign.Attachments = {foreign};
    EXPECT_THROW(TMsgBuilder{campaign}, EForeignFile);
  }
  campaign.Attachments = {};
  // This file only serves to create the cache folder, which symlink wouldn't do.
  TemporaryFile("campaign/Html/Cache/ok", "x");
  ASSERT_EQ(symlink(secret.c_str(), (campaign.CampaignFolder + "Html/Cache/http___a.fr_a.png").c_str()), 0);
  // The outside picture is refused as well, since its cached copy is a link to the foreign file.
  for (const std::string &foreign :
       {FileUrl(secret), FileUrl(settings), FileUrl(own), std::string("http://a.fr/a.png")}) {
    campaign.EmbeddedObjects = {foreign};
    EXPECT_THROW(TMsgBuilder{campaign}, EForeignFile) << foreign;
  }
  campaign.EmbeddedObjects = {FileUrl(picture)};
  // Building is the check: it must not throw for a picture in its proper folder.
  TMsgBuilder{campaign};
}

TEST(MsgBuilder, NoAddressOfThisMachineLeaves) {
  auto campaign = Campaign();
  campaign.Purpose = BuildPurpose::Send;
  campaign.HasHtml = campaign.EightBitBodies = true;
  const std::string picture = FileUrl(TemporaryFile("a b.png", "x"));
  campaign.EmbeddedObjects = {picture};
  // The picture is named in a comment, a style, an attribute, an inline style, a srcset and a
  // conditional comment. Each of these has to become a cid or go; the last address is mere text
  // about another file and is allowed.
  campaign.Html = "<!-- saved from url=(0016)" + picture + " --><style>p{background:url(" + picture +
                  ")}</style><th background='" + picture + "' style='background:url(\"" + picture +
                  "\")'><img srcset='" + picture + " 2x'><!--[if mso]><v:fill src='" + picture +
                  "'><![endif]--><p>About file:///etc/nothing";
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(Replace(message, "file:///etc/nothing", ""), Not(HasSubstr("file:")));
  EXPECT_THAT(message, ContainsRegex("srcset='cid:[^ ]* 2x'><!--.if mso.><v:fill src='cid:[^']*'><!.endif.-->"));

  // These places are not turned into a cid: a link, a poster, running text, a path with a drive
  // letter, and a link that comes in by way of a conditional content. Sending stops rather than
  // passing them on.
  for (const std::string &html :
       {"<p>x<a class='y' href='" + picture + "'>", "<video poster='" + picture + "'>", "<p>" + picture + "</p>",
        std::string("<img src='C:\\Users\\eva\\a.png'>"), std::string("{ref_a}")}) {
    campaign.Html = html;
    campaign.References =
        std::make_shared<TReferences>(TReferences{{{"a", {{"1", "<a href='" + picture + "'>", false, {}}}}}});
    EXPECT_THROW(TMsgBuilder{campaign}, ELocalAddress) << html;
  }
  // A preview stays on this machine, so the same campaign can be built.
  campaign.Purpose = BuildPurpose::Preview;
  TMsgBuilder{campaign};
}

TEST(MsgBuilder, RemarksInThePageStayHere) {
  // What programs act on is kept and what only the author sees goes: descriptive meta tags,
  // comments even if they contain [if, remarks in styles, and the document properties inside a
  // conditional comment. The viewport tag and both forms of conditional comment stay whole.
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  const std::string heeded = "<meta name=viewport content='width=device-width'><!--[if mso]><b>1</b><![endif]-->"
                             "<!--[if !mso]><!--><i>2</i><!--<![endif]-->",
                    style = "a{margin:0/**/auto;background:url(http://x.fr/*/a.png)}b:after{content:'/*\\'*/'}";
  campaign.Html = "<meta name=Company content=SECRET><meta property='og:title' content=SECRET>" + heeded +
                  "<!-- ask him [if he pays] SECRET --><style>/* SECRET */" + Replace(style, "/**/", "/* SECRET */") +
                  "/* SECRET</style><!--[if gte mso 9]><xml><o:DocumentProperties><o:Author>SECRET</o:Author>"
                  "</o:DocumentProperties><o:AllowPNG/></xml><![endif]-->";
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message, Not(HasSubstr("SECRET")));
  EXPECT_THAT(message, HasSubstr(heeded + "<style>/**/" + style + "/**/</style>"));
  EXPECT_THAT(message, HasSubstr("<!--[if gte mso 9]><xml><o:AllowPNG/></xml><![endif]-->"));
}

TEST(MsgBuilder, PicturesOfContentsTravelToThoseWhoReadThem) {
  auto campaign = Campaign();
  campaign.Purpose = BuildPurpose::Send;
  campaign.HasHtml = true;
  campaign.CampaignFolder = std::string(std::getenv("TMPDIR")) + "/shown/";
  campaign.SharedFolders = {std::string(std::getenv("TMPDIR")) + "/sub/"};
  const std::string shop = FileUrl(TemporaryFile("sub/Html/Included/shop.png", "Portland")),
                    logo = FileUrl(TemporaryFile("sub/Html/Included/logo.png", "Logo")),
                    foreign = FileUrl(TemporaryFile("sub/secret.png", "secret"));
  campaign.Text = campaign.Html = "{ref_a}";
  campaign.Signature = {"<img src=\"" + logo + "\">", "a\\new\r\nb"};
  // The two rules exclude each other: Zoe with last name N gets the first content, everybody else
  // the second.
  const std::vector<TRegle> isZoe = {{true, "Nom_0", SeekKind::Equal, "N"}},
                            isOther = {{true, "Nom_0", SeekKind::NotEqual, "N"}};
  const auto contents = [&](const std::string &picture) {
    return std::make_shared<TReferences>(TReferences{
        {{"a", {{"1", "<b>Shop</b><img src='" + picture + "'>", false, isZoe}, {"2", "Site", false, isOther}}}}});
  };
  // The shop picture stands in the first content alone and the logo in the signature, so the first
  // belongs to some messages and the second to all.
  campaign.References = contents(shop);
  const std::string file = TemporaryFile("contents.eml", Build(campaign, Zoe)),
                    other = TemporaryFile("other.eml", Build(campaign, {"a@x.fr", "A", "", "B"}));
  const std::vector<TReadPart> parts = ReadWithGMime(file), otherParts = ReadWithGMime(other);
  // Zoe gets text, page, logo and shop picture; the other reader gets three parts, as the shop
  // picture isn't in his content. The backslash and line break of the signature come through
  // unchanged.
  ASSERT_EQ(parts.size(), 4u);
  EXPECT_EQ(parts[0].content, "Shop\r\na\\new\r\nb\r\n\r\n");
  EXPECT_THAT(parts[1].content, ContainsRegex("<b>Shop</b><img src='cid:[^']+'>.*<img src=.cid:"));
  EXPECT_EQ(parts[2], (TReadPart{"image/png", "logo.png", "Logo"}));
  EXPECT_EQ(parts[3], (TReadPart{"image/png", "shop.png", "Portland"}));
  ASSERT_EQ(otherParts.size(), 3u);
  EXPECT_EQ(otherParts[0].content, "Site\r\na\\new\r\nb\r\n\r\n");
  EXPECT_EQ(otherParts[2].content, "Logo");

  // This picture lies in the shared folder, but not among its included pictures, so it is refused
  // as a local address.
  campaign.References = contents(foreign);
  EXPECT_THROW(TMsgBuilder{campaign}, ELocalAddress);
  campaign.HasHtml = false;
  EXPECT_NO_THROW(TMsgBuilder{campaign}) << "a text takes no picture along";
}

TEST(MsgBuilder, WhatTheCharsetLacksIsAReferenceInHtml) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Charset = "iso-8859-1";
  // iso-8859-1 has é, which becomes the byte E9, but neither the curly quotes nor € nor Ł. These
  // are written as numbers, such as &#8364; for €, whether they come from the content or from the
  // recipient's value.
  campaign.References = std::make_shared<TReferences>(
      TReferences{{{"a", {{"1", "“10 €” é", false, {{true, "Email", SeekKind::Contains, "zoe"}}}}}}});
  campaign.Html = "<p>{ref_a} {Nom_0}</p>";
  EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", "Łukasz"}),
              HasSubstr("<p>&#8220;10 &#8364;&#8221; \xE9 &#321;ukasz</p>"));
}

TEST(MsgBuilder, ValuesInsideAddresses) {
  // What is escaped depends on where the field stands. A value that is the whole address keeps its
  // ? and &, with quotes and angle brackets coded so that it can't end the attribute. Behind ?u=
  // an & becomes %26 and # becomes %23, as they would cut the parameter short. A value that begins
  // with %! loses that mark and keeps its & as it is. In running text nothing changes.
  struct {
    const char *html, *value, *message;
  } const cases[] = {
      {"<a href=\"{Nom_0}\">", "http://a.fr/?x=1&y=\"><script>",
       "<a href=\"http://a.fr/?x=1&amp;y=%22%3E%3Cscript%3E\">"},
      {"<a href='http://b.fr/?u={Nom_0}&amp;v=1'>", "http://a.fr/?x=1&y=' z#",
       "<a href='http://b.fr/?u=http://a.fr/?x=1%26y=%27%20z%23&amp;v=1'>"},
      {"<a href='http://b.fr/{Nom_0}'>", "%!a/?x&y='", "<a href='http://b.fr/a/?x&y=%27'>"},
      {"<p>{Nom_0}", "http://a.fr/?x&y", "<p>http://a.fr/?x&y"},
  };
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  // In plain text too the address decides: {Email} is coded as part of the query, but stands
  // plainly behind the comma and blank that end the link.
  campaign.Text = "http://x.fr/?m={Email}&n={Nom_0}, {Email}\r\nmailto:a@x.fr?subject={Prénom}";
  for (const auto &[html, value, message] : cases) {
    campaign.Html = html;
    EXPECT_THAT(Build(campaign, {"zoe+news@x.fr", "", "", value}), HasSubstr(message));
  }
  EXPECT_THAT(Build(campaign, {"zoe+news@x.fr", "Zoé & Co", "", "a b"}),
              HasSubstr("http://x.fr/?m=zoe%2Bnews%40x.fr&n=a%20b, zoe+news@x.fr\r\n"
                        "mailto:a@x.fr?subject=Zo%C3%A9%20%26%20Co"));
}

TEST(MsgBuilder, APersonalLinkIsWholeInBothVersions) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Html = "<a href=\"{Nom_0}\">your page</a>";
  campaign.Text = "your page ( \"{Nom_0}\" )";
  // A complete address is taken over as it is, so %20 doesn't become %2520. One without a scheme
  // gets https, and its blank is coded. Both versions must lead to the same place; in HTML only
  // the ampersand differs.
  for (const auto &[value, address] :
       {std::pair<std::string, std::string>{"https://a.fr/r?id=1&n=Anna%20W#top", "https://a.fr/r?id=1&n=Anna%20W#top"},
        {"a.fr/my page", "https://a.fr/my%20page"}}) {
    const std::string message = Build(campaign, {"zoe@x.fr", "", "", value});
    EXPECT_THAT(message, HasSubstr("your page <" + address + ">"));
    EXPECT_THAT(message, HasSubstr("<a href=\"" + Replace(address, "&", "&amp;") + "\">"));
  }
}

TEST(MsgBuilder, ATextNamesAddressesAsItsReadersUseThem) {
  auto campaign = Campaign();
  // The form with brackets and quotes is how a link stands in the text version. A phone number is
  // decoded and shown, a script is dropped, and a mail address that repeats the words before it is
  // left out, in either case of letters. With a subject, or behind a longer address that merely
  // ends alike, it stays. Quotes around something that is no address are left alone.
  campaign.EightBitBodies = true;
  for (const auto &[written, read] :
       {std::pair<std::string, std::string>{"Call ( \"tel:+49%2030\" ).", "Call (+49 30)."},
        {"Go ( \"javascript:go()\" ).", "Go ."},
        {"To Zoe@x.fr ( \"mailto:zoe@x.fr\" ).", "To Zoe@x.fr."},
        {"To zoe@x.fr ( \"mailto:zoe@x.fr?subject=Hi\" ).", "To zoe@x.fr <mailto:zoe@x.fr?subject=Hi>."},
        {"To ann.zoe@x.fr ( \"mailto:zoe@x.fr\" ).", "To ann.zoe@x.fr <mailto:zoe@x.fr>."},
        {"Shop ( \"www.a.fr/x\" )", "Shop <www.a.fr/x>"},
        {"Size ( \"L\" )", "Size ( \"L\" )"},
        {"9⁹⁹", "9⁹⁹"}}) {
    campaign.Text = written;
    EXPECT_THAT(Build(campaign, Zoe), HasSubstr(read));
  }
  // The text is still that of the last row. This charset lacks the raised nine, so the power is
  // written with ^.
  campaign.Charset = "iso-8859-1";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("9^99"));
}

TEST(MsgBuilder, ATextForSomeNamesAddressesAsTheOthersDo) {
  auto campaign = Campaign();
  campaign.EightBitBodies = true;
  campaign.Text = "{ref_a}";
  // The content is HTML while the message is text, so its link has to be converted as the page's
  // own links are: &amp; becomes &, a phone number goes into brackets, and a value without a
  // scheme gets https.
  for (const auto &[address, read] :
       {std::pair<std::string, std::string>{"https://a.fr/?x=1&amp;y", "<https://a.fr/?x=1&y>"},
        {"tel:+49%2030", "(+49 30)"},
        {"{Nom_0}", "<https://b.fr/z>"},
        {"https://{Nom_0}", "<https://b.fr/z>"}}) {
    campaign.References = std::make_shared<TReferences>(TReferences{
        {{"a", {{"1", "<a href=\"" + address + "\">Shop</a>", false, {{true, "Nom_0", SeekKind::Contains, "b"}}}}}}});
    EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", "b.fr/z"}), HasSubstr("\r\n\r\nShop " + read)) << address;
  }
}

TEST(MsgBuilder, AValueMayBeAnAddressOrTheEndOfOne) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  // Behind a bare scheme the value is the address itself, and its own scheme wins, so https isn't
  // written behind http. In a path, p.php?id=5 is taken for a page with its query and left whole,
  // but Who?R&D has no parameter and is coded as a name. Behind ?go= the same page is coded
  // completely, being one parameter.
  const struct {
    std::string address, value, sent;
  } cases[] = {
      {"http://{Nom_0}", "a.fr/p?id=5&q=caf%C3%A9", "http://a.fr/p?id=5&q=caf%C3%A9"},
      {"http://{Nom_0}", "https://a.fr/p?5", "https://a.fr/p?5"},
      {"https://{Nom_0}", "a.fr/p?5", "https://a.fr/p?5"},
      {"https://a.fr/{Nom_0}", "p.php?id=5&copy=2", "https://a.fr/p.php?id=5&copy=2"},
      {"https://a.fr/{Nom_0}", "Who?R&D", "https://a.fr/Who%3FR%26D"},
      {"https://a.fr/?go={Nom_0}", "p.php?id=5&x=2", "https://a.fr/?go=p.php%3Fid%3D5%26x%3D2"},
  };
  for (const auto &[address, value, sent] : cases) {
    campaign.Html = "<a href=\"" + address + "\">x</a>";
    campaign.Text = "See " + address + "\r\n";
    const std::string message = Build(campaign, {"zoe@x.fr", "", "", value});
    EXPECT_THAT(message, HasSubstr("See " + sent + "\r\n"));
    // The sent address has its ampersands escaped in the page, or &copy would be read as a sign.
    EXPECT_THAT(message, HasSubstr("<a href=\"" + Replace(sent, "&", "&amp;") + "\">"));
  }
}

TEST(MsgBuilder, InAPageAValueIsTextUnlessItIsMarkupOnPurpose) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Text = campaign.Html = "({Nom_0})";
  // The last two columns have no kind of their own here; markup in Nom_0 can therefore count as
  // intended, unlike that in a name.
  campaign.Columns = {{"Email", ContentKind::Email}, {"Prénom", ContentKind::FirstName}, {"MD5"}, {"Nom_0"}};
  // Tags count as markup if they are known and make sense; a lone <B> at the end, unknown names,
  // scripts and forms become text. Accepted markup must not reach beyond its place: open tags are
  // closed, stray end tags dropped, and positions, negative margins, huge letters and handlers
  // removed. The script address is found though its s is written as a reference. &region gets
  // &amp;, since browsers would read &reg in it.
  for (const auto &[value, html] :
       {std::pair<std::string, std::string>{"Miller <Ltd> & <Sons", "Miller &lt;Ltd> & &lt;Sons"},
        {"<b>new</b><br>", "<b>new</b><br>"},
        {"<a href='http://a.fr'>x</a>", "<a href='http://a.fr'>x</a>"},
        {"Anna <B>", "Anna &lt;B>"},
        {"http://a.fr/?id=7&region=2&x=1", "http://a.fr/?id=7&amp;region=2&x=1"},
        {"Sport&centre &eacute;t&eacute;", "Sport&amp;centre &eacute;t&eacute;"},
        {"<!-- <script>x</script>", "&lt;!-- &lt;script>x&lt;/script>"},
        // What it does ends where it stands.
        {"<table style='position:absolute;top:0' height=2000><tr><td>x</td></tr></table>",
         "<table style=\"\"><tr><td>x</td></tr></table>"},
        {"<a href='http://a.fr'>x", "<a href='http://a.fr'>x</a>"},
        {"x</td></tr></table>", "x"},
        {"<b title=\"x>", "<b></b>"},
        {"<b onclick='x()' style=\"COLOR:red; margin:-9px; color:a&amp;#59 top:0; font-size:12px; "
         "font-size:900px\">x</b>",
         "<b style=\"color: red; font-size: 12px\">x</b>"},
        {"<a href='java&#115;cript:x()'>x</a>", "<a>x</a>"},
        {"<ul><li>a<li>b</li></ul><p>c<p>d</p>", "<ul><li>a<li>b</li></ul><p>c<p>d</p>"},
        {"<form action='http://a.fr'><input></form>", "&lt;form action='http://a.fr'>&lt;input>&lt;/form>"}}) {
    const std::string message = Build(campaign, {"zoe@x.fr", "", "", value});
    // The text version has the value unchanged, as nothing in it can act as a tag.
    EXPECT_THAT(message, HasSubstr("(" + value + ")")) << "the text version";
    EXPECT_THAT(message, HasSubstr("(" + html + ")"));
  }
}

/// Whoever fills in a form may type a picture, which would tell him who reads the message.
TEST(MsgBuilder, ANameHasNoMarkup) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Html = "({Prénom})";
  // The column has the kind of a first name, so even a well-formed picture becomes text. &copy=1
  // gets its ampersand escaped, while the reference for the colon stays and is merely shown.
  const std::string name = "Dora <img src=\"http&#58;//spy.example/1.gif\"> &copy=1";
  const std::string written = "Dora &lt;img src=\"http&#58;//spy.example/1.gif\"> ";
  EXPECT_THAT(Build(campaign, {"zoe@x.fr", name}), HasSubstr("(" + written + "&amp;copy=1)"));

  // In these modes the value travels in a data line beside the message, so it has to be escaped
  // there, before somebody else puts it into the page.
  for (const SendMode mode : {SendMode::Relay, SendMode::Routing}) { // others fill it in
    campaign.Mode = mode;
    TMsgBuilder builder(campaign);
    builder.Text();
    std::string line;
    const std::vector<std::string_view> fields{"zoe@x.fr", name};
    TDataLines(builder.Campaign(), builder.Usage(), '\t').Getline({fields, 1}, line);
    EXPECT_THAT(line, HasSubstr("Dora &lt;img src"));
  }
}

TEST(MsgBuilder, AValueStaysInItsAttribute) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  // Three places, three rules: a value that stands as an attribute of its own is taken as written,
  // one inside quotes has its quotes and > escaped so that it can't end them, and one in the text
  // needs neither.
  campaign.Html = "<td {Prénom}><img alt=\"For {Nom_0}\" src='a.gif'>{Nom_0}";
  EXPECT_THAT(
      Build(campaign, {"zoe@x.fr", "width=\"5\"", "", "Bar \"Sol\" > D'Or"}),
      HasSubstr("<td width=\"5\"><img alt=\"For Bar &quot;Sol&quot; &gt; D&#39;Or\" src='a.gif'>Bar \"Sol\" > D'Or"));
}

TEST(MsgBuilder, AValueStaysInAnAttributeWithoutQuotes) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  // Without quotes, the blank in the value would end the attribute and onclick would begin a new
  // one. Quotes are therefore put around the whole attribute, and = and brackets are coded inside
  // an address. {ab has no end, so it is no field and its tag stays as it is.
  campaign.Html = "<a title={Nom_0} href={Nom_0}>x</a><a href=https://a.fr/?n={Nom_0}>y</a><td width=5 class={ab>";
  EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", "a.fr onclick=x()"}),
              HasSubstr("<a title=\"a.fr onclick=x()\" href=\"a.fr onclick%3Dx%28%29\">x</a>"
                        "<a href=\"https://a.fr/?n=a.fr onclick%3Dx%28%29\">y</a><td width=5 class={ab>"));
  // The field stands in the second title, so the quotes have to go there and not to the first
  // attribute of that name.
  campaign.Html = "<p title=Hello title={Nom_0}>";
  EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", "a onclick=x()"}),
              HasSubstr("<p title=Hello title=\"a onclick=x()\">"))
      << "browsers heed the first one";
}

TEST(MsgBuilder, LongLinesLeaveEightBit) {
  auto campaign = Campaign();
  campaign.EightBitBodies = true;
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("8bit\r\n\r\nBonjour Zoé"));
  // A line may have 998 characters at most. This one name exceeds that, so the message changes to
  // quoted-printable, though the same campaign was 8bit for Zoe just before.
  const std::string name(1000, 'x');
  const std::string message = Build(campaign, {"zoe@x.fr", name, "", ""});
  EXPECT_THAT(message, HasSubstr("quoted-printable"));
  EXPECT_THAT(message, Not(HasSubstr("8bit")));
}

TEST(MsgBuilder, AConditionalContentIsOneValueOfAFollowedLink) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.Html = "<a href=\"http://a.fr/?o={ref_offer}&amp;n={Nom_0}\">x</a> {ref_offer}";
  campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?"};
  // The followed address has two fields, and the content is the first of them. It is filled in
  // with N, then coded as a whole: A&B#N becomes A%26B%23N, so its & and # can't be taken for
  // separators of the link.
  campaign.Links.AddTrackedLink("http://a.fr/?o={ref_offer}&n={Nom_0}", false);
  campaign.References = std::make_shared<TReferences>(
      TReferences{{{"offer", {{"1", "A&B#{Nom_0}", false, {{true, "Nom_0", SeekKind::Equal, "N"}}}}}}});
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("&amp;jAKgStjmOdR88e%2BFCwYgfg&amp;A%26B%23N&amp;N\">x</a> A&B#N"));
}

TEST(MsgBuilder, ContentsThatMultiplyEachOtherAreRefused) {
  auto campaign = Campaign();
  TReferences references;
  // Each content names the next one twice, so 40 steps would make 2 to the power of 40 texts,
  // about a million million. The constructor has to notice this instead of writing them out.
  for (int i = 0; i < 40; ++i) {
    const std::string next = "{ref_r" + std::to_string(i + 1) + "}";
    references.Items.push_back({"r" + std::to_string(i), {{"c", next + next, false, {}}}});
  }
  campaign.References = std::make_shared<TReferences>(references);
  campaign.Text = "{ref_r0}";
  EXPECT_THROW(TMsgBuilder{campaign}, ETovarelle);
}

TEST(MsgBuilder, ContentsThatNameEachOtherEnd) {
  auto campaign = Campaign();
  const std::vector<TRegle> always = {{true, "Nom_0", SeekKind::Equal, "N"}};
  // A content that comes up inside itself is left empty. {ref_a} gives A, then B from the other
  // content, nothing for the inner {ref_a}, and N; {REF_b} in the same way gives BAN.
  campaign.References = std::make_shared<TReferences>(
      TReferences{{{"a", {{"1", "A{ref_b}", false, always}}}, {"b", {{"1", "B{ref_a}{Nom_0}", false, always}}}}});
  campaign.Text = "{ref_a} {REF_b}";
  EXPECT_THAT(Build(campaign, Zoe), testing::EndsWith("\r\n\r\nABN BAN"));
}

TEST(MsgBuilder, StyleAddressesAndPicturesInside) {
  auto campaign = Campaign();
  const std::string picture = TemporaryFile("é logo.png", "PNG");
  const std::string address = FileUrl(picture);
  campaign.HasHtml = true;
  campaign.EmbeddedObjects = {address};
  // Both places get the cid of the picture, and everything around the address stays: the single
  // quotes, the capitals of SRC and the other rules of the style.
  campaign.Html =
      "<style>p{color:red;background-image: url('" + address + "');margin:0}</style><img SRC='" + address + "' alt=x>";
  campaign.EightBitBodies = true;
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message,
              ContainsRegex("<style>p\\{color:red;background-image: url\\('cid:[0-9A-F]{32}@[^']*'\\);margin:0}</style>"
                            "<img SRC='cid:[0-9A-F]{32}@[^']*' alt=x>"));
  EXPECT_THAT(message, HasSubstr("UE5H")); // the picture's bytes
  EXPECT_THAT(message, HasSubstr("Content-Type: image/png;"));
}

TEST(MsgBuilder, TwoOtherReadersFindEveryPart) {
  auto campaign = Campaign();
  // The length has to be given, since the bytes contain a zero. The second name is too long for
  // one header line and has characters beyond ASCII, so it tests how parameters are split and
  // encoded.
  const std::string logo("\x89PNG\r\n\0\xFF", 8), longName = "Prix d'été" + std::string(80, 'x') + " – 2.pdf";
  campaign.HasHtml = true;
  campaign.EmbeddedObjects = {FileUrl(TemporaryFile("logo.png", logo))};
  campaign.Attachments = {TemporaryFile("Prix d'été.pdf", std::string(100, 'p')), TemporaryFile(longName, "p")};
  // The page ends with a line that holds a single dot, which ends a message in SMTP; it must come
  // back from the readers unchanged.
  campaign.Html =
      "<body><img src=\"" + campaign.EmbeddedObjects[0] + "\">" + std::string(200, 'x') + " {Prénom} </body>\r\n.\r\n";
  const std::string file = TemporaryFile("message.eml", Build(campaign, Zoe));
  // The script reports a difference by its exit status, and only 0 passes.
  EXPECT_EQ(std::system(("python3 '" + TestData("read_message.py") + "' '" + file + "'").c_str()), 0);

  const auto parts = ReadWithGMime(file);
  ASSERT_EQ(parts.size(), 5u);
  EXPECT_EQ(parts[0], (TReadPart{"text/plain", "",
                                 "Bonjour Zoé, {inconnu}\r\n\r\n"})); // an empty line stands before each boundary
  EXPECT_THAT(parts[1].content, testing::EndsWith(std::string(200, 'x') + " Zoé </body>\r\n.\r\n\r\n"));
  EXPECT_EQ(parts[2], (TReadPart{"image/png", "logo.png", logo}));
  EXPECT_EQ(parts[3], (TReadPart{"application/pdf", "Prix d'été.pdf", std::string(100, 'p')}));
  EXPECT_EQ(parts[4], (TReadPart{"application/pdf", longName, "p"}));
}

TEST(MsgBuilder, HeadersWithoutAValueAreLeftOut) {
  auto campaign = Campaign();
  // From and Subject consist of fields that are all empty here, so the lines go completely instead
  // of leaving an empty header or a pair of brackets.
  campaign.HeaderLines = {{"From", "{Prénom} <{Nom_0}>"}, {"To", " <{Email}>"}, {"Subject", "{Prénom}"}};
  EXPECT_THAT(Build(campaign, {"a@x.fr", "", "", ""}), testing::StartsWith("To: a@x.fr\r\nContent-Type: text/plain;"));
}

TEST(MsgBuilder, AListAndACharsetFromElsewhere) {
  auto campaign = Campaign();
  // Written as it stands, this charset would end its line and add a Bcc. A name of that kind is
  // replaced by UTF-8.
  campaign.Charset = "x\"\r\nBcc: all@x.fr\r\nX: \"";
  // {Email} is still filled in although the column is now called Adresse, because its kind says
  // what it holds.
  campaign.Columns = ColumnsWith("Adresse");
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message, HasSubstr("To: zoe@x.fr\r\n"));
  EXPECT_THAT(message, HasSubstr("charset=\"UTF-8\"\r\n"));
  EXPECT_THAT(message, Not(HasSubstr("Bcc")));
}

TEST(MsgBuilder, UnsubscribingByMailWhenLinksAreNotFollowed) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Purpose = BuildPurpose::Send;
  // Following is active but suspended, so the placeholder link can't lead to the service and
  // becomes a mail to the administrator instead. It is recognised with the slash that the
  // registered address lacks.
  campaign.Tracking = {.Active = true, .Suspended = true, .UsbAdmin = "adm@x.fr"};
  campaign.Links.AddTrackedLink("http://YourUnsubscribeLink", true);
  campaign.Html = "<a href=\"http://YourUnsubscribeLink/\">x</a>";
  EXPECT_THAT(Build(campaign, Zoe),
              ContainsRegex("<a href=\"mailto:adm@x.fr.subject=[^ \"]+&amp;body=[^ \"]+\">x</a></HTML>"));
}

/// Mail programs write from any address that their person has.
TEST(MsgBuilder, TheMailToUnsubscribeProvesWhoseItIs) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.CompanyKey = "key";
  campaign.Tracking = {.Active = false, .UsbAdmin = "adm@x.fr"};
  // The others were taken out of somebody's mailbox, one by way of an office program.
  for (const std::string reader : {"", "&amp;body=qsUSBMailtoBody%20(20250101.old@x.fr)",
                                   "&amp;body=%71sUSBMailtoBody%20%2820250101.old@x.fr%29"}) {
    campaign.Html = "<a href=\"" + MailToUnsubscribe("adm@x.fr") + reader + "\">x</a>";
    // The text version gets the same link, with bare ampersands. In the third form %71 is q and
    // %28 and %29 are brackets, so an old reader's body has to be found in coded form too.
    campaign.Text = "Bye: " + MailToUnsubscribe("adm@x.fr") + Replace(reader, "&amp;", "&") + "\r\n";
    const std::string message = Build(campaign, Zoe);
    const size_t link = message.find("<a href=\"mailto:adm@x.fr"), text = message.find("Bye: mailto:");
    ASSERT_NE(link, message.npos);
    ASSERT_NE(text, message.npos);
    // The text part comes before the page, so it reaches from its own link to the page's. Headers,
    // page and text must each carry a proof.
    for (const std::string &place :
         {message.substr(0, message.find("\r\n\r\n")), message.substr(link), message.substr(text, link - text)}) {
      const std::vector<std::string> ids = QuotedMessageIds(place.substr(place.find("mailto:")));
      ASSERT_FALSE(ids.empty());
      // One matching key among several is enough, and the proof belongs to the address by its MD5
      // in small letters.
      EXPECT_TRUE(IsProven(ids[0], {"other", "key"}, lowercaseStringToMd5("zoe@x.fr")));
    }
    // A doubled bracket would be the rest of an old body that was cut off too early.
    EXPECT_THAT(message, AllOf(Not(HasSubstr("old@x.fr")), Not(HasSubstr("))"))));
  }
}

TEST(MsgBuilder, TheTextVersionUnsubscribesByTheLinkOfTheHtml) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.Tracking = {
      .Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbKind = UnsubscribeKind::Service};
  campaign.Links.AddTrackedLink("http://YourUnsubscribeLink", true);
  campaign.Html = "<a href=\"http://YourUnsubscribeLink/\">x</a>";
  // The placeholder is found both bare and as a converted link with a slash, and both turn into
  // the followed link.
  for (const char *written : {"Bye: http://YourUnsubscribeLink", "Bye: ( \"http://YourUnsubscribeLink/\" )"}) {
    campaign.Text = written;
    const std::string message = Build(campaign, Zoe);
    EXPECT_THAT(message, ContainsRegex("Bye: <http://hit/.3&CID&[^ ;]*zoe@x.fr[^ ;]*>")) << written;
    EXPECT_THAT(message, Not(HasSubstr("YourUnsubscribeLink")));
  }
}

TEST(MsgBuilder, TheTextVersionUnsubscribesByTheOwnPageAsTheHtmlDoes) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbKind = UnsubscribeKind::Own};
  campaign.Links.AddTrackedLink("https://a.eg/bye?who={Email}", true);
  const std::string link = "<a href=\"https://a.eg/bye?who={Email}\">Bye</a>";
  // The converted link matches the one in the page and is followed like it; the longer address
  // behind it merely begins alike and only has its field filled in.
  campaign.Text = "Bye ( \"https://a.eg/bye?who={Email}\" ) https://a.eg/bye?who={Email}&more";
  campaign.Html = link;
  EXPECT_THAT(Build(campaign, Zoe), ContainsRegex("Bye <http://hit/.3&CID&[^ ]*zoe%40x.fr> https://a.eg/bye.who=zoe"));
  // Two links of the page now share the address, so the text can't tell which is meant and keeps
  // the plain address.
  campaign.Html = link + "<a href=\"https://a.eg/bye?who={Email}\">Shop</a>";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("Bye <https://a.eg/bye?who=zoe")) << "one of them is no unsubscribe link";
}

TEST(MsgBuilder, ATextForSomeUnsubscribesAsThePageDoes) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.References =
      std::make_shared<TReferences>(TReferences{{{"Bye",
                                                  {{"Todos",
                                                    "<a href=\"http://YourUnsubscribeLink/\">Baja</a>",
                                                    false,
                                                    {{true, "Nom_0", SeekKind::Equal, "N"}}}}}}});
  campaign.Links.AddTrackedLink("http://YourUnsubscribeLink", true);
  campaign.Html = campaign.Text = "{ref_Bye}";
  campaign.Signature = {"<a href='http://YourUnsubscribeLink'>x</a>", "x http://YourUnsubscribeLink"};
  campaign.Tracking = {.Active = true,
                       .CampaignId = "CID",
                       .HitUrl = "http://hit/?",
                       .UsbKind = UnsubscribeKind::Service,
                       .UsbAdmin = "us@x.fr"};
  // The first turn expects links to the service, the second, with following switched off at the
  // end of the loop, mails to the administrator. The placeholder comes from the content as well as
  // the signature, and neither it nor any brace may be left.
  for (const char *address : {"http://hit/.3&[^\" ]*CID&[^\" ]*zoe@x.fr", "mailto:us@x.fr.subject="}) {
    const std::string message = Build(campaign, Zoe);
    EXPECT_THAT(message, ContainsRegex(std::string("href=\"") + address));
    EXPECT_THAT(message, Not(testing::AnyOf(HasSubstr("YourUnsubscribeLink"), HasSubstr("{"))));
    campaign.Tracking.Active = false;
  }
}

TEST(MsgBuilder, BoundariesDiffer) {
  auto campaign = Campaign();
  campaign.HasHtml = true;
  campaign.Signature.emplace();
  campaign.BoundaryFirstLength = campaign.BoundarySecondLength = -1; // three digits are left
  // With so few digits, two boundaries drawn without regard to each other would be likely to
  // coincide somewhere in 3000 messages.
  for (int i = 0; i < 3000; ++i) {
    const std::string message = TMsgBuilder(campaign).Text();
    const size_t first = message.find("boundary=\""), second = message.find("boundary=\"", first + 1);
    // A nested part with the boundary of the outer one would end that one too early, and readers
    // would lose the parts behind it.
    ASSERT_NE(message.substr(first, 50), message.substr(second, 50));
  }
}

TEST(MsgBuilder, MergeTagsOfTheRoutingPlatform) {
  auto campaign = Campaign();
  campaign.Mode = SendMode::Routing;
  campaign.Columns = ColumnsWith("Adresse");
  // Each content is written between an opening and a closing tag made of the names of reference
  // and content, with é as _C3_A9 and a blank as _20. The second content names its own reference,
  // which is dropped and leaves the exclamation mark.
  campaign.References = std::make_shared<TReferences>(
      TReferences{{{"été", {{"Grand prix", "[{Nom_0}]", false, {}}, {"b", "{ref_été}!", false, {}}}}}});
  campaign.HeaderLines = {{"To", "{Prénom} <{Adresse}>"}, {"Subject", "[Promo] {Prénom}"}, {"X-Mailer", "x"}};
  // A field in an address gets a tag with lnk_, one in another attribute or in text a plain one;
  // the brackets with a quote count as an address. Comments, PHP and unknown names stay, except
  // that a bracket is doubled. The campaign variable x has no value and leaves nothing.
  campaign.Text = "{REF_été} {N} {$calclng} {unknown[} <!-- {Nom_0} --> <?php {Nom_0} ?> <a "
                  "href=\"http://a.fr/?{Nom_0}&{Adresse}\" title='{Nom_0}'>"
                  "f( \"{md5}\") {*x} {$webcopydatanum}";
  TMsgBuilder builder(campaign);
  const std::string message = builder.Text();
  EXPECT_THAT(
      message,
      testing::StartsWith(
          "To: =?utf-8?Q?[Pr_C3_A9nom]?= <[Email]>\r\nSubject: =?utf-8?Q?[[Promo=5D_[Pr_C3_A9nom]?=\r\nContent-Type"));
  // Soft line breaks of quoted-printable are taken out first, as they may fall inside a tag.
  EXPECT_THAT(Replace(message, "=\r\n", ""),
              testing::EndsWith("\r\n\r\n[REF__C3_A9t_C3_A9_Grand_20prix][[[Nom_0]][/"
                                "REF__C3_A9t_C3_A9_Grand_20prix][REF__C3_A9t_C3_A9_b]![/REF__C3_A9t_C3_A9_b]"
                                " {N} [Lnk_calclng] {unknown[[} <!-- {Nom_0} --> <?php {Nom_0} ?> <a "
                                "href=3D\"http://a.fr/?[lnk_Nom_0]&[lnk_Adresse]\" title=3D'[Nom_0]'>"
                                "f( \"[lnk_md5]\")  [webcopydatanum]"));
  // The usage tells which values the platform needs besides the message, sorted without regard to
  // case. Fields in links are listed apart, as they need another coding. The address is called
  // Email among the used fields, though its column is Adresse, and the name from the list among
  // the links.
  const auto &usage = builder.Usage();
  EXPECT_THAT(usage.UsedFields, testing::ElementsAre("$calclng", "Email", "Nom_0", "Prénom", "REF_été"));
  EXPECT_THAT(usage.LinkFields, testing::ElementsAre("Adresse", "md5", "Nom_0"));
  EXPECT_THAT(usage.HeaderFields, testing::ElementsAre("Email", "Prénom"));
  EXPECT_THAT(usage.UsedRefs, testing::ElementsAre("REF_été"));
  EXPECT_THAT(usage.GlobalVariables, testing::ElementsAre("x"));
}

TEST(MsgBuilder, WhatTheRelayGets) {
  auto campaign = Campaign();
  campaign.CampaignFolder = std::string(std::getenv("TMPDIR")) + "/relay/";
  campaign.Mode = SendMode::Relay;
  campaign.Purpose = BuildPurpose::Send;
  campaign.HasHtml = campaign.EightBitBodies = true;
  // Counting openings is off, so no picture is added and the end of the page can be compared
  // exactly.
  campaign.Tracking = {.Active = true, .OpenTracking = false, .CampaignId = "CID"};
  campaign.Links.AddTrackedLink("http://a.fr/é", false);
  campaign.Html = "<a href=\"http://a.fr/é\">¤ {Prénom}</a>\n";
  campaign.HeaderLines = {{"Subject", "Bonjour {Nom_0}"}};
  campaign.Attachments = {TemporaryFile("relay/Attached/é.txt", "x")};
  const std::string message = TMsgBuilder(campaign).Text();
  // The relay fills in and encodes for itself, so subject and file name stay readable. A followed
  // link is put between marks made of the single byte A4, with campaign, link number and address
  // parted by tabs; the ¤ of the page is two bytes in UTF-8.
  EXPECT_THAT(message, HasSubstr("Subject: Bonjour {Nom_0}\r\n"));
  EXPECT_THAT(message, HasSubstr("8bit\r\n\r\n<a href=\"\xA4TRK\xA4"
                                 "CID\t0\thttp://a.fr/é\xA4/TRK\xA4\">¤ {Prénom}</a>\r\n"));
  EXPECT_THAT(message, HasSubstr("filename=\"é.txt\""));
}

TEST(MsgBuilder, ConditionalContentsWithoutARow) {
  auto campaign = Campaign();
  const std::vector<TRegle> isN = {{true, "Nom_0", SeekKind::Equal, "N"}};
  // The second content has no rules, which means that it is shown to no real recipient rather than
  // to all: a last name of M gets an empty text.
  campaign.References =
      std::make_shared<TReferences>(TReferences{{{"a", {{"1", "A", false, isN}, {"2", "B", false, {}}}}}});
  campaign.Text = "{ref_a}";
  EXPECT_THAT(Build(campaign, Zoe), testing::EndsWith("\r\n\r\nA"));
  EXPECT_THAT(Build(campaign, {"a@x.fr", "", "", "M"}), testing::EndsWith("\r\n\r\n"));
  // A recipient without a number is a test address and sees all contents one after the other. The
  // other one has a number but no values; with the option the reference is kept for him instead of
  // being judged.
  const TRecipient testAddress{Zoe}, other{{}, 1};
  EXPECT_THAT(TMsgBuilder(campaign).Text(&testAddress), testing::EndsWith("\r\n\r\nAB"));
  EXPECT_THAT(TMsgBuilder(campaign, {.KeepHiddenReferences = true}).Text(&other), testing::EndsWith("\r\n\r\n{ref_a}"));
  campaign.Purpose = BuildPurpose::HeatPicture;
  EXPECT_THAT(Build(campaign, Zoe), testing::EndsWith("\r\n\r\n{ref_a}"));
}

/// As if the page had been written for each of them.
TEST(MsgBuilder, TheTextVersionHasATextForSomeWhereThePageHasIt) {
  auto campaign = Campaign();
  const std::vector<TRegle> isN = {{true, "Nom_0", SeekKind::Equal, "N"}};
  const std::string rows = "<tr><td>tea</td><td>3</td></tr><tr><td>oil</td><td>5</td></tr>",
                    points = "<ul><li>two</li><li>too</li></ul>", end = "</ul></li><li>three</li></ul><p>b</p>";
  const std::pair<std::string, std::string> cases[] = {
      {"<p>a</p><table>" + rows + "{ref_a}" + rows + "</table><p>b</p>", "<tr><td>bread</td><td>4</td></tr>"},
      {"<p>a</p><table>" + rows + "{ref_a}</table><p>b</p>", rows},
      {"<ul><li>one<ul><li>in</li>{ref_a}" + end, "<li>two</li><li>too</li>"},
      {"<ul><li>one<ul><li>{ref_a}</li><li>in</li>" + end, "two"},
      {"<ul><li>one{ref_a}</li><li>three</li></ul><p>b</p>", points},
      {"<p>a</p>{ref_a}<p>b</p>", "<p>one</p><p>two</p>"},
      {"<p>a</p>{ref_a}<p>b</p>", "<table>" + rows + "</table>"},
      {"<p>a</p>{ref_a}<p>b</p>", points}};
  // The expected text is made from a page into which the content was put beforehand, the built one
  // by putting the content into the finished text. Both must agree for the reader N and, with
  // nothing in its place, for M. Rows, list items and nested lists show that spacing and marks
  // depend on the surroundings.
  for (const auto &[html, text] : cases) {
    campaign.References = std::make_shared<TReferences>(TReferences{{{"a", {{"1", text, false, isN}}}}});
    campaign.Text = EditorHtml2Text(html, true);
    for (const auto &[name, own] : {std::pair("N", text), {"M", ""}})
      EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", name}),
                  testing::EndsWith("\r\n\r\n" + EditorHtml2Text(Replace(html, "{ref_a}", own), true)));
  }
}

TEST(MsgBuilder, ATextForSomeLeavesNothingOfItsBoxToTheOthers) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  const std::vector<TRegle> isN = {{true, "Nom_0", SeekKind::Equal, "N"}};
  const auto page = [&](const std::string &html, const std::string &text, const char *name) {
    campaign.References = std::make_shared<TReferences>(TReferences{{{"a", {{"1", text, false, isN}}}}});
    campaign.Html = "<body>" + html + "</body>";
    const std::string built = Build(campaign, {"zoe@x.fr", "", "", name});
    // The 6 skips the body tag itself, so what is compared is only the page between the tags.
    const size_t begin = built.find("<body>") + 6;
    return built.substr(begin, built.find("</body>") - begin);
  };
  const std::string row = "<tr><td>x</td></tr>", bar = "<p style=\"background: red\">";
  // The columns are the page, the content, and what a reader and a non-reader get. For
  // non-readers, boxes that held nothing else disappear: paragraph, list item, row or whole table.
  // A row crossed by a rowspan stays with an empty cell, or the rows below would shift. For
  // readers, content that can't stand in a paragraph turns it into a div with the same margins,
  // and loose rows or items get a table or list around them. A line that held only the content
  // goes together with its break.
  const struct {
    std::string html, text, read, others;
  } cases[] = {
      {"x" + bar + "<b>{ref_a}</b></p>", "Tea", "x" + bar + "<b>Tea</b></p>", "x"},
      {"<ul><li>x</li><li>{ref_a}</li></ul>", "Tea", "<ul><li>x</li><li>Tea</li></ul>", "<ul><li>x</li></ul>"},
      {"<table>" + row + "<tr><td bgcolor=red>{ref_a}</td><td>&nbsp;</td></tr></table>", "Tea",
       "<table>" + row + "<tr><td bgcolor=red>Tea</td><td>&nbsp;</td></tr></table>", "<table>" + row + "</table>"},
      {"<table><tr><td rowspan=2>x</td><td>y</td></tr><tr><td>{ref_a}</td></tr>" + row + "</table>", "Tea",
       "<table><tr><td rowspan=2>x</td><td>y</td></tr><tr><td>Tea</td></tr>" + row + "</table>",
       "<table><tr><td rowspan=2>x</td><td>y</td></tr><tr><td></td></tr>" + row + "</table>"},
      {"<table><tr><td><p>{ref_a}</p></td><td>x</td></tr></table>", "Tea",
       "<table><tr><td><p>Tea</p></td><td>x</td></tr></table>", "<table><tr><td></td><td>x</td></tr></table>"},
      {"<p style=\"color: red\">See <b>{ref_a}</b> now</p>", "<p>this</p><ul><li>Tea</ul><p>or",
       "<div style=\"margin-top:1em;margin-bottom:1em;color: red\">See <b><p>this</p><ul><li>Tea</ul><p>or</b> "
       "now</div>",
       "<div style=\"margin-top:1em;margin-bottom:1em;color: red\">See  now</div>"},
      {"x<div>{ref_a}</div>", row, "x<div><table>" + row + "</table></div>", "x"},
      {"<p>See {ref_a}</p>", "<li>x</li>",
       "<div style=\"margin-top:1em;margin-bottom:1em\">See <ul><li>x</li></ul></div>",
       "<div style=\"margin-top:1em;margin-bottom:1em\">See </div>"},
      {"<ul><b>{ref_a}</b></ul>", "<li>x</li>", "<ul><b><li>x</li></b></ul>", ""},
      {"x<table>{ref_a}</table>", row, "x<table>" + row + "</table>", "x"},
      {"<p>{ref_a}<img src=\"https://a.fr/a.png\"></p>", "Tea", "<p>Tea<img src=\"https://a.fr/a.png\"></p>",
       "<p><img src=\"https://a.fr/a.png\"></p>"},
      {bar + "See {ref_a} now</p>", "<p>our <b>tea</b></p>\n<p class=x>or oil</p>",
       bar + "See <span>our <b>tea</b></span><br><br><span class=x>or oil</span> now</p>", bar + "See  now</p>"},
      {"<p>{ref_a}<br>one<br> <b>{ref_a}</b><br>two {ref_a}<br>three<b><br>{ref_a}</b><br>four</p>", "Tea",
       "<p>Tea<br>one<br> <b>Tea</b><br>two Tea<br>three<b><br>Tea</b><br>four</p>",
       "<p>one<br> two <br>three<br>four</p>"},
  };
  for (const auto &[html, text, read, others] : cases) {
    EXPECT_EQ(page(html, text, "N"), read);
    EXPECT_EQ(page(html, text, "M"), others);
  }
  campaign.HasHtml = false;
  // In plain text the content's line goes, and for a paragraph of its own one of the two empty
  // lines around it, so no gap is left.
  campaign.Text = "one\r\n\r\n{ref_a}\r\n\r\n- two\r\n{ref_a}\r\n- three";
  EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", "M"}), testing::EndsWith("\r\n\r\none\r\n\r\n- two\r\n- three"));
  campaign.References = std::make_shared<TReferences>(TReferences{{{"a", {{"1", "Tea", false, isN}}}}});
  EXPECT_THAT(Build(campaign, {"zoe@x.fr", "", "", "N"}),
              testing::EndsWith("\r\n\r\none\r\n\r\nTea\r\n\r\n- two\r\nTea\r\n- three"));
  campaign.HasHtml = true;
  campaign.Mode = SendMode::Routing;
  campaign.EightBitBodies = false;
  // The platform decides later who reads the content, so the tag has to open before the paragraph;
  // otherwise an empty paragraph would be left for the others.
  campaign.Html = "<p>{ref_a}</p>";
  EXPECT_THAT(TMsgBuilder(campaign).Text(), HasSubstr("[ref_a_1]<p>"));
}

TEST(MsgBuilder, AnotherMessageIdForAMessageThatIsTheSameForAll) {
  auto campaign = Campaign();
  campaign.Text = "Hello";
  campaign.HeaderLines = {{"Message-ID", "{$message-id}"}};
  for (const bool personal : {false, true}) {
    // The turn without fields comes first, since this text stays in the campaign.
    if (personal) campaign.Text = "{Prénom}";
    TMsgBuilder builder(campaign);
    TBuiltMessage message;
    const TRecipient recipient{Zoe, 1};
    builder.Substitute(&recipient, message);
    const std::string before = message.Text();
    // A message that is the same for all is built once and needs only a new ID for the next
    // recipient. A personal one is built anew with its own ID, so the call leaves it alone.
    builder.ChangeMessageID(message);
    EXPECT_EQ(message.Text() == before, personal);
  }
}

TEST(MsgBuilder, FilesOfAnySizeGoThrough) {
  auto campaign = Campaign();
  campaign.Mode = SendMode::Routing;
  const std::string folder = std::string(std::getenv("TMPDIR")) + "/";
  // A full Base64 line of 76 characters takes 57 bytes, so 56, 57 and 58 lie around the end of a
  // line. The next size is 933,888 bytes, a whole number of lines, and the last one isn't.
  for (const size_t size :
       {size_t(0), size_t(1), size_t(56), size_t(57), size_t(58), size_t(57 * 16 * 1024), size_t(3'000'000)}) {
    const std::string file = TemporaryFile("!QV1", std::string(size, 'r'));
    TMsgBuilder builder(campaign, {.RecipientsFile = file});
    const std::string message = builder.Text();
    // The size is reported without the text and has to agree with it, line breaks and encoding
    // included; file and text must be equal as well.
    EXPECT_EQ(builder.Size(), static_cast<int64_t>(message.size()));
    builder.SaveToFile(folder + "message.eml");
    EXPECT_EQ(ReadFile(folder + "message.eml"), message);
    EXPECT_EQ(TBuiltMessage::OfFile(folder + "message.eml").Text(), message);
    EXPECT_THAT(message, HasSubstr("Content-Type: application/octet-stream;\r\n\tname=\"Recipients.txt\"\r\n"));
    // The attachment's body begins behind the first empty line after its file name. Base64 has no
    // hyphens, so the next line that starts with two of them is the boundary.
    const size_t start = message.find("\r\n\r\n", message.find("filename=")) + 4, end = message.find("\r\n--", start);
    std::string bytes;
    StrUnBase64(message.substr(start, end - start), bytes);
    EXPECT_EQ(bytes, std::string(size, 'r'));
  }
}

TEST(MsgBuilder, MailProgramsLearnWhatKindAPictureIs) {
  auto campaign = Campaign();
  campaign.CampaignFolder = std::string(std::getenv("TMPDIR")) + "/kinds/";
  campaign.HasHtml = true;
  // The address has no extension that tells the kind. It is taken from the first bytes of the
  // cached copy, and the part is called 7.gif so that programs that go by the name know it too.
  TemporaryFile("kinds/Html/Cache/" + TObjectCache::NameOf("http://a.fr/photo/7"), "GIF89a");
  campaign.EmbeddedObjects = {"http://a.fr/photo/7"};
  campaign.Html = "<img src='http://a.fr/photo/7'>";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("Content-Type: image/gif;\r\n\tname=\"7.gif\""));
}

TEST(MsgBuilder, ASignatureStandsInTheColumnOfItsNewsletter) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Signature = {"<b>Shop</b>", "Shop"};
  // A column is a centred box of fixed width: a table within a centred cell, or a div with a
  // greatest width and automatic margins. The signature then gets a table of the same 600 pixels.
  // A table at the left edge, or one of full width, has no column to follow.
  for (const auto &[page, isColumn] :
       {std::pair("<table width=100%><tr><td align=center><table width=600><tr><td>x</table></table>", true),
        {"<div style='max-width: 600px; margin: 0 auto'>x</div>", true},
        {"<table width=600><tr><td>x</table>", false},
        {"<table align=center width=100%><tr><td>x</table>", false}}) {
    campaign.Html = page;
    const std::string message = Build(campaign, Zoe);
    EXPECT_THAT(message, HasSubstr("<b>Shop</b>"));
    EXPECT_EQ(message.find("max-width:600px;margin:0 auto\"><tr><td align=\"left\" style=\"padding:0 "
                           "20px\"><b>Shop</b></td></tr></table>") != message.npos,
              isColumn)
        << page;
  }
}

TEST(MsgBuilder, ASignatureStandsBelowPicturesInTheLettersOfTheText) {
  auto campaign = Campaign();
  campaign.HasHtml = campaign.EightBitBodies = true;
  campaign.Signature = {"<b>Shop</b>", "Shop"};
  // The picture floats on the left, so the signature needs clear:both to stand below it. Family
  // and size are copied from the paragraph, not from the heading; the double quotes of the family
  // turn into single ones, as the style stands in double quotes itself.
  campaign.Html = "<h1>Tea</h1><img align=left src=\"https://a.fr/a.png\">"
                  "<p style='font: x; Font-Family: \"Open Sans\", Arial; font-size: 14px'>Our <b>new</b> teas</p>";
  EXPECT_THAT(
      Build(campaign, Zoe),
      HasSubstr("<div style=\"clear:both;Font-Family: 'Open Sans', Arial;font-size: 14px;\"><b>Shop</b></div>"));
}

TEST(MsgBuilder, NamesOfPartsInOlderCampaigns) {
  auto campaign = Campaign();
  campaign.CampaignFolder = std::string(std::getenv("TMPDIR")) + "/older/";
  campaign.HasHtml = true;
  // With this switch off an outside picture keeps its address in the page, and that address is
  // also the part's Content-ID and Content-Location, by which mail programs find it. An included
  // picture goes by its file name.
  campaign.NewContentIds = false;
  TemporaryFile("older/Html/Cache/http___a.fr_a.png_1", "x");
  campaign.EmbeddedObjects = {"http://a.fr/a.png?1", FileUrl(TemporaryFile("older/Html/Included/b.png", "x")),
                              FileUrl(TemporaryFile("older/Html/Included/é.png", "x"))};
  campaign.Html = "<img src='http://a.fr/a.png?1'><img src='" + campaign.EmbeddedObjects[1] + "'><img src='" +
                  campaign.EmbeddedObjects[2] + "'>";
  campaign.EightBitBodies = true;
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message,
              ContainsRegex("<img src='http://a.fr/a.png.1'><img src='cid:b.png'><img src='cid:[0-9A-F]{32}@"));
  EXPECT_THAT(message, HasSubstr("name=\"a.png\"\r\nContent-Transfer-Encoding: Base64\r\nContent-ID: "
                                 "<http://a.fr/a.png?1>\r\nContent-Location: http://a.fr/a.png?1\r\n"));
  EXPECT_THAT(message, HasSubstr("Content-ID: <b.png>\r\nContent-Location: b.png\r\n"));
}
