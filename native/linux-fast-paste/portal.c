/* Presses keys with the consent of a Wayland desktop, which its portal asks the user for. */
#include "program.h"
#include <gio/gio.h>
#include <stdlib.h>

enum { REFUSED = 3, NO_KEY_SYMBOLS = 6 };
enum { BY_USER = 1 };
enum { KEYBOARD = 1, KEEP_UNTIL_REVOKED = 2, FOCUS_MS = 300, READ_MS = 30 };

static const char portal[] = "org.freedesktop.portal.Desktop";
static const char object[] = "/org/freedesktop/portal/desktop";
static const char remote_desktop[] = "org.freedesktop.portal.RemoteDesktop";

static void give_up(int code, const char *reason) {
  fprintf(stderr, "%s\n", reason);
  exit(code);
}

static GVariant *call(GDBusConnection *bus, const char *path, const char *interface, const char *method,
                      GVariant *values, GError **error) {
  return g_dbus_connection_call_sync(bus, portal, path, interface, method, values, NULL, G_DBUS_CALL_FLAGS_NONE, -1,
                                     NULL, error);
}

typedef struct {
  GMainLoop *loop;
  guint32 problem;
  GVariant *results;
} Answer;

static void on_response(GDBusConnection *bus, const char *sender, const char *path, const char *interface,
                        const char *signal, GVariant *values, gpointer data) {
  (void)bus, (void)sender, (void)path, (void)interface, (void)signal;
  Answer *answer = data;
  g_variant_get(values, "(u@a{sv})", &answer->problem, &answer->results);
  g_main_loop_quit(answer->loop);
}

/*
 * The portal answers a request later, by a signal. Its path follows from our name on the bus and a token that we
 * choose, so that we can listen before we ask. `before` are the values in front of the options.
 */
static GVariant *ask(GDBusConnection *bus, const char *method, const char *const before[], GVariantDict *options) {
  char *name = g_strdelimit(g_strdup(g_dbus_connection_get_unique_name(bus) + 1), ".", '_');
  char *token = g_strdup_printf("orvane_%s", method);
  char *path = g_strdup_printf("%s/request/%s/%s", object, name, token);
  Answer answer = {.loop = g_main_loop_new(NULL, FALSE)};
  g_dbus_connection_signal_subscribe(bus, portal, "org.freedesktop.portal.Request", "Response", path, NULL,
                                     G_DBUS_SIGNAL_FLAGS_NONE, on_response, &answer, NULL);

  g_variant_dict_insert(options, "handle_token", "s", token);
  GVariant *values[3];
  int count = 0;
  for (; before[count]; count++)
    values[count] = count ? g_variant_new_string(before[count]) : g_variant_new_object_path(before[count]);
  values[count++] = g_variant_dict_end(options);
  GError *error = NULL;
  if (!call(bus, object, remote_desktop, method, g_variant_new_tuple(values, count), &error))
    give_up(1, error->message);
  g_main_loop_run(answer.loop);
  if (answer.problem == BY_USER) give_up(REFUSED, "The user refused");
  if (answer.problem) give_up(1, "The desktop did not carry out the request");
  return answer.results;
}

static const char *open_session(GDBusConnection *bus, const char *restore_token) {
  GVariantDict options;
  const char *session = NULL;
  g_variant_dict_init(&options, NULL);
  g_variant_dict_insert(&options, "session_handle_token", "s", "orvane");
  g_variant_lookup(ask(bus, "CreateSession", (const char *[]){NULL}, &options), "session_handle", "&s", &session);
  if (!session) give_up(1, "The portal opened no session");

  g_variant_dict_init(&options, NULL);
  g_variant_dict_insert(&options, "types", "u", KEYBOARD);
  g_variant_dict_insert(&options, "persist_mode", "u", KEEP_UNTIL_REVOKED);
  if (restore_token) g_variant_dict_insert(&options, "restore_token", "s", restore_token);
  ask(bus, "SelectDevices", (const char *[]){session, NULL}, &options);

  g_variant_dict_init(&options, NULL);
  GVariant *granted = ask(bus, "Start", (const char *[]){session, "", NULL}, &options);
  guint32 devices = 0;
  const char *next_token = NULL;
  if (g_variant_lookup(granted, "restore_token", "&s", &next_token)) puts(next_token);
  g_variant_lookup(granted, "devices", "u", &devices);
  if (!(devices & KEYBOARD)) give_up(REFUSED, "The user shared no keyboard");
  return session;
}

static void turn(GDBusConnection *bus, const char *session, KeySym symbol, guint32 down) {
  GError *error = NULL;
  GVariant *values = g_variant_new("(oa{sv}iu)", session, NULL, (gint32)symbol, down);
  if (call(bus, object, remote_desktop, "NotifyKeyboardKeysym", values, &error)) return;
  bool unknown = g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_UNKNOWN_METHOD) ||
                 g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_NOT_SUPPORTED);
  give_up(unknown ? NO_KEY_SYMBOLS : 1, error->message);
}

int press_with_portal(Display *display, const Request *request) {
  (void)display;
  GError *error = NULL;
  GDBusConnection *bus = g_bus_get_sync(G_BUS_TYPE_SESSION, NULL, &error);
  if (!bus) give_up(1, error->message);
  const char *session = open_session(bus, request->restore_token);
  /* The window that asked the user gives the focus back a moment after he has agreed. */
  if (!request->restore_token) g_usleep(FOCUS_MS * 1000);
  const KeySym *keys = keys_of(request->chord, request->copy);
  int count = 0;
  for (; keys[count]; count++) turn(bus, session, keys[count], true);
  while (count--) turn(bus, session, keys[count], false);
  g_usleep(READ_MS * 1000);
  call(bus, session, "org.freedesktop.portal.Session", "Close", NULL, NULL);
  return 0;
}
