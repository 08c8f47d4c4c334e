// Which servers are in the person's own network: passwords may go there without encryption.
#pragma once
#include <string>
#include <string_view>

struct sockaddr;

enum class TNetwork { ThisMachine, Private, Public };
TNetwork NetworkOf(const sockaddr &address);
/// A name that the person's own network gives. Any other could lead anywhere on a strange one.
bool IsOwnNetworkName(std::string_view host);
/// `number`: the address at which the server was reached, "192.168.1.5".
bool IsInOwnNetwork(std::string_view host, const std::string &number);
