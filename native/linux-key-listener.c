/*
 * Reports when a hotkey goes down and when it is let go, whichever window has the focus.
 *
 *   linux-key-listener Control+Super
 *
 * Prints READY, then KEY_DOWN and KEY_UP in turn, one a line, and between the two KEY_JOINED once another key has come:
 * the hotkey may then be a part of something longer. Or NO_PERMISSION, where a desktop keeps its keys to itself and the
 * user may not read the keyboards.
 */
#include <X11/XF86keysym.h>
#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/keysym.h>
#include <ctype.h>
#include <fcntl.h>
#include <glob.h>
#include <linux/input.h>
#include <poll.h>
#include <signal.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/inotify.h>
#include <sys/prctl.h>
#include <unistd.h>

#define MAX_KEYS 8
#define MAX_DEVICES 64
#define DEVICES "/dev/input"
/* The X server counts the kernel's keys from here on. */
#define FIRST_KEYCODE 8
#define COUNT(list) (sizeof(list) / sizeof((list)[0]))

/* One key of the hotkey. A modifier without a side is met by the left or the right one. */
typedef struct {
  KeySym one, other;
} Key;

static const struct {
  const char *name;
  Key key;
} modifiers[] = {
    {"control", {XK_Control_L, XK_Control_R}},
    {"ctrl", {XK_Control_L, XK_Control_R}},
    {"commandorcontrol", {XK_Control_L, XK_Control_R}},
    {"cmdorctrl", {XK_Control_L, XK_Control_R}},
    {"alt", {XK_Alt_L, XK_Alt_R}},
    {"option", {XK_Alt_L, XK_Alt_R}},
    {"shift", {XK_Shift_L, XK_Shift_R}},
    {"super", {XK_Super_L, XK_Super_R}},
    {"meta", {XK_Super_L, XK_Super_R}},
    {"win", {XK_Super_L, XK_Super_R}},
    {"command", {XK_Super_L, XK_Super_R}},
    {"cmd", {XK_Super_L, XK_Super_R}},
};

static const struct {
  const char *name;
  KeySym symbol;
} keys[] = {
    {"space", XK_space},
    {"tab", XK_Tab},
    {"esc", XK_Escape},
    {"escape", XK_Escape},
    {"enter", XK_Return},
    {"return", XK_Return},
    {"backspace", XK_BackSpace},
    {"delete", XK_Delete},
    {"insert", XK_Insert},
    {"home", XK_Home},
    {"end", XK_End},
    {"pageup", XK_Prior},
    {"pagedown", XK_Next},
    {"up", XK_Up},
    {"arrowup", XK_Up},
    {"down", XK_Down},
    {"arrowdown", XK_Down},
    {"left", XK_Left},
    {"arrowleft", XK_Left},
    {"right", XK_Right},
    {"arrowright", XK_Right},
    {"pause", XK_Pause},
    {"printscreen", XK_Print},
    {"contextmenu", XK_Menu},
    {"scrolllock", XK_Scroll_Lock},
    {"numlock", XK_Num_Lock},
    {"capslock", XK_Caps_Lock},
    {"plus", XK_plus},
    {"numadd", XK_KP_Add},
    {"numsub", XK_KP_Subtract},
    {"nummult", XK_KP_Multiply},
    {"numdiv", XK_KP_Divide},
    {"numdec", XK_KP_Decimal},
    {"mediaplaypause", XF86XK_AudioPlay},
    {"mediastop", XF86XK_AudioStop},
    {"mediaprevioustrack", XF86XK_AudioPrev},
    {"medianexttrack", XF86XK_AudioNext},
    {"volumedown", XF86XK_AudioLowerVolume},
    {"volumemute", XF86XK_AudioMute},
    {"volumeup", XF86XK_AudioRaiseVolume},
};

static Key only(KeySym symbol) { return (Key){symbol, NoSymbol}; }

static const Key *find_modifier(const char *name) {
  for (size_t i = 0; i < COUNT(modifiers); i++)
    if (strcasecmp(modifiers[i].name, name) == 0) return &modifiers[i].key;
  return NULL;
}

static KeySym find_symbol(const char *name) {
  for (size_t i = 0; i < COUNT(keys); i++)
    if (strcasecmp(keys[i].name, name) == 0) return keys[i].symbol;
  int number, end = 0;
  if (sscanf(name, "%*1[Ff]%d%n", &number, &end) == 1 && !name[end] && number >= 1 && number <= 24)
    return XK_F1 + number - 1;
  if (sscanf(name, "%*1[Nn]um%d%n", &number, &end) == 1 && !name[end] && number >= 0 && number <= 9)
    return XK_KP_0 + number;
  /* A Latin character is its own symbol. */
  return name[0] && !name[1] ? (KeySym)tolower((unsigned char)name[0]) : NoSymbol;
}

/* Without a symbol when the name is unknown. "RightControl" is the one on the right only. */
static Key read_key(const char *name) {
  const Key *modifier = find_modifier(name);
  if (modifier) return *modifier;
  if (strncasecmp(name, "left", 4) == 0 && (modifier = find_modifier(name + 4))) return only(modifier->one);
  if (strncasecmp(name, "right", 5) == 0 && (modifier = find_modifier(name + 5))) {
    /* On many layouts the right Alt chooses the third character of a key. */
    return (Key){modifier->other, modifier->other == XK_Alt_R ? XK_ISO_Level3_Shift : NoSymbol};
  }
  return only(find_symbol(name));
}

/* Answers how many keys the hotkey has, 0 when one of them is unknown. */
static int read_hotkey(const char *hotkey, Key wanted[MAX_KEYS]) {
  char text[256];
  int count = 0;
  if (strlen(hotkey) >= sizeof(text)) return 0;
  strcpy(text, hotkey);
  for (char *name = strtok(text, "+"); name; name = strtok(NULL, "+"))
    if (count == MAX_KEYS || (wanted[count++] = read_key(name)).one == NoSymbol) return 0;
  return count;
}

static bool is_down(Display *display, const char *down, KeySym symbol) {
  KeyCode code = symbol == NoSymbol ? 0 : XKeysymToKeycode(display, symbol);
  return code != 0 && down[code];
}

static bool is_wanted(const Key *wanted, int count, KeySym symbol) {
  for (int i = 0; i < count; i++)
    if (wanted[i].one == symbol || wanted[i].other == symbol) return true;
  return false;
}

static bool all_down(Display *display, const char *down, const Key *wanted, int count) {
  for (int i = 0; i < count; i++)
    if (!is_down(display, down, wanted[i].one) && !is_down(display, down, wanted[i].other)) return false;
  return true;
}

/* Alt+F8 is not F8. */
static bool other_modifier_down(Display *display, const char *down, const Key *wanted, int count) {
  for (size_t i = 0; i < COUNT(modifiers); i++) {
    Key key = modifiers[i].key;
    if (is_down(display, down, key.one) && !is_wanted(wanted, count, key.one)) return true;
    if (is_down(display, down, key.other) && !is_wanted(wanted, count, key.other)) return true;
  }
  return false;
}

static void say(const char *line) {
  puts(line);
  fflush(stdout);
}

/* There the X server is only told of keys that are typed into its own windows. */
static bool is_wayland(void) {
  const char *session = getenv("XDG_SESSION_TYPE");
  return getenv("WAYLAND_DISPLAY") || (session && strcasecmp(session, "wayland") == 0);
}

/* Raw events come whichever program holds the keyboard, from version 2.1 of the extension on. */
static int open_raw_keys(Display *display) {
  int opcode, event, error, major = 2, minor = 2;
  if (!XQueryExtension(display, "XInputExtension", &opcode, &event, &error)) return -1;
  if (XIQueryVersion(display, &major, &minor) != Success) return -1;
  unsigned char bits[XIMaskLen(XI_LASTEVENT)] = {0};
  XIEventMask mask = {XIAllMasterDevices, sizeof(bits), bits};
  XISetMask(bits, XI_RawKeyPress);
  XISetMask(bits, XI_RawKeyRelease);
  XISelectEvents(display, DefaultRootWindow(display), &mask, 1);
  return opcode;
}

/* Keys that are already held when the listener starts count as held. */
static void read_held_keys(Display *display, char down[256]) {
  char held[32];
  XQueryKeymap(display, held);
  for (int code = 0; code < 256; code++) down[code] = (held[code / 8] >> (code % 8)) & 1;
}

typedef struct {
  Display *display;
  Key wanted[MAX_KEYS];
  int count;
  char down[256];
  bool pressed, reported, joined;
} Watch;

static void take_key(Watch *watch, int code, bool is_press) {
  if (code <= 0 || code >= 256) return;
  watch->down[code] = is_press;
  bool before = watch->pressed;
  watch->pressed = all_down(watch->display, watch->down, watch->wanted, watch->count);
  if (watch->pressed && !before && !other_modifier_down(watch->display, watch->down, watch->wanted, watch->count)) {
    watch->reported = true;
    watch->joined = false;
    say("KEY_DOWN");
  } else if (!watch->pressed && watch->reported) {
    watch->reported = false;
    say("KEY_UP");
  } else if (is_press && before && watch->reported && !watch->joined) {
    watch->joined = true;
    say("KEY_JOINED");
  }
}

/* Returns only when it cannot begin. */
static void watch_display(Watch *watch) {
  Display *display = watch->display;
  int opcode = open_raw_keys(display);
  if (opcode < 0) return;
  read_held_keys(display, watch->down);
  watch->pressed = all_down(display, watch->down, watch->wanted, watch->count);
  say("READY");
  for (;;) {
    XEvent event;
    XNextEvent(display, &event);
    if (event.type == MappingNotify) XRefreshKeyboardMapping(&event.xmapping);
    if (event.type != GenericEvent || event.xcookie.extension != opcode) continue;
    if (!XGetEventData(display, &event.xcookie)) continue;
    const XIRawEvent *raw = event.xcookie.data;
    take_key(watch, raw->detail, event.xcookie.evtype == XI_RawKeyPress);
    XFreeEventData(display, &event.xcookie);
  }
}

/* Those with which texts are pasted. Taken for the user's keys, they would spoil the dictation that he is speaking. */
static bool is_pasting(int device) {
  char name[64] = "";
  ioctl(device, EVIOCGNAME(sizeof(name) - 1), name);
  return strncmp(name, "Orvane", 6) == 0 || strncmp(name, "ydotool", 7) == 0;
}

/* A mouse would wake the listener at every move, and a game pad, which anybody may read, is no keyboard. */
static bool has_keys(int device) {
  const unsigned char none[32] = {0};
  unsigned char bits[sizeof(none)] = {0};
  return ioctl(device, EVIOCGBIT(EV_KEY, sizeof(bits)), bits) < 0 || memcmp(bits, none, sizeof(bits));
}

/* Answers how many could be opened. */
static int open_keyboards(struct pollfd keyboards[MAX_DEVICES]) {
  glob_t found = {0};
  int count = 0;
  glob(DEVICES "/event*", 0, NULL, &found);
  for (size_t i = 0; i < found.gl_pathc && count < MAX_DEVICES; i++) {
    int device = open(found.gl_pathv[i], O_RDONLY | O_NONBLOCK);
    if (device < 0) continue;
    if (has_keys(device) && !is_pasting(device)) keyboards[count++] = (struct pollfd){device, POLLIN, 0};
    else close(device);
  }
  globfree(&found);
  return count;
}

/* A keyboard that is unplugged never says that its keys were let go. */
static void read_keyboard(Watch *watch, struct pollfd *keyboard) {
  enum { REPEATED = 2 };
  struct input_event event;
  while (read(keyboard->fd, &event, sizeof(event)) == sizeof(event))
    if (event.type == EV_KEY && event.value != REPEATED) take_key(watch, event.code + FIRST_KEYCODE, event.value);
  if (!(keyboard->revents & (POLLHUP | POLLERR))) return;
  close(keyboard->fd);
  keyboard->fd = -1;
  for (int code = 0; code < 256; code++) take_key(watch, code, false);
}

/* Reads the keyboards themselves; the display only says where a key lies. Returns only when none may be read. */
static void watch_keyboards(Watch *watch) {
  struct pollfd sources[1 + MAX_DEVICES] = {{inotify_init1(IN_NONBLOCK), POLLIN, 0}}, *keyboards = sources + 1;
  /* A new device gets its rights a moment after its name. */
  inotify_add_watch(sources->fd, DEVICES, IN_CREATE | IN_ATTRIB);
  int count = open_keyboards(keyboards);
  if (count == 0) return;
  say("READY");
  for (;;) {
    if (poll(sources, 1 + count, -1) < 0) continue;
    struct pollfd fresh[MAX_DEVICES];
    char notices[4096];
    /* Opened before the old ones are read to their end, so that no release falls between the two. */
    int fresh_count = read(sources->fd, notices, sizeof(notices)) > 0 ? open_keyboards(fresh) : -1;
    for (int i = 0; i < count; i++) read_keyboard(watch, &keyboards[i]);
    if (fresh_count < 0) continue;
    while (count--) close(keyboards[count].fd);
    memcpy(keyboards, fresh, (count = fresh_count) * sizeof(*fresh));
  }
}

int main(int count, char **arguments) {
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  Watch watch = {0};
  watch.count = count == 2 ? read_hotkey(arguments[1], watch.wanted) : 0;
  if (watch.count == 0) {
    fprintf(stderr, "Not a hotkey: %s\n", count == 2 ? arguments[1] : "");
    return 2;
  }
  if ((watch.display = XOpenDisplay(NULL))) (is_wayland() ? watch_keyboards : watch_display)(&watch);
  say("NO_PERMISSION");
  return 0;
}
