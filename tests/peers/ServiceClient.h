// The requests of the program to the online service, for tests of the service: blocking and short.
#pragma once
#include "peers/Peers.h"
#include <cstdint>
#include <string>
#include <vector>

/// The body of the answer to one of its programs. A post when there is a body.
std::string Ask(const TServicePeer &service, const std::string &path, const std::string &body = "",
                int *status = nullptr);
/// A line of the answer to GetResults or DelResults.
std::string AskResults(const TServicePeer &service, const std::string &command, const std::string &campaign);
/// What GetResults has prepared: lines of time, recipient and link, without their numbers.
std::vector<std::string> FetchResults(const TServicePeer &service, const std::string &campaign);

std::string CreateCampaign(const TServicePeer &service);
struct TListedLink {
  std::string campaign;
  int32_t link;
  std::string address;
};
std::string SaveLinks(const TServicePeer &service, const std::vector<TListedLink> &links);

/// The digest of a recipient, another one for each number, and the path of his click.
std::string RecipientKey(int number);
std::string HitPath(const std::string &campaign, int32_t link, int recipient);
