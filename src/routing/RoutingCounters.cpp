/*
 * Starts one job per server, so that each request runs and times out by itself, and hands each
 * finished answer to the one callback. The handles stay in running_, and the next round begins by
 * clearing them.
 */
#include "routing/RoutingCounters.h"
#include "online/NetworkJobs.h"
#include "routing/RoutingServer.h"

void TRoutingCounters::CollectNumbers(const TNumbersRequest &request,
                                      const std::function<void(const TNumbersAnswer &)> &onAnswer) {
  CollectNumbersClear();
  int index = 0;
  for (const std::string &server : request.Servers) {
    // Each job works on copies of the request and server name. The index is taken before it goes
    // up: 0 for the first server.
    running_.push_back(jobs_.Start<TNumbersAnswer>(
        [=, index = index++](TJob &job, TNumbersAnswer &answer) {
          answer.Index = index;
          answer.Server = server;
          TRequestHttpParams params;
          ConnectToJob(params, job);
          AddressRoutingServer(params, server + "/getnumbers2?ids=" + request.Ids, request.Secret);
          params.Timeout = request.TimeOut;
          params.Proxy = request.Proxy;
          answer.Status = RequestHttp(params);
          CheckFiltered(params, job);
          answer.ErrorText = params.ErrorText;
          answer.Answer = WithCrLf(params.Content);
        },
        {.OnEnd = onAnswer}));
  }
}
