// Sends the campaign through the company's relay: one mail that it takes apart. It is an ordinary mail server to everybody
// else, so it is known by its greeting alone (TMailRun::HasFoundRelay).
#pragma once
#include "sending/PlatformRun.h"

class TRelayRun : public TPlatformRun {
public:
  /// `address`: where the relay takes campaigns.
  TRelayRun(TMailPlan plan, std::string address);
  SendMode Engine() const override { return SendMode::Relay; }
  void Interrupt() override;

private:
  std::string HandOver(const std::string &file) override;
  const std::string address_;
  TSPAM client_;
};
