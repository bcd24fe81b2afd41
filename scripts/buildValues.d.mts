/**
 * Types the replacements for TypeScript importers; each value is JSON text.
 */
export const buildValues: Record<string, string>;
