#include "sending/RelayRun.h"
#include "shared/Loc.h"

TRelayRun::TRelayRun(TMailPlan plan, std::string address)
    : TPlatformRun(std::move(plan), SendMode::Relay), address_(std::move(address)),
      client_(Plan().Smtp, Plan().ProtocolLog) {
  ShowAction(Loc("qsPrepDrovanta"));
}

void TRelayRun::Interrupt() {
  Stop();
  client_.Interrupt();
}

std::string TRelayRun::HandOver(const std::string &file) {
  ShowAction(Loc("qsSendDrovanta"));
  const TTrackingInfos &tracking = Plan().Message.Tracking;
  const int answer = tracking.Active
                         ? client_.CheckDrovantaTracking(tracking.wwwRoot, tracking.HitUrl, tracking.UsbUrl, "02", "01")
                         : client_.CheckDrovanta();
  if (answer != 250) return Loc("qsSmtpError");
  client_.MaxTry = 1; // a new session would have to be told all this again
  client_.OnProgress = [this](int percent) { ShowPercent(percent); };
  client_.BeforeEnd = [this](const std::vector<TDelivery> &) { WriteDown({}, MessageFate::OnItsWay); };
  std::vector<TDelivery> deliveries = {{address_}};
  std::string error;
  try {
    client_.send(deliveries, TBuiltMessage::OfFile(file));
  } catch (const std::exception &failure) {
    error = failure.what();
  }
  const DeliveryState state = deliveries.front().State;
  if (!Plan().IsTest && state == DeliveryState::Delivered)
    SendNoticeCopy(client_, Plan().Notice, Plan().Message, static_cast<int>(Addresses().size()));
  client_.CloseSession();
  if (state == DeliveryState::Delivered) Conclude(MessageFate::Arrived);
  if (state == DeliveryState::Unconfirmed) { // nobody else can be asked what became of it
    Conclude(MessageFate::Unanswered);
    for (const std::string &address : Addresses())
      unreached_.push_back({TUnreached::Unconfirmed, address, Loc("qsSmtpUnconfirmed")});
  }
  if (state == DeliveryState::Delivered || state == DeliveryState::Unconfirmed) return "OK";
  TakeBack();
  if (stopped_) return "";
  return error.empty() ? Loc("qsSmtpError") + "\r\n" + deliveries.front().Reply : error;
}
