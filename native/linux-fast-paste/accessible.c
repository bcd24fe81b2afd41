/* What the accessibility bus knows of the program in front, where the display server does not tell. */
#include "../accessibility/focus.h"
#include "program.h"
#include <string.h>

int print_accessible_target(Display *display, const Request *request) {
  (void)display, (void)request;
  Element window;
  guint32 process = find_active_window(&window) ? process_of(&window) : 0;
  if (!process) return NOBODY_IN_FRONT;
  printf("TARGET ATSPI %u\n", process);
  return 0;
}

int print_accessible_selection(Display *display, const Request *request) {
  (void)display, (void)request;
  Element window, field;
  if (!find_active_window(&window) || !find_focused(&window, &field)) return NOBODY_IN_FRONT;
  g_autofree char *selected = read_selected_text(&field);
  if (!selected) return 1;
  g_autofree char *encoded = g_base64_encode((guchar *)selected, strlen(selected));
  if (*encoded) printf("ATSPI_SELECTED %u %s\n", process_of(&field), encoded);
  else printf("ATSPI_NONE %u\n", process_of(&field));
  return 0;
}
