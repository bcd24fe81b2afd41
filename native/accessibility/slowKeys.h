/* Keys that count only once they have been down for a while, for users whose hands brush others. */
#pragma once

/* How long GNOME wants a key held. 0 where its user has not asked for that, and on every other desktop. */
int slow_keys_ms(void);
