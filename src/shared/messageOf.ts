/** Anything may be thrown; this is what it has to say. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
