// What must be right in a campaign before anybody gets it, apart from its recipients.
#pragma once
#include "sending/SendDialogs.h"
#include "session/Session.h"
#include <optional>
#include <string>
#include <vector>

/// Why a send can't begin, for the person, and where that is mended.
struct TSendRefusal {
  std::string Text;
  SendPlace Place = SendPlace::None;
  bool Html = false;
  const char *Field = ""; // where the caret belongs, by its id on that page
};

/// Says so, and shows the place.
void TellRefusal(TAsk &ask, TSendDialogs &dialogs, const TSendRefusal &refusal);

/// All that keeps the campaign from being sent, in the order in which it is told.
std::vector<TSendRefusal> CampaignFaults(const TSession &session, const TMessageSnapshot &message);
/// The first of them.
std::optional<TSendRefusal> CheckCampaign(const TSession &session, const TMessageSnapshot &message);

/// What keeps it from being looked at in other mail programs: less, since nobody gets it.
std::optional<TSendRefusal> CheckPreview(const TSession &session, const TMessageSnapshot &message);

/// False for the text version of an example campaign, which nobody meant to send.
bool TextVersionIsCorrect(std::string_view text);
/// The server of an example, or none at all.
bool SMTPParamsEmpty(const TSmtpSetup &smtp);
bool SMTPParamsDemo(const TSmtpSetup &smtp);
/// It went with the server's former name.
bool LacksPassword(const TSmtpSetup &smtp);
