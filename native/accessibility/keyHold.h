/* Some desktops lose keys that are let go at once. */
#pragma once

/* How long keys that are pressed here have to stay down. 0 where they may be let go at once. */
int key_hold_ms(void);
