/* The parts of linux-fast-paste. Each mode answers the program's exit code. */
#pragma once
#define _GNU_SOURCE
#include <X11/Xlib.h>
#include <stdbool.h>

typedef enum { PLAIN, TERMINAL, INSERT } Chord;

/* What was asked for on the command line. */
typedef struct {
  Window window; /* None: whichever is active */
  bool copy;
  bool chord_given;
  Chord chord;
} Request;

typedef struct {
  Window window; /* None where nothing has the focus */
  char class[256];
  unsigned long pid;
} Target;

enum { NOBODY_IN_FRONT = 3 };

/* The program that takes the keys. */
Target find_target(Display *display, Window window);
Window active_window(Display *display);
int print_active_window(void);
bool is_terminal(const char *class);
/* They drop a pressed Ctrl+Shift+V. */
bool wants_insert(const char *class);

int send_with_xtest(const Request *request);
int send_with_uinput(const Request *request);
int press_media_key(void);
int serve_input_region(Window window);
