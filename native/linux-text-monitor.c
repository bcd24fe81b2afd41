/*
 * Watches the field that a text was just pasted into, and prints each new value of it. It stays with that field, and
 * never reads a password.
 */
#include "accessibility/focus.h"
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { LONGEST_WATCH_S = 60, LOOKS = 5, PAUSE_MS = 200 };

static struct {
  Element field;
  char *value;
  guint pending;
} watch;

static int say(const char *line) {
  puts(line);
  return 0;
}

static bool find_field(Element *field) {
  Element window;
  return find_active_window(&window) && find_focused(&window, field);
}

/*
 * Tells the letters beside the caret, too. Some programs take text in parts that they do not show as fields. A text that
 * they show as selected tells more.
 */
static int probe_editable(void) {
  Element field;
  if (!find_field(&field)) return say("UNKNOWN");
  if (is_open_field(&field)) {
    gunichar before, behind;
    letters_beside_caret(&field, &before, &behind);
    printf("EDITABLE %u %u\n", before, behind);
    return 0;
  }
  g_autofree char *selected = read_selected_text(&field);
  return say(selected && *selected ? "NOT_EDITABLE" : "UNKNOWN");
}

/* Without its blanks, which fields treat each in its own way. */
static char *letters_of(const char *text) {
  GString *letters = g_string_new(NULL);
  for (; *text; text = g_utf8_next_char(text))
    if (!g_unichar_isspace(g_utf8_get_char(text))) g_string_append_unichar(letters, g_utf8_get_char(text));
  return g_string_free(letters, FALSE);
}

static char *read_pasted_text(void) {
  GString *pasted = g_string_new(NULL);
  char part[4096];
  for (size_t size; (size = fread(part, 1, sizeof(part), stdin));) g_string_append_len(pasted, part, size);
  return letters_of(g_utf8_make_valid(pasted->str, pasted->len));
}

static void print_value(const char *label) {
  g_autofree char *encoded = g_base64_encode((guchar *)watch.value, strlen(watch.value));
  printf("%s_B64:%s\n", label, encoded);
  fflush(stdout);
}

/* An emptied field was sent, or given up. What is typed into it next has nothing to do with what was pasted. */
static gboolean report(gpointer ignored) {
  (void)ignored;
  watch.pending = 0;
  char *value = read_text(&watch.field);
  if (!value || !*value) exit(0);
  bool changed = strcmp(value, watch.value);
  g_free(watch.value);
  watch.value = value;
  if (changed) print_value("CHANGED");
  return G_SOURCE_REMOVE;
}

/* A page tells of a paragraph that changed, which is a part of the field. */
static void on_change(GDBusConnection *bus, const char *sender, const char *path, const char *interface,
                      const char *signal, GVariant *values, gpointer data) {
  (void)bus, (void)path, (void)interface, (void)signal, (void)values, (void)data;
  if (!watch.pending && !strcmp(sender, watch.field.program)) watch.pending = g_idle_add(report, NULL);
}

/* Programs tell of changes only while somebody has asked for them, and some show their parts only then. */
static void listen(GDBusConnection *bus) {
  g_dbus_connection_signal_subscribe(bus, NULL, "org.a11y.atspi.Event.Object", "TextChanged", NULL, NULL,
                                     G_DBUS_SIGNAL_FLAGS_NONE, on_change, NULL, NULL);
  GVariant *event = g_variant_new("(s@ass)", "object:text-changed", g_variant_new_strv(NULL, 0), "");
  g_dbus_connection_call(bus, "org.a11y.atspi.Registry", "/org/a11y/atspi/registry", "org.a11y.atspi.Registry",
                         "RegisterEvent", event, NULL, G_DBUS_CALL_FLAGS_NONE, -1, NULL, NULL, NULL);
}

/* The text may still be on its way. A field that never gets it is not the one that was pasted into. */
static const char *await_text(const char *pasted) {
  const char *problem = "NO_ELEMENT";
  for (int looks = 0; looks < LOOKS; looks++, g_usleep(PAUSE_MS * 1000)) {
    if (!find_field(&watch.field)) continue;
    problem = "NO_VALUE";
    if (!is_open_field(&watch.field)) break;
    watch.value = read_text(&watch.field);
    if (watch.value && strstr(letters_of(watch.value), pasted)) return NULL;
  }
  return problem;
}

static int watch_field(void) {
  alarm(LONGEST_WATCH_S);
  const char *pasted = read_pasted_text();
  GDBusConnection *bus = accessibility_bus();
  if (!bus) return say("NO_ELEMENT");
  listen(bus);
  const char *problem = await_text(pasted);
  if (problem) return say(problem);
  print_value("FIRST");
  g_main_loop_run(g_main_loop_new(NULL, FALSE));
  return 0;
}

int main(int count, char **arguments) {
  if (count == 1) return watch_field();
  if (count == 2 && !strcmp(arguments[1], "--probe-editable")) return probe_editable();
  fputs("Unknown arguments\n", stderr);
  return 2;
}
