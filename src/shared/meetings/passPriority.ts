/** How far whatever hears a whole recording steps back. It has all processors that nothing else wants; a dictation goes first. */
export const PASS_NICENESS = 5;
