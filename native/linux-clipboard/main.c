/*
 * Holds a clipboard in all its forms, and reads one on Wayland.
 *
 *   linux-clipboard --keep-on-x11      what its input holds, until somebody copies something else
 *   linux-clipboard --keep             the same on Wayland
 *   linux-clipboard --lend             the same while it is not ended, and tells who fetches it
 *   linux-clipboard --lend-marked      the same for what is marked with the mouse
 *   linux-clipboard --list             the names of all forms that are offered there
 *   linux-clipboard --read NAME...     these forms
 */
#include "forms.h"
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { WRONG_ARGUMENTS = 2 };

bool read_forms(Forms *forms) {
  char *line = NULL;
  size_t room = 0;
  *forms = (Forms){0};
  for (ssize_t length; (length = getline(&line, &room, stdin)) > 0;) {
    Form form = {.name = strndup(line, length - 1)};
    if (getline(&line, &room, stdin) <= 0) return false;
    form.size = strtoul(line, NULL, 10);
    form.bytes = malloc(form.size + 1);
    if (!form.bytes || fread(form.bytes, 1, form.size, stdin) != form.size) return false;
    forms->list = realloc(forms->list, (forms->count + 1) * sizeof(form));
    forms->list[forms->count++] = form;
  }
  return forms->count > 0;
}

void print_form(const Form *form) {
  printf("%s\n%zu\n", form->name, form->size);
  fwrite(form->bytes, 1, form->size, stdout);
  fflush(stdout);
}

const Form *find_form(const Forms *forms, const char *name) {
  for (int i = 0; i < forms->count; i++)
    if (!strcmp(forms->list[i].name, name)) return &forms->list[i];
  return NULL;
}

void serve_in_background(void) {
  if (fork() != 0) _exit(0);
  setsid();
  if (chdir("/") < 0) return;
}

int main(int count, char **arguments) {
  const char *mode = count > 1 ? arguments[1] : "";
  Forms forms;
  signal(SIGPIPE, SIG_IGN);
  if (!strcmp(mode, "--list")) return list_on_wayland();
  if (!strcmp(mode, "--read")) return print_from_wayland(arguments + 2);
  bool is_x11 = !strcmp(mode, "--keep-on-x11"), is_marked = !strcmp(mode, "--lend-marked");
  if ((is_marked || !strcmp(mode, "--lend")) && read_forms(&forms)) return lend_on_wayland(&forms, is_marked);
  if ((is_x11 || !strcmp(mode, "--keep")) && read_forms(&forms))
    return (is_x11 ? keep_on_x11 : keep_on_wayland)(&forms);
  fputs("Unknown arguments, or nothing to keep\n", stderr);
  return WRONG_ARGUMENTS;
}
