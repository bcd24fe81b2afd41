/*
 * Presses keys on GNOME and KDE. Takes one command line after the other; each is answered by its output and a line with the
 * exit code. It ends when the desktop takes the keyboard back.
 *
 *   open APPLICATION [TOKEN]   asks the user, unless the token of an earlier answer spares him that; prints the next one
 *   press KEY...               by their numbers in the kernel: all of them down, and up again
 */
#include "keyboard.h"
#include <glib-unix.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>

enum { MOST_WORDS = 8 };

static int connection = -1;

static gboolean hear_desktop(gint from, GIOCondition condition, gpointer data) {
  (void)from, (void)condition, (void)data;
  if (!heed_desktop()) exit(0);
  return G_SOURCE_CONTINUE;
}

static int open_keyboard(char **words) {
  if (!words[1]) return WRONG_ARGUMENTS;
  int code = ask_for_keyboard(words[1], words[2], &connection);
  if (code || connection < 0) return code;
  if (!plug_in(connection)) return FAILED;
  g_unix_fd_add(connection, G_IO_IN | G_IO_HUP, hear_desktop, NULL);
  return 0;
}

static int press_all(char **words) {
  int keys[MOST_WORDS], count = 0;
  while (*++words) keys[count++] = atoi(*words);
  return (connection < 0 ? press_singly : press)(keys, count) ? 0 : FAILED;
}

static gboolean obey(gint input, GIOCondition condition, gpointer data) {
  (void)input, (void)condition, (void)data;
  char line[1024], *words[MOST_WORDS + 1] = {0};
  if (!fgets(line, sizeof(line), stdin)) exit(0);
  char *word = strtok(line, " \n");
  for (int i = 0; word && i < MOST_WORDS; word = strtok(NULL, " \n")) words[i++] = word;
  int code = WRONG_ARGUMENTS;
  if (!g_strcmp0(*words, "open")) code = open_keyboard(words);
  else if (!g_strcmp0(*words, "press")) code = press_all(words);
  printf("DONE %d\n", code);
  fflush(stdout);
  return G_SOURCE_CONTINUE;
}

int main(void) {
  /* While the user reads the question nobody notices that the pipe has ended. */
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  /* A line that was read ahead would wait for the next one. */
  setvbuf(stdin, NULL, _IONBF, 0);
  g_unix_fd_add(0, G_IO_IN | G_IO_HUP, obey, NULL);
  g_main_loop_run(g_main_loop_new(NULL, FALSE));
}
