#include "online/InternetSession.h"
#include "online/Transfer.h"

TInternetSession::TInternetSession() : connections_(std::make_shared<TOpenConnections>()) {}
