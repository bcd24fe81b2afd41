/* Asks the desktop's portal, which asks the user. An older one also presses the keys. */
#include "../accessibility/keyHold.h"
#include "keyboard.h"
#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/*
 * Only `Start` asks the user, who may take his time. A desktop that is silent before has got stuck, and keys that it presses
 * minutes later would go to another program.
 */
enum { ANSWER_MS = 5000 };
enum { KEYBOARD = 1, UNTIL_REVOKED = 2 };
enum { GRANTED, CANCELLED, UNANSWERED };

static const char portal[] = "org.freedesktop.portal.Desktop";
static const char place[] = "/org/freedesktop/portal/desktop";
static const char remote_desktop[] = "org.freedesktop.portal.RemoteDesktop";

static GDBusConnection *bus;
static const char *session;

typedef struct {
  GMainLoop *waiting;
  guint32 code;
  GVariant *results;
} Answer;

static void hear_answer(GDBusConnection *from, const char *sender, const char *path, const char *interface,
                        const char *signal, GVariant *values, gpointer data) {
  (void)from, (void)sender, (void)path, (void)interface, (void)signal;
  Answer *answer = data;
  g_variant_get(values, "(u@a{sv})", &answer->code, &answer->results);
  g_main_loop_quit(answer->waiting);
}

/* What the call itself answers does not matter, and some desktops answer it only after the user has. */
static void hear_failure(GObject *from, GAsyncResult *result, gpointer waiting) {
  g_autoptr(GError) failure = NULL;
  g_autoptr(GVariant) ignored = g_dbus_connection_call_finish(G_DBUS_CONNECTION(from), result, &failure);
  if (!ignored) g_main_loop_quit(waiting);
  g_main_loop_unref(waiting);
}

static gboolean give_up(gpointer waiting) {
  g_main_loop_quit(waiting);
  return G_SOURCE_CONTINUE;
}

/* No other program can guess it. */
static char *new_token(void) { return g_strdelimit(g_strdup_printf("orvane_%s", g_uuid_string_random()), "-", '_'); }

/* The answer comes as a signal from an object whose path follows from our name and a token of our choice. */
static Answer ask(const char *method, GVariantDict *options) {
  const bool asks_user = !strcmp(method, "Start");
  Answer answer = {.waiting = g_main_loop_new(NULL, FALSE), .code = UNANSWERED};
  g_autofree char *token = new_token();
  g_autofree char *name = g_strdelimit(g_strdup(g_dbus_connection_get_unique_name(bus) + 1), ".", '_');
  g_autofree char *path = g_strdup_printf("%s/request/%s/%s", place, name, token);
  guint hearing = g_dbus_connection_signal_subscribe(bus, portal, "org.freedesktop.portal.Request", "Response", path, NULL,
                                                     G_DBUS_SIGNAL_FLAGS_NONE, hear_answer, &answer, NULL);
  g_variant_dict_insert(options, "handle_token", "s", token);
  GVariantBuilder values;
  g_variant_builder_init(&values, G_VARIANT_TYPE_TUPLE);
  if (session) g_variant_builder_add(&values, "o", session);
  if (asks_user) g_variant_builder_add(&values, "s", "");
  g_variant_builder_add_value(&values, g_variant_dict_end(options));
  g_dbus_connection_call(bus, portal, place, remote_desktop, method, g_variant_builder_end(&values), NULL,
                         G_DBUS_CALL_FLAGS_NONE, G_MAXINT, NULL, hear_failure, g_main_loop_ref(answer.waiting));
  guint limit = asks_user ? 0 : g_timeout_add(ANSWER_MS, give_up, answer.waiting);
  g_main_loop_run(answer.waiting);
  if (limit) g_source_remove(limit);
  g_dbus_connection_signal_unsubscribe(bus, hearing);
  g_main_loop_unref(answer.waiting);
  return answer;
}

/* Whose questions these are. A desktop that knows no such call, or no entry of that name, goes on without. */
static void introduce(const char *application) {
  g_autoptr(GVariant) ignored = g_dbus_connection_call_sync(
      bus, portal, place, "org.freedesktop.host.portal.Registry", "Register",
      g_variant_new("(sa{sv})", application, NULL), NULL, G_DBUS_CALL_FLAGS_NONE, ANSWER_MS, NULL, NULL);
}

/* Less than zero where it has no such connection. */
static int connect_to_desktop(void) {
  g_autoptr(GUnixFDList) files = NULL;
  g_autoptr(GVariant) answer = g_dbus_connection_call_with_unix_fd_list_sync(
      bus, portal, place, remote_desktop, "ConnectToEIS", g_variant_new("(oa{sv})", session, NULL), G_VARIANT_TYPE("(h)"),
      G_DBUS_CALL_FLAGS_NONE, ANSWER_MS, NULL, &files, NULL, NULL);
  return answer && files ? g_unix_fd_list_get(files, 0, NULL) : -1;
}

static void hear_end(GDBusConnection *from, const char *sender, const char *path, const char *interface, const char *signal,
                     GVariant *values, gpointer data) {
  (void)from, (void)sender, (void)path, (void)interface, (void)signal, (void)values, (void)data;
  exit(0);
}

/* Waits for each: calls that are under way together are carried out in any order. */
static bool turn(int key, guint32 down) {
  g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
      bus, portal, place, remote_desktop, "NotifyKeyboardKeycode", g_variant_new("(oa{sv}iu)", session, NULL, key, down),
      NULL, G_DBUS_CALL_FLAGS_NONE, ANSWER_MS, NULL, NULL);
  return answer;
}

bool press_singly(const int *keys, int count) {
  const int hold_ms = key_hold_ms();
  bool are_down = true;
  for (int i = 0; i < count; i++) are_down = turn(keys[i], true) && are_down;
  g_usleep(hold_ms * G_TIME_SPAN_MILLISECOND);
  /* The modifier first: it is the one that changes what the user types. */
  for (int i = 0; i < count; i++) turn(keys[i], false);
  return are_down;
}

int ask_for_keyboard(const char *application, const char *token, int *connection) {
  bus = g_bus_get_sync(G_BUS_TYPE_SESSION, NULL, NULL);
  if (!bus) return FAILED;
  introduce(application);

  GVariantDict options;
  g_autofree char *session_token = new_token();
  const char *next;
  g_variant_dict_init(&options, NULL);
  g_variant_dict_insert(&options, "session_handle_token", "s", session_token);
  Answer created = ask("CreateSession", &options);
  if (created.code || !g_variant_lookup(created.results, "session_handle", "&s", &session)) return FAILED;

  g_variant_dict_init(&options, NULL);
  g_variant_dict_insert(&options, "types", "u", KEYBOARD);
  g_variant_dict_insert(&options, "persist_mode", "u", UNTIL_REVOKED);
  if (token) g_variant_dict_insert(&options, "restore_token", "s", token);
  if (ask("SelectDevices", &options).code) return FAILED;

  g_variant_dict_init(&options, NULL);
  Answer started = ask("Start", &options);
  if (started.code) return started.code == CANCELLED ? REFUSED : FAILED;
  guint32 devices = 0;
  g_variant_lookup(started.results, "devices", "u", &devices);
  /* Some desktops let him share a session without any device. */
  if (!(devices & KEYBOARD)) return REFUSED;
  if (g_variant_lookup(started.results, "restore_token", "&s", &next)) printf("TOKEN %s\n", next);
  *connection = connect_to_desktop();
  if (*connection < 0)
    g_dbus_connection_signal_subscribe(bus, portal, "org.freedesktop.portal.Session", "Closed", session, NULL,
                                       G_DBUS_SIGNAL_FLAGS_NONE, hear_end, NULL, NULL);
  return 0;
}
