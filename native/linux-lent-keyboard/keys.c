/*
 * Presses keys over a connection that the desktop has opened for that. All keys of a chord go in one piece: a letter that the
 * user types between them would become a command. The few messages that this takes are written here as the protocol has them.
 */
#include "../accessibility/keyHold.h"
#include "keyboard.h"
#include <glib.h>
#include <poll.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

/* On a busy machine. */
enum { ANSWER_MS = 5000 };
enum { SENDER = 2 };

/* Requests and events, by their numbers within the kind of object that they belong to. */
enum { HANDSHAKE_VERSION = 0, FINISH = 1, CONTEXT_TYPE = 2, NAME = 3, INTERFACE_VERSION = 4 };
enum { SYNC = 0, PONG = 0, BIND = 1, START_EMULATING = 1, STOP_EMULATING = 2, FRAME = 3, KEY = 1 };
enum { VERSION_TOLD = 0, CONNECTED = 2, DISCONNECTED = 0, SEAT_ADDED = 1, PING = 3 };
enum { CAPABILITY = 2, SEAT_DONE = 3, DEVICE_ADDED = 4, INTERFACE_ADDED = 5, RESUMED = 7, PAUSED = 8, REMOVED = 0 };

static const char keyboard_interface[] = "ei_keyboard";
static const char *const interfaces[] = {"ei_connection", "ei_callback", "ei_pingpong",
                                         "ei_seat",       "ei_device",   keyboard_interface};

static int connection = -1;
/* Those that the desktop has made. The first one is there from the beginning. */
static const guint64 handshake = 0;
static guint64 desktop, seat, device, keyboard, keyboard_capability;
static guint32 serial, sequence, answered;
static bool is_ready;

/* All requests until they are sent. */
static guint32 requests[256];
static int count, begun;

static void begin(guint64 object, guint32 request) {
  begun = count;
  memcpy(requests + count, &object, sizeof(object));
  requests[count + 3] = request;
  count += 4;
  requests[begun + 2] = (count - begun) * 4;
}
static void add(guint32 value) {
  requests[count++] = value;
  requests[begun + 2] = (count - begun) * 4;
}
static void add_long(guint64 value) {
  guint32 halves[2];
  memcpy(halves, &value, sizeof(value));
  add(halves[0]);
  add(halves[1]);
}
static void add_text(const char *text) {
  guint32 words[8] = {0};
  const guint32 size = strlen(text) + 1;
  memcpy(words, text, size);
  add(size);
  for (guint32 i = 0; i < (size + 3) / 4; i++) add(words[i]);
}
static bool send_requests(void) {
  const ssize_t size = count * 4;
  count = 0;
  return send(connection, requests, size, MSG_NOSIGNAL) == size;
}

typedef struct {
  guint64 object;
  guint32 size, kind;
  guint32 values[1024];
} Event;

/* The files that come along, which describe the keyboard's layout, are left out so. */
static bool receive(void *bytes, size_t size) { return !size || recv(connection, bytes, size, MSG_WAITALL) == (ssize_t)size; }
static bool read_event(Event *event) {
  const size_t head = offsetof(Event, values);
  return receive(event, head) && event->size >= head && event->size <= sizeof(*event) &&
         receive(event->values, event->size - head);
}
static guint64 long_at(const Event *event, int place) {
  guint64 value;
  memcpy(&value, event->values + place, sizeof(value));
  return value;
}
/* Behind an object's number and the text's size. */
static bool names_keyboard(const Event *event) { return !strcmp((const char *)(event->values + 3), keyboard_interface); }

static bool introduce(void) {
  begin(handshake, HANDSHAKE_VERSION);
  add(1);
  begin(handshake, CONTEXT_TYPE);
  add(SENDER);
  begin(handshake, NAME);
  add_text("Orvane");
  for (size_t i = 0; i < G_N_ELEMENTS(interfaces); i++) {
    begin(handshake, INTERFACE_VERSION);
    add_text(interfaces[i]);
    add(1);
  }
  begin(handshake, FINISH);
  return send_requests();
}

static bool heed_connection(const Event *event) {
  if (event->kind == SEAT_ADDED) seat = long_at(event, 0);
  if (event->kind != PING) return event->kind != DISCONNECTED;
  begin(long_at(event, 0), PONG);
  add_long(0);
  return send_requests();
}

static bool heed_seat(const Event *event) {
  if (event->kind == CAPABILITY && names_keyboard(event)) keyboard_capability = long_at(event, 0);
  if (event->kind == DEVICE_ADDED) {
    device = long_at(event, 0);
    is_ready = false;
  }
  if (event->kind != SEAT_DONE) return true;
  begin(seat, BIND);
  add_long(keyboard_capability);
  return send_requests();
}

/* Another layout comes with another device. */
static void heed_device(const Event *event) {
  if (event->kind == INTERFACE_ADDED && names_keyboard(event)) keyboard = long_at(event, 0);
  if (event->kind == RESUMED) serial = event->values[0];
  if (event->kind == RESUMED || event->kind == PAUSED || event->kind == REMOVED) is_ready = event->kind == RESUMED;
}

static bool heed(const Event *event) {
  if (event->object == handshake) {
    if (event->kind == VERSION_TOLD) return introduce();
    if (event->kind == CONNECTED) desktop = long_at(event, 1);
  } else if (event->object == desktop) {
    return heed_connection(event);
  } else if (event->object == seat) {
    return heed_seat(event);
  } else if (event->object == device) {
    heed_device(event);
  } else if (event->object == sequence) {
    answered = sequence;
  }
  return true;
}

static bool has_said_something(int wait_ms) {
  struct pollfd desktop_speaks = {connection, POLLIN, 0};
  return poll(&desktop_speaks, 1, wait_ms) > 0;
}

bool heed_desktop(void) {
  Event event;
  while (has_said_something(0))
    if (!read_event(&event) || !heed(&event)) return false;
  return true;
}

static bool until_ready(void) {
  const gint64 end = g_get_monotonic_time() + ANSWER_MS * G_TIME_SPAN_MILLISECOND;
  while (connection >= 0 && heed_desktop()) {
    const int left = (end - g_get_monotonic_time()) / G_TIME_SPAN_MILLISECOND;
    if (is_ready && answered == sequence) return true;
    if (left <= 0 || !has_said_something(left)) return false;
  }
  return false;
}

bool plug_in(int opened) {
  connection = opened;
  return until_ready();
}

static void turn(int key, bool down) {
  begin(keyboard, KEY);
  add(key);
  add(down);
  begin(device, FRAME);
  add(serial);
  add_long(g_get_monotonic_time());
}

/* Answers whether the desktop has taken them. One that is still busy has, too: pressed once more, they would paste twice. */
static bool send_keys(void) {
  begin(desktop, SYNC);
  add_long(++sequence);
  add(1);
  if (!send_requests()) return false;
  until_ready();
  return heed_desktop();
}

bool press(const int *keys, int number) {
  const int hold_ms = key_hold_ms();
  if (!until_ready()) return false;
  begin(device, START_EMULATING);
  add(serial);
  add(++sequence);
  for (int i = 0; i < number; i++) turn(keys[i], true);
  if (hold_ms) {
    if (!send_keys()) return false;
    g_usleep(hold_ms * G_TIME_SPAN_MILLISECOND);
  }
  /* The modifier first: it is the one that changes what the user types. */
  for (int i = 0; i < number; i++) turn(keys[i], false);
  begin(device, STOP_EMULATING);
  add(serial);
  return send_keys();
}
