/* Sends the paste or the copy keys to the program that the user is in. Nothing here ever sees the text. */
#include "program.h"
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

enum { WRONG_ARGUMENTS = 2, NO_PORTAL = 5 };

typedef enum { XTEST, UINPUT, PORTAL, MEDIA_KEY, ACTIVE_WINDOW, INPUT_REGION, CAPABILITIES } Mode;

static const struct {
  const char *name;
  Mode mode;
} modes[] = {
    {"--uinput", UINPUT},
    {"--portal", PORTAL},
    {"--media-play-pause", MEDIA_KEY},
    {"--active-window", ACTIVE_WINDOW},
    {"--input-region-server", INPUT_REGION},
    {"--capabilities", CAPABILITIES},
};

static bool read_mode(const char *argument, Mode *mode) {
  for (size_t i = 0; i < sizeof(modes) / sizeof(*modes); i++) {
    if (strcmp(argument, modes[i].name)) continue;
    /* "--capabilities" beside a mode only asks whether the program knows it. */
    if (modes[i].mode != CAPABILITIES || *mode == XTEST) *mode = modes[i].mode;
    return true;
  }
  return false;
}

static bool read_window(const char *text, Window *window) {
  char *end;
  *window = text ? strtoul(text, &end, 0) : None;
  return *window != None && !*end;
}

static bool read_arguments(char **argument, Mode *mode, Request *request) {
  for (; *argument; argument++) {
    if (read_mode(*argument, mode)) continue;
    if (!strcmp(*argument, "--copy")) {
      request->copy = true;
    } else if (!strcmp(*argument, "--shift-insert")) {
      request->chord = INSERT;
      request->chord_given = true;
    } else if (!strcmp(*argument, "--terminal")) {
      request->chord = TERMINAL;
      request->chord_given = true;
    } else if (!strcmp(*argument, "--window")) {
      if (!read_window(*++argument, &request->window)) return false;
    } else {
      return false;
    }
  }
  return true;
}

int main(int count, char **arguments) {
  (void)count;
  Mode mode = XTEST;
  Request request = {.window = None, .chord = PLAIN};
  if (!read_arguments(arguments + 1, &mode, &request)) {
    fputs("Unknown or incomplete arguments\n", stderr);
    return WRONG_ARGUMENTS;
  }
  switch (mode) {
  case XTEST: return send_with_xtest(&request);
  case UINPUT: return send_with_uinput(&request);
  case MEDIA_KEY: return press_media_key();
  case ACTIVE_WINDOW: return print_active_window();
  case INPUT_REGION: return serve_input_region(request.window);
  case CAPABILITIES: puts("xtest uinput input-region"); return 0;
  case PORTAL: fputs("Built without the desktop portal\n", stderr); return NO_PORTAL;
  }
  return WRONG_ARGUMENTS;
}
