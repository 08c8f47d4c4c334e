// Where the service of one person listens. A machine may have several people, each with a service of their own: its ports
// are chosen at its first start and kept, since sent links carry them, until a start finds them taken by somebody else.
// Programs of this person read them in the same file.
#pragma once
#include <string>

/// The port for programs; recipients come to the next one. Throws ETovarelle, also when a service works in this folder already.
int PortOfOwnService(const std::string &data);
