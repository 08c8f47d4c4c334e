#include "deliverability/bounces/OwnWords.h"
#include "deliverability/bounces/BounceReader.h"
#include <gtest/gtest.h>

namespace {

using std::string;

string WordsOf(const string &type, const string &body) {
  return ReadReturnedMail("From: emil@c.example\r\nTo: news@shop.example\r\nSubject: Re: News\r\nMIME-Version: 1.0\r\n"
                          "Content-Type: " +
                          type + "; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" + body)
      .Words;
}

// The newsletter has a link with ">" before it and another with "unsubscribe", as many do.
const string News = "Hello Emil,\r\n\r\nthese are our news: 12 candles.\r\n\r\n> Read more\r\n\r\nUnsubscribe\r\n";
const string Marked =
    "> Hello Emil,\r\n>\r\n> these are our news, and if you don't want them any more then\r\n> unsubscribe here.\r\n";
const string Html = "<p>Hello Emil,</p><p>these are our news</p><p>&gt; Read more</p><p>Unsubscribe</p>";

TEST(OwnWords, AreThoseOfTheWriterInPlainText) {
  const struct {
    const char *program;
    string body;
  } cases[] = {
      {"Outlook", "No more.\r\n\r\nFrom: Shop <news@shop.example>\r\nSent: Monday, August 5, 2026 10:00 AM\r\n"
                  "To: Emil <emil@c.example>\r\nSubject: News\r\n\r\n" +
                      News},
      {"Outlook, earlier",
       "No more.\r\n\r\n-----Ursprüngliche Nachricht-----\r\nVon: Shop [mailto:news@shop.example] \r\n"
       "Gesendet: Montag, 5. August 2026 10:00\r\nAn: Emil\r\nBetreff: News\r\n\r\n" +
           News},
      {"Outlook, French", "No more.\r\n\r\nDe : Shop <news@shop.example>\r\nEnvoyé : lundi 5 août 2026 10:00\r\n"
                          "À : emil@c.example\r\nObjet : News\r\n\r\n" +
                              News},
      {"Outlook, Spanish", "No more.\r\n\r\n________________________________\r\nDe: Shop <news@shop.example>\r\n"
                           "Enviado: lunes, 5 de agosto de 2026 10:00\r\nPara: emil@c.example <emil@c.example>\r\n"
                           "Asunto: News\r\n\r\n" +
                               News},
      {"Outlook on a Mac", "No more.\r\n\r\nOn 05/08/2026, 10:00, \"Shop\" <news@shop.example> wrote:\r\n\r\n" + News},
      {"Gmail",
       "No more.\r\n\r\nAm Mo., 5. Aug. 2026 um 10:00 Uhr schrieb Shop <\r\nnews@shop.example>:\r\n\r\n" + Marked},
      {"Gmail, below",
       "Le lun. 5 août 2026 à 10:00, Shop <news@shop.example> a écrit :\r\n\r\n" + Marked + "\r\nNo more.\r\n"},
      {"Thunderbird",
       "Am 05.08.26 um 10:00 schrieb Shop:\r\n" + Marked + "\r\nNo more.\r\n\r\n-- \r\nEmil\r\nTel. 12\r\n"},
      {"Thunderbird, above", "No more.\r\n\r\n-- \r\nEmil\r\n\r\nW dniu 5.08.2026 o 10:00, Shop pisze:\r\n" + Marked},
      {"GMX", "No more.\r\n \r\nGesendet: Montag, 05. August 2026 um 10:00 Uhr\r\nVon: \"Shop\" <news@shop.example>\r\n"
              "An: emil@c.example\r\nBetreff: News\r\n\r\n" +
                  News},
      {"iPhone",
       "No more.\r\n\r\n> El 5 ago 2026, a las 10:00, Shop <news@shop.example> escribió:\r\n> \r\n> " + Marked},
      {"Samsung", "No more.\r\n\r\n-------- Original message --------\r\nFrom: Shop <news@shop.example>\r\n"
                  "Date: 05/08/2026 10:00 (GMT+01:00)\r\nTo: emil@c.example\r\nSubject: News\r\n\r\n" +
                      News},
      {"Proton", "No more.\r\n\r\n------- Original Message -------\r\nOn Monday, August 5th, 2026 at 10:00, Shop "
                 "<news@shop.example> wrote:\r\n\r\n> " +
                     Marked},
  };
  for (const auto &[program, body] : cases) EXPECT_EQ(WordsOf("text/plain", body), "No more.") << program;
}

TEST(OwnWords, StandBelowRulesToo) {
  const string rule = "________________________________\r\n";
  EXPECT_EQ(WordsOf("text/plain", rule + "CAUTION: from outside\r\n" + rule + "\r\nNo more.\r\n--\r\nEmil\r\n"),
            "CAUTION: from outside\nNo more.");
  EXPECT_EQ(WordsOf("text/plain", "-----BEGIN PGP SIGNED MESSAGE-----\r\nHash: SHA256\r\n\r\nNo more.\r\n"
                                  "-----BEGIN PGP SIGNATURE-----\r\niQEz\r\n-----END PGP SIGNATURE-----\r\n"),
            "Hash: SHA256\nNo more.");
}

TEST(OwnWords, GoOnBelowAPicture) {
  EXPECT_EQ(
      ReadReturnedMail(
          "From: emil@c.example\r\nTo: news@shop.example\r\nSubject: Re: News\r\nMIME-Version: "
          "1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: "
          "text/plain\r\n\r\nThis one:\r\n--b\r\nContent-Type: image/png\r\nContent-Disposition: "
          "inline\r\n\r\nx\r\n--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nNo more für José.\r\n--b--\r\n")
          .Words,
      "This one:\nNo more für José.");
}

TEST(OwnWords, BelowAMailThatNothingSetsApartAreItsLast) {
  const TReturnedMailResult mail =
      ReadReturnedMail("From: emil@c.example\r\nTo: news@shop.example\r\nSubject: Re: News\r\n\r\nFrom: Shop "
                       "<news@shop.example>\r\nSent: Monday, August 5, 2026 10:00 AM\r\nTo: Emil "
                       "<emil@c.example>\r\nSubject: News\r\n\r\n" +
                       News + "\r\nNo more.\r\n");
  EXPECT_EQ(mail.Words, "");
  EXPECT_TRUE(mail.LastWords.ends_with("\nNo more.")) << mail.LastWords;
}

TEST(OwnWords, AreThoseOfTheWriterInHtml) {
  const struct {
    const char *program;
    string body;
  } cases[] = {
      {"Outlook",
       "<html><head><style>p.MsoNormal{margin:0cm}</style></head><body lang=DE><div class=WordSection1><p "
       "class=MsoNormal>No more.<o:p></o:p></p><p class=MsoNormal><o:p>&nbsp;</o:p></p><div><div "
       "style='border:none;border-top:solid #E1E1E1 1.0pt'><p class=MsoNormal><b><span>Von:</span></b><span> Shop "
       "&lt;news@shop.example&gt; <br><b>Gesendet:</b> Montag, 5. August 2026 10:00<br><b>An:</b> "
       "emil@c.example<br><b>Betreff:</b> News<o:p></o:p></span></p></div></div>" +
           Html + "</div></body></html>"},
      {"Outlook on the web",
       "<div class=\"elementToProof\">No more.</div><div id=\"appendonsend\"></div><hr style=\"display:inline-block;"
       "width:98%\" tabindex=\"-1\"><div id=\"divRplyFwdMsg\" dir=\"ltr\"><font face=\"Calibri\"><b>From:</b> Shop "
       "&lt;news@shop.example&gt;<br>\r\n<b>Sent:</b> Monday, August 5, 2026 10:00 AM<br>\r\n<b>To:</b> "
       "emil@c.example<br>\r\n<b>Subject:</b> News</font><div>&nbsp;</div></div>" +
           Html},
      {"Gmail",
       "<div dir=\"ltr\">No more.</div><br><div class=\"gmail_quote\"><div dir=\"ltr\" class=\"gmail_attr\">On Mon, 5 "
       "Aug 2026 at 10:00, Shop &lt;<a href=\"mailto:news@shop.example\">news@shop.example</a>&gt; wrote:<br></div>"
       "<blockquote class=\"gmail_quote\" style=\"margin:0\">" +
           Html + "<blockquote>Older</blockquote>News</blockquote></div>"},
      {"Thunderbird, below",
       "<div class=\"moz-cite-prefix\">Am 05.08.26 um 10:00 schrieb Shop:<br></div><blockquote type=\"cite\">" + Html +
           "</blockquote><p>No more.</p>"},
      {"GMX",
       "<div>No more.</div><div name=\"quote\" style=\"border-left:2px solid\"><div><b>Gesendet:</b>&nbsp;Montag, 05. "
       "August 2026 um 10:00 Uhr<br/><b>Von:</b>&nbsp;\"Shop\" &lt;news@shop.example&gt;<br/><b>An:</b>&nbsp;"
       "emil@c.example<br/><b>Betreff:</b>&nbsp;News</div>" +
           Html + "</div>"},
      {"Notes",
       "<font>No more.<br></font><br><table><tr><td>Von:</td><td>"
       "\"Shop\" &lt;news@shop.example&gt;</td></tr><tr><td>An</td><td>emil@c.example</td></tr><tr><td>Datum:</td><td>"
       "Mo., 05.08.2026 10:00</td></tr><tr><td>Betreff</td><td>News</td></tr></table>" +
           Html},
      {"iPhone", "<html><body dir=\"auto\">No more.<div><br><blockquote type=\"cite\">Le 5 août 2026 à 10:00, Shop "
                 "&lt;news@shop.example&gt; a écrit :<br><br></blockquote></div><blockquote type=\"cite\"><div>" +
                     Html + "</div></blockquote></body></html>"},
      {"Samsung",
       "<div dir=\"auto\">No more.</div><div><br></div><div>-------- Message d'origine --------</div><div>De : Shop "
       "&lt;news@shop.example&gt; </div><div>Date : 05/08/2026 10:00 </div><div>À : emil@c.example </div><div>Objet : "
       "News </div><div><br></div>" +
           Html},
  };
  for (const auto &[program, body] : cases) EXPECT_EQ(WordsOf("text/html", body), "No more.") << program;
}

TEST(OwnWords, MarkWhatMayBelongToTheQuote) {
  EXPECT_EQ(
      WordsOf("text/plain", "> Whenever you don't want our news any more, you can\r\nunsubscribe\r\n\r\n12 candles"),
      "> unsubscribe\n12 candles");
}

TEST(OwnWords, GoOnBehindALineThatOnlyLooksLikeAnIntroduction) {
  const string words = "Hello,\nmy wish for emil2@c.example is:\nFrom: now on\nno more.";
  EXPECT_EQ(WordsOf("text/plain", words), words);
}

} // namespace
