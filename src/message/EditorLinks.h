// An editor shows the campaign's local copies of pictures and pages. Before its HTML is sent or committed, the
// copies' addresses are turned back into those that the campaign knows.
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// `known` are the campaign's outside objects and links; the first whose copy bears the name is meant.
std::string CorrectEditorLinks(std::string_view html, const std::string &campaignFolder,
                               const std::vector<std::string> &known);
