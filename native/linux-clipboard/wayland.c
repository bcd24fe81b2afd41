/*
 * The clipboard of Wayland's own programs. Desktops with a "data control" let a program without a window read and keep it.
 * The few messages that this takes are written here as the protocol has them.
 */
#define _GNU_SOURCE
#include "forms.h"
#include <poll.h>
#include <signal.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <time.h>
#include <unistd.h>

/* After READING_S no further form is begun: the user waits for his text. */
enum { NO_DATA_CONTROL = 3, ANSWER_MS = 1000, READING_S = 2, MOST_BYTES = 256 << 20, MOST_FILES = 28, MOST_NAMES = 256 };

/* Our objects, in the order in which they are made. The desktop makes its own from the second half of the numbers on. */
enum { DISPLAY = 1, REGISTRY, FIRST_SYNC, SEAT, MANAGER, DEVICE, SOURCE, SECOND_SYNC };
enum { SYNC = 0, GET_REGISTRY = 1, BIND = 0, CREATE_SOURCE = 0, GET_DEVICE = 1, SET_SELECTION = 0, SET_MARKED = 2, OFFER = 0, RECEIVE = 0 };
enum { GLOBAL = 0, DONE = 0, SEND = 0, CANCELLED = 1, DATA_OFFER = 0, SELECTION = 1, OFFERED = 0 };

static int connection = -1;
static struct {
  uint32_t words[1024];
  int count;
} message;
/* They come ahead of the messages that they belong to, in the same order. */
static struct {
  int list[MOST_FILES];
  int count;
} files;

static void begin(uint32_t object, int request) {
  message.words[0] = object;
  message.words[1] = request;
  message.count = 2;
}
static void add(uint32_t value) { message.words[message.count++] = value; }
static void add_text(const char *text) {
  size_t size = strlen(text) + 1;
  add(size);
  message.words[message.count + size / 4] = 0;
  memcpy(message.words + message.count, text, size);
  message.count += (size + 3) / 4;
}
static bool fits(const char *text) { return strlen(text) < sizeof(message.words) / 2; }

static bool send_with(int file) {
  char room[CMSG_SPACE(sizeof(int))] = {0};
  struct iovec part = {message.words, message.count * 4};
  struct msghdr whole = {.msg_iov = &part, .msg_iovlen = 1};
  message.words[1] |= message.count * 4 << 16;
  if (file >= 0) {
    whole.msg_control = room;
    whole.msg_controllen = sizeof(room);
    struct cmsghdr *head = CMSG_FIRSTHDR(&whole);
    *head = (struct cmsghdr){.cmsg_len = CMSG_LEN(sizeof(int)), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
    memcpy(CMSG_DATA(head), &file, sizeof(int));
  }
  return sendmsg(connection, &whole, MSG_NOSIGNAL) == message.count * 4;
}
static bool finish(void) { return send_with(-1); }

static void keep_files(const struct cmsghdr *head) {
  if (!head || head->cmsg_type != SCM_RIGHTS) return;
  int count = (head->cmsg_len - CMSG_LEN(0)) / sizeof(int);
  if (count > MOST_FILES - files.count) count = MOST_FILES - files.count;
  memcpy(files.list + files.count, CMSG_DATA(head), count * sizeof(int));
  files.count += count;
}

static int take_file(void) {
  if (files.count == 0) return -1;
  int first = files.list[0];
  memmove(files.list, files.list + 1, --files.count * sizeof(int));
  return first;
}

static bool receive(void *bytes, size_t size) {
  for (size_t got = 0; got < size;) {
    char room[CMSG_SPACE(MOST_FILES * sizeof(int))];
    struct iovec part = {(char *)bytes + got, size - got};
    struct msghdr whole = {.msg_iov = &part, .msg_iovlen = 1, .msg_control = room, .msg_controllen = sizeof(room)};
    ssize_t count = recvmsg(connection, &whole, MSG_CMSG_CLOEXEC);
    if (count <= 0) return false;
    got += count;
    keep_files(CMSG_FIRSTHDR(&whole));
  }
  return true;
}

typedef struct {
  uint32_t object;
  int kind;
  const uint32_t *values;
} Event;

static bool next_event(Event *event) {
  static uint32_t head[2], body[1 << 14];
  if (!receive(head, sizeof(head))) return false;
  size_t size = (head[1] >> 16) - sizeof(head);
  *event = (Event){head[0], head[1] & 0xffff, body};
  return size <= sizeof(body) && receive(body, size);
}

static bool connect_to_desktop(void) {
  const char *name = getenv("WAYLAND_DISPLAY"), *folder = getenv("XDG_RUNTIME_DIR");
  struct sockaddr_un address = {.sun_family = AF_UNIX};
  if (!name || !*name) name = "wayland-0";
  if (*name == '/') folder = "";
  if (!folder) return false;
  snprintf(address.sun_path, sizeof(address.sun_path), *name == '/' ? "%s%s" : "%s/%s", folder, name);
  connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  return connect(connection, (struct sockaddr *)&address, sizeof(address)) == 0;
}

static void bind_to(uint32_t name, const char *interface, uint32_t version, uint32_t object) {
  begin(REGISTRY, BIND);
  add(name);
  add_text(interface);
  add(version);
  add(object);
  finish();
}

/* What is marked takes the second version of the older manager. */
static bool ask_for_device(bool for_marked) {
  static const char *const managers[] = {"ext_data_control_manager_v1", "zwlr_data_control_manager_v1"};
  const uint32_t versions[] = {1, for_marked ? 2 : 1};
  uint32_t seat = 0, manager[2] = {0};
  begin(DISPLAY, GET_REGISTRY);
  add(REGISTRY);
  finish();
  begin(DISPLAY, SYNC);
  add(FIRST_SYNC);
  finish();
  for (Event event; next_event(&event) && event.object != FIRST_SYNC;) {
    if (event.object != REGISTRY || event.kind != GLOBAL) continue;
    const char *interface = (const char *)(event.values + 2);
    if (!seat && !strcmp(interface, "wl_seat")) seat = event.values[0];
    const uint32_t version = event.values[2 + (event.values[1] + 3) / 4];
    for (int i = 0; i < 2; i++)
      if (!strcmp(interface, managers[i]) && version >= versions[i]) manager[i] = event.values[0];
  }
  int known = manager[0] ? 0 : 1;
  if (!seat || !manager[known]) return false;
  bind_to(seat, "wl_seat", 1, SEAT);
  bind_to(manager[known], managers[known], versions[known], MANAGER);
  begin(MANAGER, GET_DEVICE);
  add(DEVICE);
  add(SEAT);
  return finish();
}

static bool open_clipboard(bool for_marked) {
  if (connect_to_desktop() && ask_for_device(for_marked)) return true;
  fputs("The desktop lets nobody keep its clipboard\n", stderr);
  return false;
}

/* It fetches what X11 programs paste. */
static int desktop_process(void) {
  struct ucred desktop = {0};
  socklen_t size = sizeof(desktop);
  getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &desktop, &size);
  return desktop.pid;
}

/* Another process writes: whoever reads may take as long as he likes. */
static void hand(const Form *form, int file, bool is_lent) {
  if (form && fork() == 0) {
    char name[32];
    /* While he waits for it he cannot have ended. */
    if (is_lent) {
      int reader = find_reader(file, name);
      const char *by = reader && reader == desktop_process() ? "DESKTOP" : "PROGRAM";
      dprintf(STDOUT_FILENO, "FETCHED %s %s %d %s\n", form->name, by, reader, name);
    }
    for (size_t sent = 0; sent < form->size;) {
      ssize_t count = write(file, form->bytes + sent, form->size - sent);
      if (count <= 0) break;
      sent += count;
    }
    _exit(0);
  }
  close(file);
}

static int serve(const Forms *forms, int request, bool is_lent) {
  if (!open_clipboard(request == SET_MARKED)) return NO_DATA_CONTROL;
  signal(SIGCHLD, SIG_IGN);
  begin(MANAGER, CREATE_SOURCE);
  add(SOURCE);
  finish();
  for (int i = 0; i < forms->count; i++) {
    if (!fits(forms->list[i].name)) continue;
    begin(SOURCE, OFFER);
    add_text(forms->list[i].name);
    finish();
  }
  begin(DEVICE, request);
  add(SOURCE);
  finish();
  begin(DISPLAY, SYNC);
  add(SECOND_SYNC);
  finish();
  for (Event event; next_event(&event);) {
    if (event.object == SECOND_SYNC && is_lent) dprintf(STDOUT_FILENO, "LENT\n");
    else if (event.object == SECOND_SYNC) serve_in_background();
    if (event.object == DISPLAY && event.kind == 0) return 1;
    if (event.object != SOURCE) continue;
    if (event.kind == CANCELLED) return 0;
    hand(find_form(forms, (const char *)(event.values + 1)), take_file(), is_lent);
  }
  return 1;
}

int keep_on_wayland(const Forms *forms) { return serve(forms, SET_SELECTION, false); }
int lend_on_wayland(const Forms *forms, bool as_marked) {
  return serve(forms, as_marked ? SET_MARKED : SET_SELECTION, true);
}

static struct {
  uint32_t number; /* 0 for an empty clipboard */
  char *names[MOST_NAMES];
  int count;
} offer;

/* What was marked with the mouse may be offered too, before or after the clipboard. */
static void find_offer(void) {
  bool is_found = false;
  begin(DISPLAY, SYNC);
  add(SOURCE);
  finish();
  for (Event event; next_event(&event) && event.object != SOURCE;) {
    if (is_found) continue;
    if (event.object == DEVICE && event.kind == DATA_OFFER) {
      offer.number = event.values[0];
      offer.count = 0;
    } else if (event.object == DEVICE && event.kind == SELECTION) {
      is_found = true;
      if (event.values[0] == 0) offer.number = offer.count = 0;
    } else if (event.object == offer.number && event.kind == OFFERED && offer.count < MOST_NAMES) {
      offer.names[offer.count++] = strdup((const char *)(event.values + 1));
    }
  }
}

int list_on_wayland(void) {
  if (!open_clipboard(false)) return NO_DATA_CONTROL;
  find_offer();
  for (int i = 0; i < offer.count; i++) puts(offer.names[i]);
  return 0;
}

/* False for one that its program does not hand out in time. */
static bool read_form(Form *form) {
  int ends[2];
  if (!fits(form->name) || pipe(ends) < 0) return false;
  begin(offer.number, RECEIVE);
  add_text(form->name);
  send_with(ends[1]);
  close(ends[1]);
  struct pollfd source = {ends[0], POLLIN, 0};
  ssize_t count = -1;
  for (size_t room = 0; form->size < MOST_BYTES && poll(&source, 1, ANSWER_MS) > 0; form->size += count) {
    if (room - form->size < 4096) form->bytes = realloc(form->bytes, room = 2 * room + 65536);
    count = read(ends[0], form->bytes + form->size, room - form->size);
    if (count <= 0) break;
  }
  close(ends[0]);
  return count == 0;
}

int print_from_wayland(char **names) {
  if (!open_clipboard(false)) return NO_DATA_CONTROL;
  find_offer();
  const time_t began = time(NULL);
  for (; offer.number && *names && time(NULL) - began < READING_S; names++) {
    Form form = {.name = *names};
    if (read_form(&form)) print_form(&form);
    free(form.bytes);
  }
  return 0;
}
