/* The keyboard that GNOME and KDE lend to a program on Wayland, once its user has agreed. */
#pragma once
#include <stdbool.h>

enum { FAILED = 1, WRONG_ARGUMENTS = 2, REFUSED = 3 };

/*
 * Asks the user, or spares him the question with the token of an earlier answer, and prints the next one. Answers the exit
 * code, and gives the connection over which the desktop takes keys. Older ones, such as GNOME 43 and Plasma 5, have none:
 * there it is less than zero.
 */
int ask_for_keyboard(const char *application, const char *token, int *connection);
/* Without a connection, where what the user types meanwhile may get between them. Answers whether the desktop took them. */
bool press_singly(const int *keys, int count);

/* Answers whether the keyboard is there. */
bool plug_in(int connection);
/* What the desktop has said meanwhile. False when it has taken the keyboard back. */
bool heed_desktop(void);
/* By their numbers in the kernel. Answers whether the desktop has taken them. */
bool press(const int *keys, int count);
