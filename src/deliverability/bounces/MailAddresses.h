// Addresses in texts that mail servers write. Texts are those of the scoring engine's parser: Windows-1252.
#pragma once
#include "engine/blocks/Block.h"
#include <string>
#include <vector>

/// The different addresses of the text, whatever their case, sorted; with `max` above 0 only the first ones found.
std::vector<std::string> GetEmails(TBlock text, int max = 0);
/// The first address of the text, empty when there is none.
std::string FirstEmail(TBlock text);

/// Cuts the text behind its next address, which is empty when there is none. Takes more signs than GetEmails: servers
/// write addresses as they are.
std::string NextAddress(TBlock &text);
/// Of "anne@x.example on 24/12/2024 08:30" or "anne@x.example [User unknown]".
std::string AddressWithin(const std::string &text);

/// Some servers quote a mail as HTML: "&lt;" and "&gt;" become the signs they stand for.
void CorrectEntityLTGT(std::string &field);
/// What a field like "Name <address>" holds as address, trimmed.
std::string AddressOfField(TBlock field);

/// Cuts the next line off the text, without its line break; the rest is the line when there is none.
void MyBlockNextLine(TBlock &text, TBlock &line);
/// Drops blanks, line breaks and dashes.
void TrimLineStart(TBlock &text);
