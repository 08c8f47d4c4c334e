// What the company's programs and its online service share, so that the service obeys nobody else: 26 letters in a file
// "secret" that only its user can read. Whoever starts first makes it.
//
// Service and program of one person find the same file by themselves, in "Service/" of the application-data folder. A
// service with a user or a machine of its own has it in its data folder; it is copied from there to each program.
#pragma once
#include <string>
#include <string_view>

/// Reads the secret in a folder, or makes folder and secret. Throws ETovarelle.
std::string ServiceSecret(const std::string &folder);
/// False for a text that was cut or mistyped.
bool IsServiceSecret(std::string_view text);
/// Takes over the one of a service elsewhere. Throws EFileError.
void SetServiceSecret(const std::string &folder, std::string_view secret);
/// Whether somebody has entered it there, and no program made it.
bool IsServiceSecretGiven(const std::string &folder);
/// The folder in which a program looks for it.
inline std::string ServiceSecretFolder(const std::string &applicationData) { return applicationData + "Service/"; }

/// The header that carries it. Clients drop this one when a server sends them on to another.
constexpr const char *ServiceSecretHeader = "Authorization";
inline std::string ServiceSecretValue(const std::string &secret) { return "Bearer " + secret; }

/// Tells with a request for results the number of the latest hit that the campaign has; 0 when it never had any.
constexpr const char *KnownHitHeader = "X-Known-Hit";

/// 26 letters and digits that nobody can guess.
std::string NewSecretName();
