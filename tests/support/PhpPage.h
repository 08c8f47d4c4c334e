// A page of a web site as its visitors see it, with all warnings.
#pragma once
#include <cstdio>
#include <string>

/// `query`: what follows "?" in its address.
inline std::string ShownByPhp(const std::string &folder, const std::string &page, const std::string &query) {
  const std::string command = "cd '" + folder + "' && php -d display_errors=1 -d error_reporting=-1 -r 'parse_str(\"" +
                              query + "\", $_GET); include \"" + page + "\";' 2>&1";
  std::string text;
  FILE *output = popen(command.c_str(), "r");
  for (int c; output && (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
  if (output) pclose(output);
  return text;
}
