// How mail servers let people's programs in.
#pragma once

/// Providers take messages of their customers there, after a login.
constexpr int ProvidersSmtpPort = 587;
