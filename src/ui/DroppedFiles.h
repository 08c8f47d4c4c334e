#pragma once
#include <string>
#include <vector>

class QMimeData;

/// Those that are dragged from a file manager or a desktop.
std::vector<std::string> FilesOf(const QMimeData &data);
