/* Which window has the focus, and what kind of program it belongs to. */
#include "program.h"
#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <ctype.h>
#include <string.h>
#include <strings.h>

/* Terminals whose names don't end in "term" or "terminal". The service keeps the same list; a test compares the two. */
static const char *const terminals[] = {
    "konsole", "kitty", "alacritty", "terminator", "urxvt", "rxvt", "tilix", "terminology", "foot",
    "footclient", "st", "yakuake", "ghostty", "guake", "tilda", "hyper", "tabby", "sakura", "warp", "termius",
    "termite", "ptyxis", "kgx", "org.gnome.console", "blackbox", "contour", "rio",
};
static const char *const endings[] = {"term", "terminal"};
static const char *const insert_only[] = {"konsole", "xterm", "uxterm", "urxvt", "rxvt"};

/* Whole words, as "st" stands in "Postman". An ending may have letters before it. */
static bool holds_name(const char *text, const char *name, bool is_ending) {
  for (const char *at = text; (at = strcasestr(at, name)); at++) {
    bool begins = is_ending || at == text || !isalpha((unsigned char)at[-1]);
    if (begins && !isalpha((unsigned char)at[strlen(name)])) return true;
  }
  return false;
}

#define holds_one_of(text, names, are_endings) holds(text, names, sizeof(names) / sizeof(*names), are_endings)
static bool holds(const char *text, const char *const *names, size_t count, bool are_endings) {
  for (size_t i = 0; i < count; i++)
    if (holds_name(text, names[i], are_endings)) return true;
  return false;
}
bool is_terminal(const char *class) {
  return holds_one_of(class, terminals, false) || holds_one_of(class, endings, true);
}
bool wants_insert(const char *class) { return holds_one_of(class, insert_only, false); }

static unsigned long read_number(Display *display, Window window, const char *name, Atom type) {
  Atom property = XInternAtom(display, name, True), found;
  int format;
  unsigned long count, rest, number = 0;
  unsigned char *data = NULL;
  if (property == None) return 0;
  XGetWindowProperty(display, window, property, 0, 1, False, type, &found, &format, &count, &rest, &data);
  if (data && count && format == 32) number = *(unsigned long *)data;
  if (data) XFree(data);
  return number;
}

static Window active_window(Display *display) {
  return read_number(display, DefaultRootWindow(display), "_NET_ACTIVE_WINDOW", XA_WINDOW);
}

static bool read_class(Display *display, Window window, Target *target) {
  XClassHint hint = {0};
  if (!XGetClassHint(display, window, &hint)) return false;
  snprintf(target->class, sizeof(target->class), "%s", hint.res_class ? hint.res_class : "");
  if (hint.res_name) XFree(hint.res_name);
  if (hint.res_class) XFree(hint.res_class);
  return *target->class;
}

/*
 * Without a window manager only the keyboard's focus is known, which may lie in a part of the window. One parks the focus
 * that nobody wants in a window without a class, or in that by which it shows that it runs.
 */
static Window focused_window(Display *display) {
  Window window, root, parent, *children;
  int revert;
  unsigned count;
  Target ignored;
  XGetInputFocus(display, &window, &revert);
  while (window > PointerRoot && !read_class(display, window, &ignored)) {
    if (!XQueryTree(display, window, &root, &parent, &children, &count)) return None;
    if (children) XFree(children);
    window = parent == root ? None : parent;
  }
  const Window parking = read_number(display, DefaultRootWindow(display), "_NET_SUPPORTING_WM_CHECK", XA_WINDOW);
  return window > PointerRoot && window != parking ? window : None;
}

/* Some window managers go on naming a window that was closed. */
static bool exists(Display *display, Window window) {
  XWindowAttributes ignored;
  return window != None && XGetWindowAttributes(display, window, &ignored);
}

Target find_target(Display *display, Window window) {
  Target target = {.window = window};
  if (target.window == None) target.window = active_window(display);
  if (!exists(display, target.window)) target.window = focused_window(display);
  if (target.window == None) return target;
  read_class(display, target.window, &target);
  target.pid = read_number(display, target.window, "_NET_WM_PID", XA_CARDINAL);
  return target;
}

/* GTK names its own so, in whichever program they are. */
static bool is_file_dialog(Display *display, Window window) {
  XTextProperty role = {0};
  XGetTextProperty(display, window, &role, XInternAtom(display, "WM_WINDOW_ROLE", False));
  bool is_it = role.value && !strcmp((char *)role.value, "GtkFileChooserDialog");
  if (role.value) XFree(role.value);
  return is_it;
}

int print_active_window(Display *display, const Request *request) {
  (void)request;
  Target target = find_target(display, None);
  if (target.window == None) return NOBODY_IN_FRONT;
  printf("WINDOW %lu\n", target.window);
  if (*target.class) printf("CLASS %s\n", target.class);
  if (target.pid) printf("PID %lu\n", target.pid);
  if (is_file_dialog(display, target.window)) puts("FILE_DIALOG");
  return 0;
}
