/* The parts of linux-fast-paste. Each mode answers the program's exit code. */
#pragma once
#define _GNU_SOURCE
#include <X11/Xlib.h>
#include <stdbool.h>
#include <stdio.h>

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

enum { NOBODY_IN_FRONT = 3, HOTKEY_HELD = 4 };

/* The program that takes the keys. */
Target find_target(Display *display, Window window);
bool is_terminal(const char *class);
/* They drop a pressed Ctrl+Shift+V. */
bool wants_insert(const char *class);

int print_active_window(Display *display, const Request *request);
int press_with_xtest(Display *display, const Request *request);
/* Where the user has this key, by its number in the kernel. */
int find_place(Display *display, KeySym symbol, int usual);
int print_key_places(Display *display, const Request *request);
int press_media_key(Display *display, const Request *request);
/* Without a display server. */
int print_accessible_target(Display *display, const Request *request);
int print_accessible_selection(Display *display, const Request *request);
int press_with_uinput(Display *display, const Request *request);
