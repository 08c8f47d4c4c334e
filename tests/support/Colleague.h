// Two people of one computer.
#pragma once
#include <cstdio>
#include <exception>
#include <functional>
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

/// As another person of the same group, with the usual mask of Debian. Only root can be two people.
inline bool AsColleague(const std::function<void()> &work, uid_t person = 20002) {
  constexpr gid_t office = 4711;
  const pid_t child = fork();
  if (child == 0) {
    umask(022);
    const bool isColleague = setgroups(1, &office) == 0 && setgid(person) == 0 && setuid(person) == 0;
    try {
      if (isColleague) work();
    } catch (const std::exception &error) {
      std::fprintf(stderr, "%s\n", error.what());
      _exit(1);
    }
    _exit(isColleague ? 0 : 2);
  }
  int status = 1;
  waitpid(child, &status, 0);
  return status == 0;
}
