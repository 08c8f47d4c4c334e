// A browser saves a page as its site has made it for whoever was logged in. What it knows of him works in no mail, and would go to
// all recipients.
#pragma once
#include <string>
#include <string_view>

/// Without programs, forms' hidden and typed values, notes for programs, and logins in addresses.
std::string PageForAll(std::string_view html);
/// "https://anna:secret@shop.example/a?sessionid=1&page=2" as "https://shop.example/a?page=2".
std::string AddressWithoutLogin(std::string_view address);
