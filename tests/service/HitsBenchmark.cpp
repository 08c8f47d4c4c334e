// Clicks a second that the service records, beside the requests a second in which nginx serves a file of the size
// of its answer. Both are asked by the same client over the same number of connections.
#include "base/Files.h"
#include "peers/HitClient.h"
#include "peers/Peers.h"
#include "peers/ServiceClient.h"
#include "shared/Folders.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

int main() {
  setenv("PROGRAM_FOLDER", (ProgramFolder() + "../bin/").c_str(), 0);
  constexpr int connections = 250, requests = 50000, rounds = 5;
  const TServicePeer service;
  const TWebPeer web(true);
  WriteFile(web.Folder() + "answer", std::string(200, 'x'));
  const std::string campaign = CreateCampaign(service);
  SaveLinks(service, {{campaign, 1, "http://shop.example.com/offer?from=mail"}});

  std::vector<double> ratios;
  for (int round = 0; round < rounds; ++round) {
    const THitTimes nginx = SendRequests(web.Port(), connections, requests, [](int) { return std::string("/answer"); });
    const THitTimes hits =
        SendRequests(service.RecipientsPort(), connections, requests, [&](int i) { return HitPath(campaign, 1, i); });
    std::printf("nginx %6.0f a second (slowest %3.0f ms), hits %6.0f a second (slowest %3.0f ms)\n", nginx.PerSecond,
                nginx.SlowestMs, hits.PerSecond, hits.SlowestMs);
    if (nginx.Answered != requests || hits.Answered != requests) return 1;
    ratios.push_back(hits.PerSecond / nginx.PerSecond);
  }
  std::ranges::sort(ratios);
  std::printf("hits are recorded at %.2f of the speed of nginx (median)\n", ratios[rounds / 2]);
}
