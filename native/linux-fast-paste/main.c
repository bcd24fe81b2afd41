/* Sends keys to the program that the user is in, and tells which one that is. Only --atspi-selection sees a text. */
#include "program.h"
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { NO_DISPLAY = 1, WRONG_ARGUMENTS = 2 };

static int print_capabilities(Display *display, const Request *request) {
  (void)display, (void)request;
  puts("xtest uinput atspi");
  return 0;
}

typedef struct {
  const char *name;
  int (*act)(Display *display, const Request *request);
  bool needs_display;
} Mode;

static const Mode xtest = {"", press_with_xtest, true};
static const Mode modes[] = {
    /* Beside another mode it only asks whether the program knows that one, so the last one named counts. */
    {"--capabilities", print_capabilities, false},
    {"--active-window", print_active_window, true},
    {"--atspi-selection", print_accessible_selection, false},
    {"--atspi-target", print_accessible_target, false},
    {"--key-places", print_key_places, true},
    {"--media-play-pause", press_media_key, true},
    {"--uinput", press_with_uinput, false},
};

static const Mode *find_mode(const char *name) {
  for (size_t i = 0; i < sizeof(modes) / sizeof(*modes); i++)
    if (!strcmp(name, modes[i].name)) return &modes[i];
  return NULL;
}

static bool read_window(const char *text, Window *window) {
  char *end;
  *window = text ? strtoul(text, &end, 0) : None;
  return *window != None && !*end;
}

static bool read_arguments(char **argument, const Mode **mode, Request *request) {
  for (; *argument; argument++) {
    const Mode *named = find_mode(*argument);
    if (named) {
      *mode = named;
    } else if (!strcmp(*argument, "--copy")) {
      request->copy = true;
    } else if (!strcmp(*argument, "--shift-insert")) {
      request->chord = INSERT;
      request->chord_given = true;
    } else if (!strcmp(*argument, "--terminal")) {
      request->chord = TERMINAL;
      request->chord_given = true;
    } else if (strcmp(*argument, "--window") || !read_window(*++argument, &request->window)) {
      return false;
    }
  }
  return true;
}

static int windows_may_vanish(Display *display, XErrorEvent *error) {
  (void)display, (void)error;
  return 0;
}

static int obey(char **arguments) {
  const Mode *mode = &xtest;
  Request request = {.window = None, .chord = PLAIN};
  if (!read_arguments(arguments, &mode, &request)) {
    fputs("Unknown or incomplete arguments\n", stderr);
    return WRONG_ARGUMENTS;
  }
  if (!mode->needs_display) return mode->act(NULL, &request);
  /* Opened anew each time: an open one would go on with the keyboard layout that it knows. */
  Display *display = XOpenDisplay(NULL);
  if (!display) {
    fputs("No display server\n", stderr);
    return NO_DISPLAY;
  }
  int code = mode->act(display, &request);
  XCloseDisplay(display);
  return code;
}

/*
 * Starting a program takes a service with much memory tens of milliseconds. It can keep this one instead and write it
 * one command line after the other; each is answered by its output and a line with the exit code.
 */
static int serve(void) {
  enum { MOST_ARGUMENTS = 16 };
  char line[1024];
  dup2(STDOUT_FILENO, STDERR_FILENO);
  while (fgets(line, sizeof(line), stdin)) {
    char *arguments[MOST_ARGUMENTS + 1] = {0};
    char *word = strtok(line, " \n");
    for (int i = 0; word && i < MOST_ARGUMENTS; word = strtok(NULL, " \n")) arguments[i++] = word;
    int code = obey(arguments);
    printf("DONE %d\n", code);
    fflush(stdout);
  }
  return 0;
}

int main(int count, char **arguments) {
  XSetErrorHandler(windows_may_vanish);
  return count == 2 && !strcmp(arguments[1], "--serve") ? serve() : obey(arguments + 1);
}
