// Draws the pictures by which the gallery shows the templates below a folder, one for each language of each: FOLDER holds
// categories, TARGET gets the pictures in the same places.
#include "base/Paths.h"
#include "shared/FileTrees.h"
#include "support/OffscreenProgram.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include "templates/files/TemplateFiles.h"
#include "templates/windows/ThumbnailMaker.h"

int main(int argc, char **argv) {
  if (argc < 3) return 1;
  const std::string from = AddEndSlash(argv[1]), to = AddEndSlash(argv[2]);
  const TOffscreenProgram program(argc, argv);
  TScriptedAsk ask;
  TJobs jobs(ask);
  TThumbnailMaker maker(jobs);
  int failed = 0;
  maker.OnMade = [&](const std::string &picture, bool isMade) {
    if (!isMade) ++failed, std::fprintf(stderr, "%s can't be drawn\n", picture.c_str());
  };
  for (const TSubFolder &category : GetFolders(from))
    for (const TTemplateOnDisk &each : TemplatesIn(from + category.name + "/", ""))
      for (const std::string &language : LanguagesOf(each.Name, from + category.name + "/"))
        maker.Add(TemplateIsOnDisk(each.Name, from + category.name + "/", language),
                  ThumbnailOf(each.Name, to + category.name + "/", language));
  WaitUntil([&] { return !maker.IsBusy(); }, 600'000);
  return failed > 0;
}
