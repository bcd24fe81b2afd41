/* Who is at the other end of a pipe. */
#include "forms.h"
#include <ctype.h>
#include <dirent.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>

/* Both ends have one number; the ways to them in /proc tell which of them may be read. */
static bool reads(const char *process, const struct stat *pipe) {
  char path[600];
  struct stat end, way;
  bool found = false;
  snprintf(path, sizeof(path), "/proc/%s/fd", process);
  DIR *files = opendir(path);
  for (struct dirent *file; !found && files && (file = readdir(files));) {
    snprintf(path, sizeof(path), "/proc/%s/fd/%s", process, file->d_name);
    found = !stat(path, &end) && end.st_ino == pipe->st_ino && end.st_dev == pipe->st_dev && !lstat(path, &way) &&
            way.st_mode & S_IRUSR;
  }
  if (files) closedir(files);
  return found;
}

int find_reader(int pipe, char name[32]) {
  struct stat ours;
  int reader = 0;
  *name = 0;
  DIR *processes = fstat(pipe, &ours) ? NULL : opendir("/proc");
  for (struct dirent *process; !reader && processes && (process = readdir(processes));)
    if (isdigit((unsigned char)*process->d_name) && reads(process->d_name, &ours)) reader = atoi(process->d_name);
  if (processes) closedir(processes);
  char path[64];
  snprintf(path, sizeof(path), "/proc/%d/comm", reader);
  FILE *told = reader ? fopen(path, "r") : NULL;
  if (told && fgets(name, 32, told)) name[strcspn(name, "\n")] = 0;
  if (told) fclose(told);
  return reader;
}
