// Many connections at once to a server on this machine, each asking one thing after the other.
#pragma once
#include <functional>
#include <string>

struct THitTimes {
  double PerSecond = 0, SlowestMs = 0;
  int Answered = 0; // with a status below 400
};

/// `path` gives the address of request 0, 1, 2 ...; it is called by several threads.
THitTimes SendRequests(int port, int connections, int requests, const std::function<std::string(int)> &path);
