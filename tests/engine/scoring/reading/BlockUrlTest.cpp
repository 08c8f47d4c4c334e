#include "TestKeywords.h"
#include "engine/scoring/reading/DomainFinder.h"
#include "engine/scoring/reading/LinkList.h"
#include "engine/scoring/reading/UnsubWording.h"
#include <gtest/gtest.h>

namespace {

std::string Domains(std::string text, const TLsDico &dico) {
  std::string result;
  TBlock rest(text), domain;
  for (BlockHostDomain(rest, &dico, domain); IsNotEmptyBlock(domain); BlockHostDomain(rest, &dico, domain))
    result.append("[").append(domain.View()).append("]");
  return result;
}

} // namespace

TEST(BlockUrl, TakesAddressesApart) {
  const TLsDico dico = TestDico();
  const struct {
    const char *Url;
    int Protocol;
    const char *User, *Password, *Host, *Port, *Path, *FileName, *Query, *Domain, *Tld;
  } cases[] = {
      {"HTTP://joe:secret@www.shop.sample.test:8080/a/b.html?x=1", upHttp, "joe", "secret", "www.shop.sample.test",
       "8080", "a/b.html", "b.html", "x=1", "shop.sample.test", "sample.test"},
      {"mailto:joe@example.com?subject=x", upMailto, "joe", "", "example.com", "", "", "", "subject=x", "example.com",
       "com"},
      {"http://192.168.0.1/", upHttp, "", "", "192.168.0.1", "", "", "", "", "192.168.0.1", ""},
      {"http://localhost/x", upHttp, "", "", "", "", "localhost/x", "x", "", "", ""},
      {"cid:part1.image", upCid, "", "", "", "", "", "part1.image", "", "", ""},
      {"www.example.com./a", upNone, "", "", "www.example.com", "", "a", "a", "", "example.com", "com"},
      {"", upNone, "", "", "", "", "", "", "", "", ""},
  };
  for (const auto &c : cases) {
    TBlockUrl url;
    BlockUrlParse(c.Url, &dico, url);
    EXPECT_EQ(url.Protocol, c.Protocol) << c.Url;
    EXPECT_EQ(url.User.View(), c.User) << c.Url;
    EXPECT_EQ(url.Password.View(), c.Password) << c.Url;
    EXPECT_EQ(url.Host.View(), c.Host) << c.Url;
    EXPECT_EQ(url.Port.View(), c.Port) << c.Url;
    EXPECT_EQ(url.Path.View(), c.Path) << c.Url;
    EXPECT_EQ(url.FileName.View(), c.FileName) << c.Url;
    EXPECT_EQ(url.Query.View(), c.Query) << c.Url;
    EXPECT_EQ(url.Domain.View(), c.Domain) << c.Url;
    EXPECT_EQ(url.Tld.View(), c.Tld) << c.Url;
  }
}

TEST(BlockUrl, UsesItsOwnSuffixesWithoutADictionary) {
  TBlockUrl url;
  BlockUrlParse("http://www.shop.co.uk/", nullptr, url);
  EXPECT_EQ(url.Domain.View(), "shop.co.uk");
  const TLsDico empty;
  BlockUrlParse("http://www.shop.co.uk/", &empty, url);
  EXPECT_EQ(url.Domain.View(), "shop.co.uk");
}

TEST(BlockUrl, ComparesLoosely) {
  const struct {
    const char *A, *B;
    bool Same;
  } cases[] = {
      {"http://www.a.example/x", "a.example", true},     {"https://a.example", "http://a.example", false},
      {"blocked::http://a.example", "a.example/", true}, {"a.example", "a.example/x", false},
      {"A.Example", "http://a.example", true},           {"a.example", "", false},
  };
  for (const auto &c : cases) EXPECT_EQ(BlockSameUrl(c.A, c.B), c.Same) << c.A << " " << c.B;
}

TEST(BlockUrl, ReducesHttpHosts) {
  const struct {
    const char *Url, *Domain;
  } cases[] = {{"http://a.b.example.com/x.y", "example.com"},
               {"http://a.shop.co.uk", "shop.co.uk"},
               {"https://example.com", ""},
               {"http://example.com#a.b", "example.com"}};
  for (const auto &c : cases) {
    TBlock domain;
    EXPECT_EQ(BlockHttpDomain(c.Url, domain), *c.Domain != '\0') << c.Url;
    EXPECT_EQ(domain.View(), c.Domain) << c.Url;
  }
}

TEST(DomainFinder, FindsWhatIsWrittenInText) {
  const TLsDico dico = TestDico();
  const struct {
    const char *Text, *Domains;
  } cases[] = {
      {"see http://a.example/x, or www.b.com.", "[http://a.example/x][www.b.com]"},
      {"<http://a.example/ x>", "[http://a.example/ x]"},
      {"write to joe@shop.com now", ""},
      {"john.fr@shop.org", ""},
      {"shop.com and shop.org", "[shop.com]"},
      {"my.shop.org", "[my.shop.org]"},
      {"shop.co.uk", "[shop.co.uk]"},
      {"shop.org/buy.", "[shop.org/buy]"},
      {"shop.c o m now", "[shop.com]"},
      {"w w w.sh op.org now", "[www.shop.org]"},
      {"shop.community", ""},
      {"1.5.com", ""},
      {"end. Com", ""},
      {"http://", ""},
      {"", ""},
  };
  for (const auto &c : cases) EXPECT_EQ(Domains(c.Text, dico), c.Domains) << c.Text;
}

TEST(LinkList, KeepsEachAddressOnce) {
  const TLsDico dico = TestDico();
  TLinkList links;
  links.SetDico(&dico);
  links.AddLink("http://x.example/", "one");
  TLink *link = links.AddLink(" blocked::HTTP://X.example/ ", "two");
  EXPECT_EQ(links.Count(), 1);
  EXPECT_EQ(link->Count, 2);
  ASSERT_EQ(link->Texts.Count(), 2);
  EXPECT_EQ(link->Texts[1].View(), "two");

  links.AddLink("http://x.example/?u=http://y.example", "three");
  ASSERT_EQ(links.Count(), 3);
  EXPECT_EQ(links.GetLink(2)->Url.Url.View(), "http://y.example");
  EXPECT_EQ(links.GetLink(2)->Texts[0].View(), LinkText::InUrl);
  links.Delete(0);
  EXPECT_EQ(links.Count(), 2);
  EXPECT_EQ(links.AddLink("http://x.example/", "four")->Count, 1);
  EXPECT_EQ(links.GetLink(9), nullptr);

  TLinkList plain(true);
  plain.AddLink("http://x.example/?u=http://y.example", "");
  link = plain.AddLink("http://x.example/?u=http://y.example", "shown");
  EXPECT_EQ(plain.Count(), 1);
  ASSERT_EQ(link->Texts.Count(), 1);
  EXPECT_EQ(link->Texts[0].View(), "shown");
}

TEST(UnsubWording, StandsBeforeTheLink) {
  TLsDico dico = TestDico();
  TBlockList words;
  TBlock found;
  EXPECT_TRUE(BlockFindUnsub("http://x", "Hello. To leave this list, click:", found, words, &dico));
  EXPECT_EQ(found.View(), "leave this list, click:");
  EXPECT_FALSE(BlockFindUnsub("http://x", "Hello", found, words, &dico));
  EXPECT_TRUE(BlockFindUnsub("http://x/optout", "", found, words, &dico));
  EXPECT_TRUE(IsEmptyBlock(found));

  std::vector<std::string> texts;
  GetUnsubText("Pour vous d\xE9sinscrire:\r\n\r\nhttp://a.example/u\r\nPS: to leave www.a.example\r\n"
               "see http://a.example now\r\nVisit http://a.example",
               texts);
  EXPECT_EQ(texts, (std::vector<std::string>{"pourvousdesinscrire", "toleave", "visit"}));
}
