// Hits keep where they came from, when the company has a database of places.
#include "peers/CompanyPeer.h"
#include "peers/PlaceDatabase.h"
#include "peers/ServiceClient.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using namespace testing;

namespace {

constexpr const char *Lyon = "\tFR\tARA\tLyon\t45.7600\t4.8400";

/// The places of the hits that people left, in the order of their visits.
std::vector<std::string> PlacesOf(const TServicePeer &service, const std::string &campaign) {
  // A line begins with 12 digits of time, a tab, 22 characters of key, a tab and "-1", so the
  // place starts with the tab at 38. This holds for visits with link -1. A line without a place
  // ends there and gives an empty string.
  constexpr size_t ThirdTab = 12 + 1 + 22 + 1 + 2; // behind time, key and "-1"
  std::vector<std::string> places;
  for (const std::string &line : FetchResults(service, campaign)) places.push_back(line.substr(ThirdTab));
  return places;
}

} // namespace

TEST(Places, AreThoseOfBothKindsOfDatabases) {
  const TTemporaryFolder folder;
  // The two layouts name the region differently, one by its code and one by its full name; the
  // other fields are the same.
  for (const auto &[fields, lyon] :
       {std::pair(PlaceFields::Nested, std::string(Lyon)),
        std::pair(PlaceFields::Flat, std::string("\tFR\tAuvergne-Rhone-Alpes\tLyon\t45.7600\t4.8400"))}) {
    MakePlaceDatabase(folder / "places.mmdb", fields);
    const TServicePeer service(0, "Places=" + (folder / "places.mmdb"));
    const std::string campaign = CreateCampaign(service), url = service.RecipientsUrl() + HitPath(campaign, -1, 1);
    VisitFrom("127.0.1.9", url);
    // No proxy is set for this service, so the header counts for nothing and the place is that of
    // the real address, in ES instead of Lyon.
    VisitFrom("127.0.1.10", url, "-H 'X-Forwarded-For: 127.0.1.9'"); // a stranger who pretends
    VisitFrom("127.0.1.11", url);
    // The database has no place for the third address; its hit is kept with an empty one.
    EXPECT_THAT(PlacesOf(service, campaign), ElementsAre(lyon, StartsWith("\tES\t"), ""));
  }
}

TEST(Places, AreThoseOfVisitorsBehindNginx) {
  const TTemporaryFolder folder;
  MakePlaceDatabase(folder / "places.mmdb", PlaceFields::Nested);
  // With nginx named as the proxy, the service goes by the address that nginx passes on. The
  // visitors send a header of their own as well, and it must not win over that.
  const TCompanyPeer company("Proxy=127.0.0.1\nPlaces=" + (folder / "places.mmdb"));
  const std::string campaign = CreateCampaign(company.Service),
                    url = company.RecipientsUrl() + HitPath(campaign, -1, 1);
  VisitFrom("127.0.1.9", url, "-H 'X-Forwarded-For: 127.0.1.10'");
  VisitFrom("127.0.1.11", url, "-H 'X-Forwarded-For: 127.0.1.10'");
  EXPECT_THAT(PlacesOf(company.Service, campaign), ElementsAre(Lyon, ""));
}

TEST(Places, AFileThatIsNoneCostsNoHit) {
  const TTemporaryFolder folder;
  // The service starts without the database and still records the hit, with an empty place.
  const TServicePeer service(0, "Places=" + (folder / "missing.mmdb"));
  const std::string campaign = CreateCampaign(service);
  VisitFrom("127.0.1.9", service.RecipientsUrl() + HitPath(campaign, -1, 1));
  EXPECT_THAT(PlacesOf(service, campaign), ElementsAre(""));
}
