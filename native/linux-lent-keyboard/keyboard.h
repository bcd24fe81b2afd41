/* The keyboard that GNOME and KDE lend to a program on Wayland, once its user has agreed. */
#pragma once
#include <stdbool.h>

enum { FAILED = 1, WRONG_ARGUMENTS = 2, REFUSED = 3 };

/*
 * Asks the user, or spares him the question with the token of an earlier answer, and prints the next one. Answers the exit
 * code, and gives the connection over which the desktop takes keys.
 */
int ask_for_keyboard(const char *application, const char *token, int *connection);

/* Answers whether the keyboard is there. */
bool plug_in(int connection);
/* What the desktop has said meanwhile. False when it has taken the keyboard back. */
bool heed_desktop(void);
/* By their numbers in the kernel. Answers whether the desktop has taken them. */
bool press(const int *keys, int count);
