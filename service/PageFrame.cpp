/*
 * Puts a title and a body into a complete HTML page that carries its own style sheet. The frame is
 * a format string of fmt: a single pair of braces is a place to fill, while doubled braces come
 * out as the single ones that CSS needs. A new style rule with single braces would break the
 * formatting.
 */
#include "service/PageFrame.h"
#include "shared/Loc.h"
#include <fmt/format.h>

namespace {

// {} in order: language, title, title, body.
constexpr std::string_view pageFrame = R"(<!DOCTYPE html>
<html lang="{}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>{}</title>
<style>
:root {{ color-scheme: light dark; --text: #22262b; --back: #fff; --accent: #2f62d9; --line: #d5d9e0 }}
@media (prefers-color-scheme: dark) {{ :root {{ --text: #e6e9ee; --back: #1f2329; --accent: #8ab0ff; --line: #444b55 }} }}
body {{ margin: 0; padding: 28px 32px; background: var(--back); color: var(--text); font: 15px/1.55 Inter, system-ui, "Segoe UI", Roboto, Arial, sans-serif }}
h1 {{ margin: 0 0 12px; font-size: 21px; line-height: 1.3; color: var(--accent) }}
h2 {{ margin: 32px 0 12px; font-size: 17px }}
p {{ margin: 0; max-width: 34em }}
a {{ color: var(--accent) }}
.designs {{ display: grid; grid-template-columns: repeat(auto-fill, minmax(200px, 1fr)); gap: 20px }}
.designs a {{ color: inherit; text-decoration: none }}
.designs img {{ display: block; width: 100%; height: 240px; object-fit: cover; object-position: top; margin-bottom: 8px }}
img {{ border: 1px solid var(--line) }}
.large {{ display: block; max-width: 100%; margin-top: 24px }}
</style>
<h1>{}</h1>
{}
</html>
)";

} // namespace

// The title goes in twice, for the browser's tab and for the heading. Nothing is escaped here, so
// plain text has to be escaped before.
std::string FramedPage(std::string_view language, const std::string &title, const std::string &body) {
  return fmt::format(pageFrame, CommonLanguageCode(language), title, title, body);
}
