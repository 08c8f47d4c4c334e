// A slip in the address of the sender, or in the one for answers: the messages leave all the same, and every "no" that comes
// back by mail is lost.
#pragma once
#include <string>

class TSession;

/// The first of them whose domain is that of the login or of the bounces but for a letter or two; empty without one.
std::string MistypedContact(const TSession &session);
