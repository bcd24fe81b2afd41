/* What the accessibility bus knows of the program in front, where the display server does not tell. */
#include "../accessibility/focus.h"
#include "program.h"
#include <string.h>

/*
 * Our pill goes on calling itself active while a program is in front that this bus does not know. Our windows are X11's:
 * its display server names the one that really is.
 */
static bool find_front(Element *window) {
  if (!find_active_window(window)) return false;
  if (!is_own(window)) return true;
  Display *display = XOpenDisplay(NULL);
  if (!display) return false;
  Target target = find_target(display, None);
  XCloseDisplay(display);
  return target.pid == process_of(window);
}

int print_accessible_target(Display *display, const Request *request) {
  (void)display, (void)request;
  Element window;
  guint32 process = find_front(&window) ? process_of(&window) : 0;
  if (process) printf("TARGET ATSPI %u\n%s", process, is_file_dialog(&window) ? "FILE_DIALOG\n" : "");
  else if ((process = silent_process())) printf("SILENT ATSPI %u\n", process);
  else return NOBODY_IN_FRONT;
  return 0;
}

int print_accessible_selection(Display *display, const Request *request) {
  (void)display, (void)request;
  Element window, field;
  if (!find_front(&window) || !find_focused(&window, &field)) return NOBODY_IN_FRONT;
  g_autofree char *selected = read_selected_text(&field);
  if (!selected) return 1;
  g_autofree char *encoded = g_base64_encode((guchar *)selected, strlen(selected));
  if (*encoded) printf("ATSPI_SELECTED %u %s\n", process_of(&field), encoded);
  else printf("ATSPI_NONE %u\n", process_of(&field));
  return 0;
}
