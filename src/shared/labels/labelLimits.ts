// In UTF-16 units.
export const MAX_NAME_LENGTH = 48;
export const MAX_DESCRIPTION_LENGTH = 280;
export const MAX_KB_SPACE_LENGTH = 120;

/** The service answers no longer a queue of suggestions at once. */
export const MAX_REVIEW_ITEMS = 500;

export const cleanLabelName = (name: unknown): string =>
  typeof name === 'string' ? name.normalize('NFC').trim().replace(/\s+/g, ' ') : '';
