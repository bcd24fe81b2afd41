/* What stands on a clipboard: the same content in several forms, each under the name by which programs ask for it. */
#pragma once
#define _GNU_SOURCE
#include <stdbool.h>
#include <stddef.h>

typedef struct {
  char *name;
  char *bytes;
  size_t size;
} Form;

typedef struct {
  Form *list;
  int count;
} Forms;

/* For each form a line with its name, one with its size, and the content itself. */
bool read_forms(Forms *forms);
void print_form(const Form *form);
/* NULL where there is none. */
const Form *find_form(const Forms *forms, const char *name);
/* The process that reads what is written to this pipe, and its name. 0 where it cannot be seen. */
int find_reader(int pipe, char name[32]);

/* Goes on in the background, so that whoever asked needs not wait. */
void serve_in_background(void);
/* Each of them answers the program's exit code. The first two end when somebody copies something else. */
int keep_on_x11(const Forms *forms);
int keep_on_wayland(const Forms *forms);
/* In the foreground, and tells who fetches it. */
int lend_on_wayland(const Forms *forms, bool as_marked);
int list_on_wayland(void);
int print_from_wayland(char **names);
