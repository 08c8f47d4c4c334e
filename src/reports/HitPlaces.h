// Where a hit came from, as far as the online service knew: it finds places by the visitor's address on the network.
#pragma once
#include <string>
#include <string_view>

class TSettings;

/// Only French and Spanish people are told places: the program must have been installed in one of both languages, too.
bool ArePlacesShown(const TSettings &settings);
/// `place` is that of a THit. "Lyon (Auvergne-Rhône-Alpes)" in France and Spain, elsewhere the name of the country;
/// empty for an unknown one.
std::string PlaceText(std::string_view place);
