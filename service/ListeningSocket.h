// Opens the socket of one of the service's addresses. systemd may hold it, so that visitors wait while the service restarts
// (sd_listen_fds(3)).
#pragma once
#include "service/ServiceSettings.h"

/// `address.Port` becomes the one that the system chose when it was 0. Throws ETovarelle when the address can't be had.
int OpenListeningSocket(TListenAddress &address);
