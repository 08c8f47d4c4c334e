// Connections whose request isn't there yet. They take no thread and little memory: who connects and says nothing, says
// it slowly or never comes to an end keeps nobody else waiting. When there are too many, the oldest go.
#pragma once
#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

class TWaitingRoom {
public:
  /// Gets the connection and what has come of it: at least the whole head of a request. Must not wait.
  using TServe = std::function<void(int socket, std::string begun)>;
  /// The listening socket is closed at the end.
  TWaitingRoom(int listeningSocket, TServe serve);
  ~TWaitingRoom();

private:
  struct TVisitor {
    int Socket;
    std::chrono::steady_clock::time_point Since;
    std::string Begun = {};
  };
  void Run();
  void Accept();
  /// False when the visitor has gone to be served, or has been sent away.
  bool Listen(TVisitor &visitor);

  const int listening_, end_;
  const TServe serve_;
  std::vector<TVisitor> visitors_; // the oldest first
  std::thread thread_;
};
