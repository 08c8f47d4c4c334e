// A small database of places for the online service, written by another program than ours, and visitors who are there.
// They come from 127.0.1.*, addresses of this machine.
#pragma once
#include <string>

/// Makers of such databases order their fields in one of two ways.
enum class PlaceFields { Nested, Flat };
/// 127.0.1.9 is in Lyon, 127.0.1.10 in Madrid; nobody knows the others.
void MakePlaceDatabase(const std::string &file, PlaceFields fields);
/// Opens an address as a visitor from there. What curl is told besides: `options`.
void VisitFrom(const std::string &visitor, const std::string &url, const std::string &options = "");
