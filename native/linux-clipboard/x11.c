/* Keeps the clipboard of X11 for a program that has ended. */
#include "forms.h"
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <string.h>

/* A property takes no more than 256 kB at once. */
enum { PIECE = 250000, MOST_READERS = 64 };

/* A large form on its way in pieces. */
typedef struct {
  Window reader;
  Atom property, type;
  const Form *form;
  size_t sent;
} Transfer;

static Display *display;
static Atom clipboard, targets, incremental;
static Transfer transfers[MOST_READERS];

static int readers_may_vanish(Display *of, XErrorEvent *error) {
  (void)of, (void)error;
  return 0;
}

static void write_property(Window reader, Atom property, Atom type, int bits, const void *values, int count) {
  XChangeProperty(display, reader, property, type, bits, PropModeReplace, values, count);
}

static bool begin_transfer(Transfer begun) {
  for (int i = 0; i < MOST_READERS; i++) {
    if (transfers[i].form) continue;
    transfers[i] = begun;
    long size = begun.form->size;
    XSelectInput(display, begun.reader, PropertyChangeMask);
    write_property(begun.reader, begun.property, incremental, 32, &size, 1);
    return true;
  }
  return false;
}

/* The reader has taken the piece before; an empty one tells it that there are no more. */
static void send_piece(const XPropertyEvent *taken) {
  for (int i = 0; i < MOST_READERS; i++) {
    Transfer *transfer = &transfers[i];
    if (!transfer->form || transfer->reader != taken->window || transfer->property != taken->atom) continue;
    size_t left = transfer->form->size - transfer->sent, size = left < PIECE ? left : PIECE;
    write_property(transfer->reader, transfer->property, transfer->type, 8, transfer->form->bytes + transfer->sent, size);
    transfer->sent += size;
    if (size == 0) transfer->form = NULL;
    return;
  }
}

static bool hand(const Forms *forms, const Atom *names, const XSelectionRequestEvent *request, Atom property) {
  if (request->target == targets) {
    Atom offered[forms->count + 1];
    memcpy(offered, names, forms->count * sizeof(Atom));
    offered[forms->count] = targets;
    write_property(request->requestor, property, XA_ATOM, 32, offered, forms->count + 1);
    return true;
  }
  for (int i = 0; i < forms->count; i++) {
    const Form *form = &forms->list[i];
    if (names[i] != request->target) continue;
    if (form->size > PIECE)
      return begin_transfer((Transfer){request->requestor, property, request->target, form, 0});
    write_property(request->requestor, property, request->target, 8, form->bytes, form->size);
    return true;
  }
  return false;
}

static void answer(const Forms *forms, const Atom *names, const XSelectionRequestEvent *request) {
  /* Older programs name no property. */
  Atom property = request->property ? request->property : request->target;
  if (!hand(forms, names, request, property)) property = None;
  XEvent reply = {.xselection = {.type = SelectionNotify,
                                 .requestor = request->requestor,
                                 .selection = request->selection,
                                 .target = request->target,
                                 .property = property,
                                 .time = request->time}};
  XSendEvent(display, request->requestor, False, 0, &reply);
}

int keep_on_x11(const Forms *forms) {
  display = XOpenDisplay(NULL);
  if (!display) return 1;
  XSetErrorHandler(readers_may_vanish);
  clipboard = XInternAtom(display, "CLIPBOARD", False);
  targets = XInternAtom(display, "TARGETS", False);
  incremental = XInternAtom(display, "INCR", False);
  Atom names[forms->count];
  for (int i = 0; i < forms->count; i++) names[i] = XInternAtom(display, forms->list[i].name, False);
  Window owner = XCreateSimpleWindow(display, DefaultRootWindow(display), -10, -10, 1, 1, 0, 0, 0);
  XSetSelectionOwner(display, clipboard, owner, CurrentTime);
  if (XGetSelectionOwner(display, clipboard) != owner) return 1;
  serve_in_background();
  for (XEvent event;;) {
    XNextEvent(display, &event);
    if (event.type == SelectionRequest) answer(forms, names, &event.xselectionrequest);
    if (event.type == PropertyNotify && event.xproperty.state == PropertyDelete) send_piece(&event.xproperty);
    if (event.type == SelectionClear) return 0;
  }
}
