// The message of one recipient as a send would build it now, for who judges it before: with the links that the online
// service follows, the picture that tells when it is opened, and the line by which people unsubscribe. Only links that show an
// address stay as they are written. Nothing in it is to be opened, since the service would count that.
#pragma once
#include "data/Row.h"
#include <string>

class TCampaignDocument;
class TSession;
struct TSendOrder;

/// Without a row the fields are empty. Throws as TMsgBuilder does.
std::string MessageAsSent(TSession &session, const TRow &row);

/// The order gets this message. What belongs to the send alone stays.
void RenewMessage(TSendOrder &order, const TSession &session, const TCampaignDocument &campaign);
