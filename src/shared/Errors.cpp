#include "shared/Errors.h"
#include <cstring>

EFileError::EFileError(const std::string &path, int systemError)
    : ETovarelle(path + ": " + std::strerror(systemError)), path_(path), systemError_(systemError) {}
