/*
 * Has a Perl script write a database of two networks, and has curl open pages from chosen loopback
 * addresses. Both go through one shell helper that throws for any exit status but zero, so a
 * missing Perl module or a failed transfer ends the test there and then. The script lives in a
 * temporary folder only as long as the call.
 */
#include "peers/PlaceDatabase.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <cstdlib>
#include <stdexcept>

namespace {

// Keys without an entry in the type table become strings. Two tables are needed because `city` is
// a map in the nested layout and a string in the flat one. Loopback networks count as reserved, so
// remove_reserved_networks must stay 0 for these two to get in.
constexpr const char *writer = R"(
use strict; use utf8; use MaxMind::DB::Writer::Tree;
my ($file, $flat) = @ARGV;
my %nested = (country => 'map', subdivisions => ['array', 'map'], city => 'map', names => 'map', location => 'map',
              latitude => 'double', longitude => 'double');
my %plain = (latitude => 'float', longitude => 'float');
my $types = $flat ? \%plain : \%nested;
my $tree = MaxMind::DB::Writer::Tree->new(ip_version => 6, record_size => 24, database_type => 'Test',
  languages => ['en'], description => { en => 'Test' }, remove_reserved_networks => 0,
  map_key_type_callback => sub { $types->{$_[0]} // 'utf8_string' });
for (['127.0.1.9/32', 'FR', 'ARA', 'Auvergne-Rhone-Alpes', 'Lyon', 45.76, 4.84],
     ['127.0.1.10/32', 'ES', 'MD', 'Madrid', 'Madrid', 40.41, -3.70]) {
  my ($net, $country, $code, $region, $city, $latitude, $longitude) = @$_;
  $tree->insert_network($net, $flat
    ? { country_code => $country, state1 => $region, city => $city, latitude => $latitude, longitude => $longitude }
    : { country => { iso_code => $country }, subdivisions => [{ iso_code => $code }], city => { names => { en => $city } },
        location => { latitude => $latitude, longitude => $longitude } });
}
open my $out, '>:raw', $file or die; $tree->write_tree($out); close $out or die;
)";

void Run(const std::string &command) {
  if (std::system(command.c_str()) != 0) throw std::runtime_error(command);
}

} // namespace

void MakePlaceDatabase(const std::string &file, PlaceFields fields) {
  const TTemporaryFolder folder;
  WriteFile(folder / "write.pl", writer);
  // With the second argument `$flat` is true; without it the script finds it undefined and nests
  // the fields.
  Run("perl " + (folder / "write.pl") + " " + file + (fields == PlaceFields::Flat ? " 1" : ""));
}

void VisitFrom(const std::string &visitor, const std::string &url, const std::string &options) {
  // Unless `options` say otherwise, an error status such as 404 still counts as success here; only
  // a failed transfer throws.
  Run("curl -sk -o /dev/null --interface " + visitor + " " + options + " '" + url + "'");
}
