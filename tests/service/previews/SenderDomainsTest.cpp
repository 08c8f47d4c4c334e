/*
 * Checks what is found out about a sender's domain, with DNS records held in memory instead of a
 * real name server. NameServer builds the zone with libspf2 and is handed to the checker as a
 * function, and the test compares three findings for each of three domains.
 */
#include "service/SenderDomains.h"
#include <gtest/gtest.h>
#include <sys/types.h>
extern "C" {
#include <netinet/in.h>
#include <spf2/spf.h>
#include <spf2/spf_dns_zone.h>
}

namespace {

SPF_dns_server_t *NameServer() {
  SPF_dns_server_t *zone = SPF_dns_zone_new(nullptr, "test", 0);
  const auto add = [zone](const char *name, const char *text) {
    SPF_dns_zone_add_str(zone, name, ns_t_txt, NETDB_SUCCESS, text);
  };
  add("good.example", "v=spf1 ip4:203.0.113.0/24 ip6:2001:db8::/32 -all");
  add("k._domainkey.good.example", "v=DKIM1; k=rsa; p=MIGf");
  add("other.example", "v=spf1 ip4:203.0.113.1 -all"); // one of two servers
  add("k._domainkey.other.example", "v=DKIM1; p=");    // withdrawn
  add("bare.example", "hello");
  return zone;
}

} // namespace

TEST(SenderDomains, TellsWhatIsMissing) {
  const TSenderDomains domains({"203.0.113.1", "2001:db8::1"}, {"k"}, NameServer);
  struct TCase {
    const char *domain;
    bool hasSpf, letsServersSend, hasKey;
  };
  for (const auto &[domain, hasSpf, letsServersSend, hasKey] : {TCase{"good.example", true, true, true},
                                                                {"other.example", true, false, false},
                                                                {"bare.example", false, false, false}}) {
    const auto results = domains.Check(domain);
    ASSERT_TRUE(results) << domain;
    EXPECT_EQ(results->HasSpf, hasSpf) << domain;
    EXPECT_EQ(results->LetsServersSend, letsServersSend) << domain;
    EXPECT_EQ(results->HasDkimKey, hasKey) << domain;
  }
  EXPECT_FALSE(TSenderDomains({}, {"k"}, NameServer).Check("good.example")) << "nothing to compare with";
}
