#define _GNU_SOURCE
#include "keyHold.h"
#include <gio/gio.h>
#include <stdbool.h>
#include <string.h>

/* A busy desktop begins to count later. */
enum { SURELY_MS = 50 };
enum { INPUT_METHOD_MS = 50, ANSWER_MS = 500 };

/* Slow keys count only once they have been down for a while, for users whose hands brush others. */
static int slow_keys_ms(void) {
  GSettingsSchemaSource *schemas = g_settings_schema_source_get_default();
  if (!schemas) return 0;
  g_autoptr(GSettingsSchema) known =
      g_settings_schema_source_lookup(schemas, "org.gnome.desktop.a11y.keyboard", TRUE);
  if (!known) return 0;
  g_autoptr(GSettings) keyboard = g_settings_new_full(known, NULL, NULL);
  const bool is_on = g_settings_get_boolean(keyboard, "slowkeys-enable");
  return is_on ? g_settings_get_int(keyboard, "slowkeys-delay") + SURELY_MS : 0;
}

/*
 * KWin hands a key to the input method first, but tells programs at once that Shift is up again: Shift+Insert would come as
 * Insert alone, with which they overwrite from then on. One that is too busy to answer may have an input method.
 */
static bool may_have_input_method(void) {
  g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SESSION, NULL, NULL);
  if (!bus) return false;
  g_autoptr(GError) failure = NULL;
  g_autoptr(GVariant) available = NULL;
  g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
      bus, "org.kde.KWin", "/VirtualKeyboard", "org.freedesktop.DBus.Properties", "Get",
      g_variant_new("(ss)", "org.kde.kwin.VirtualKeyboard", "available"), G_VARIANT_TYPE("(v)"),
      G_DBUS_CALL_FLAGS_NO_AUTO_START, ANSWER_MS, NULL, &failure);
  if (!answer) return g_error_matches(failure, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
  g_variant_get(answer, "(v)", &available);
  return g_variant_get_boolean(available);
}

int key_hold_ms(void) {
  const char *desktop = g_getenv("XDG_CURRENT_DESKTOP");
  if (desktop && strcasestr(desktop, "gnome")) return slow_keys_ms();
  if (desktop && strcasestr(desktop, "kde")) return may_have_input_method() ? INPUT_METHOD_MS : 0;
  return 0;
}
