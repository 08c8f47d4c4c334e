// Whether this machine is on line: asked before every job that needs a server somewhere else. An online service
// on this very machine needs no network.
#pragma once
#include "online/LocalServers.h"
#include <QObject>
#include <QTimer>
#include <string_view>

class TInternetContext : public QObject {
  Q_OBJECT
public:
  TInternetContext();
  /// True when a network card has an address.
  virtual bool GetConnected() const;
  bool CanReach(std::string_view url) const { return IsOnThisMachine(url) || GetConnected(); }

signals:
  /// Watched only while something is connected to it.
  void ConnectedStateChange(bool connected);

protected:
  void connectNotify(const QMetaMethod &signal) override;
  void disconnectNotify(const QMetaMethod &signal) override;

private:
  void Watch();
  QTimer timer_;
  bool lastConnected_ = false;
};
