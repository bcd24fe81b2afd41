#define _GNU_SOURCE
#include "slowKeys.h"
#include <gio/gio.h>
#include <stdbool.h>
#include <string.h>

/* A busy desktop begins to count later. */
enum { SURELY_MS = 50 };

int slow_keys_ms(void) {
  const char *desktop = g_getenv("XDG_CURRENT_DESKTOP");
  GSettingsSchemaSource *schemas = g_settings_schema_source_get_default();
  if (!desktop || !strcasestr(desktop, "gnome") || !schemas) return 0;
  g_autoptr(GSettingsSchema) known =
      g_settings_schema_source_lookup(schemas, "org.gnome.desktop.a11y.keyboard", TRUE);
  if (!known) return 0;
  g_autoptr(GSettings) keyboard = g_settings_new_full(known, NULL, NULL);
  const bool is_on = g_settings_get_boolean(keyboard, "slowkeys-enable");
  return is_on ? g_settings_get_int(keyboard, "slowkeys-delay") + SURELY_MS : 0;
}
