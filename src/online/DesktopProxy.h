// The proxy that the desktop's settings name, also by a configuration script. Where the environment names one, or
// the desktop has no such settings, libcurl finds its way alone.
#pragma once
#include <optional>
#include <stop_token>
#include <string>

/// "http://proxy:3128" or "socks://..."; none when the address is reached directly. May take a while: for workers.
std::optional<std::string> DesktopProxyFor(const std::string &url, const std::stop_token &stop = {});

/// The one that the environment names for an address; empty without. Exceptions ("no_proxy") aren't looked at.
std::string EnvironmentProxyFor(const std::string &url);

/// The address of the script that chooses a proxy for each request, empty when the network is to tell it; none when
/// there is no such script.
std::optional<std::string> DesktopProxyScript();
