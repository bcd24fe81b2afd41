/* Presses keys on a virtual keyboard of the kernel, which reaches programs that the display server does not. */
#include "../accessibility/keyHold.h"
#include "program.h"
#include <X11/keysym.h>
#include <fcntl.h>
#include <linux/uinput.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <unistd.h>

#define MILLISECOND 1000
enum { ACCEPTED_MS = 80, GNOME_ACCEPTED_MS = 500, READ_MS = 20, PLAIN_KEYS = 127 };

/* GNOME drops what a keyboard types before it has looked at it. */
static int accepted_after(void) {
  const char *desktop = getenv("XDG_CURRENT_DESKTOP");
  return desktop && strcasestr(desktop, "gnome") ? GNOME_ACCEPTED_MS : ACCEPTED_MS;
}

static bool tell(int device, int type, int code, int value) {
  struct input_event event = {.type = type, .code = code, .value = value};
  return write(device, &event, sizeof(event)) == sizeof(event);
}
static bool turn(int device, int key, bool down) {
  return tell(device, EV_KEY, key, down) && tell(device, EV_SYN, SYN_REPORT, 0);
}

static bool plug_in(int device) {
  struct uinput_setup setup = {.id = {.bustype = BUS_VIRTUAL, .vendor = 1, .product = 1}, .name = "Orvane keyboard"};
  if (ioctl(device, UI_SET_EVBIT, EV_KEY) < 0) return false;
  /* Only what has all the plain keys counts as a keyboard. */
  for (int key = 1; key <= PLAIN_KEYS; key++)
    if (ioctl(device, UI_SET_KEYBIT, key) < 0) return false;
  return ioctl(device, UI_DEV_SETUP, &setup) >= 0 && ioctl(device, UI_DEV_CREATE) >= 0;
}

/* Caps Lock may lie on its usual key. */
static int place_of_control(void) {
  Display *display = XOpenDisplay(NULL);
  if (!display) return KEY_LEFTCTRL;
  const int place = find_place(display, XK_Control_L, KEY_LEFTCTRL);
  XCloseDisplay(display);
  return place;
}

/* Insert lies on the same key whatever the layout. */
int press_with_uinput(Display *display, const Request *request) {
  (void)display;
  const int modifier = request->copy ? place_of_control() : KEY_LEFTSHIFT;
  const int hold_ms = key_hold_ms();
  int device = open("/dev/uinput", O_WRONLY | O_NONBLOCK);
  if (device < 0 || !plug_in(device)) {
    perror("/dev/uinput");
    return 1;
  }
  usleep(accepted_after() * MILLISECOND);
  bool sent = turn(device, modifier, true) && turn(device, KEY_INSERT, true);
  usleep(hold_ms * MILLISECOND);
  sent = sent && turn(device, KEY_INSERT, false) && turn(device, modifier, false);
  usleep(READ_MS * MILLISECOND);
  ioctl(device, UI_DEV_DESTROY);
  close(device);
  return sent ? 0 : 1;
}
