import type { KeyboardEvent } from 'react';

/** The key that ends the composing of a character is the input method's. */
const isKey = (name: string) => (event: KeyboardEvent) =>
  event.key === name && !event.nativeEvent.isComposing;

export const isEnter = isKey('Enter');
export const isEscape = isKey('Escape');
