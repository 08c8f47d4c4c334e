// HTML that comes from outside, by the clipboard or by dropping, before it enters the message. It keeps its looks and its
// links; scripts, frames, forms of programs and all that word processors hide in it stay out. Of this machine's files it
// brings only pictures: whatever else it names would be mailed to everybody.
#pragma once
#include <functional>
#include <string>
#include <string_view>

struct TPastedHtml {
  std::string Html;
  std::string Styles; // the rules for it, to be written into its tags by the page
};

/// Pictures that stay on other servers, addresses to write to, or links with a field: whoever made them would hear of ours.
bool TellsStrangers(std::string_view html);

/// `take` brings a picture into the campaign ("file:///...", "data:..." or as the page on a disk names it) and gives its new address; empty leaves it out.
/// Those of the web keep theirs.
TPastedHtml CleanPastedHtml(std::string_view html, const std::function<std::string(const std::string &)> &take);
