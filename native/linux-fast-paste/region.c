/* Keeps the part of a window that takes the pointer. One line in asks for a region, one line out says that it holds. */
#include "program.h"
#include <X11/extensions/shape.h>
#include <math.h>
#include <string.h>

/* The region counts in the page's own pixels, so the page's size comes with it. */
static bool apply(Display *display, Window window, const char *line) {
  XWindowAttributes real;
  if (!XGetWindowAttributes(display, window, &real)) return false;
  if (!strcmp(line, "full\n")) {
    XShapeCombineMask(display, window, ShapeInput, 0, 0, None, ShapeSet);
    return true;
  }
  double page_width, page_height, x, y, width, height;
  if (sscanf(line, "%lf %lf %lf %lf %lf %lf", &page_width, &page_height, &x, &y, &width, &height) != 6) return false;
  if (!(page_width > 0) || !(page_height > 0)) return false;
  double across = real.width / page_width, down = real.height / page_height;
  double left = floor(x * across), top = floor(y * down);
  XRectangle box = {left, top, ceil((x + width) * across) - left, ceil((y + height) * down) - top};
  bool empty = width <= 0 || height <= 0;
  XShapeCombineRectangles(display, window, ShapeInput, 0, 0, &box, empty ? 0 : 1, ShapeSet, Unsorted);
  return true;
}

int serve_input_region(Display *display, const Request *request) {
  char line[256];
  while (fgets(line, sizeof(line), stdin)) {
    if (!apply(display, request->window, line)) return 1;
    XSync(display, False);
    puts("OK");
    fflush(stdout);
  }
  return 0;
}
