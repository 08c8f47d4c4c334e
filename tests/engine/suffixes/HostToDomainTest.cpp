/*
 * Checks how a host is cut into the domain that somebody registered and the suffix above it. The
 * first tests ask the built-in table which suffixes it holds and how recent it is. The others give
 * HostToDomain ordinary hosts, an IP address and malformed names, then replace the table with a
 * suffix test of the caller's.
 */
#include "engine/suffixes/HostToDomain.h"
#include "engine/suffixes/HashTld.h"
#include <gtest/gtest.h>

TEST(DomainSuffixes, HoldsWhatRegistriesPublish) {
  const THashFile &suffixes = HashTld::Suffixes();
  for (const char *suffix : {"com.fr", "notaires.fr", "co.uk", "police.uk", "qc.ca", "ny.us", "kyoto.jp", "com.br",
                             "uk.com", "gb.net", "eu.org", "CO.UK"})
    EXPECT_TRUE(suffixes.Exists(suffix)) << suffix;
  for (const char *domain : {"example.com", "free.fr", "uk", "github.io", "google.com", "com.", ""})
    EXPECT_FALSE(suffixes.Exists(domain)) << domain;
}

TEST(DomainSuffixes, TellsTheDaysOfItsEntries) {
  uint32_t whole = 0, one = 0;
  EXPECT_GE(HashTld::Suffixes().Find("<last update>", whole), 0);
  EXPECT_GE(HashTld::Suffixes().Find("co.uk", one), 0);
  EXPECT_GE(whole, one);
  // The year stands in the top seven bits, counted from 1980: 43 there means 2023.
  EXPECT_GE((whole >> 25) + 1980, 2023u);
}

TEST(HostToDomain, KeepsWhatSomebodyRegistered) {
  // The domain is the suffix and one label more. A host that is itself a suffix falls back to its
  // last label, so "co.uk" is a domain under "uk"; an IP address stays whole and has no suffix.
  const struct {
    const char *Host, *Domain, *Tld;
  } cases[] = {
      {"example.com", "example.com", "com"},
      {"www.mail.example.com", "example.com", "com"},
      {"www.shop.co.uk", "shop.co.uk", "co.uk"},
      {"SHOP.CO.UK", "SHOP.CO.UK", "CO.UK"},
      {"co.uk", "co.uk", "uk"},
      {"192.168.0.1", "192.168.0.1", ""},
      {"localhost", "", ""},
      {"www.example.com#part.of.page", "example.com", "com"},
      {"a_b.example.com", "example.com", "com"},
      {"x.a b.com", "a b.com", "com"},
      {".a", "", ""},
      {"example.", "", ""},
      {"", "", ""},
  };
  for (const auto &c : cases) {
    TBlock domain, tld;
    HostToDomain(c.Host, domain, tld);
    EXPECT_EQ(domain.View(), c.Domain) << c.Host;
    EXPECT_EQ(tld.View(), c.Tld) << c.Host;
  }
}

TEST(HostToDomain, AsksForTheSuffixesOfTheCaller) {
  TBlock domain, tld;
  HostToDomain("www.shop.sample.test", domain, tld, [](TBlock suffix) { return suffix.View() == "sample.test"; });
  EXPECT_EQ(domain.View(), "shop.sample.test");
  EXPECT_EQ(tld.View(), "sample.test");
}
