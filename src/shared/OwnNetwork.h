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
/// For servers that a driver will reach by itself. A name that could lead elsewhere by then doesn't count. Asks the name
/// server, which may take long.
bool WillBeInOwnNetwork(const std::string &host);
