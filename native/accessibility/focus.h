/* Asks the accessibility bus what has the focus. It only ever reads. */
#pragma once
#include <gio/gio.h>
#include <stdbool.h>

/* A window, a field or any other part of a program. */
typedef struct {
  char *program; /* its name on the bus */
  char *path;
  bool is_paragraph; /* of a document, whose others may be marked together with it */
} Element;

/* NULL where the desktop has no such bus. */
GDBusConnection *accessibility_bus(void);
bool find_active_window(Element *window);
/* After a search in vain: the process that kept it from an answer, and so may well be in front. 0 when there is none. */
guint32 silent_process(void);
/* Whether the program that runs us started it, too. */
bool is_own(const Element *window);
bool find_focused(const Element *window, Element *focused);
/* In which the user names a file, or looks for one. */
bool is_file_dialog(const Element *window);
/* 0 when it cannot be told. */
guint32 process_of(const Element *element);
/* The user can type into it, and what he types is no secret. */
bool is_open_field(const Element *element);
/* The text, to be freed. NULL when there is none, a secret, or more than anybody dictates into. */
char *read_text(const Element *element);
/* Likewise; empty when nothing is selected. NULL also for what may lie across paragraphs. */
char *read_selected_text(const Element *element);
/* 0 when there is none, or it cannot be told. */
void letters_beside_caret(const Element *element, gunichar *before, gunichar *behind);
