import type { KeyboardEvent } from 'react';

/** The Enter that ends the composing of a character is the input method's. */
export const isEnter = (event: KeyboardEvent): boolean =>
  event.key === 'Enter' && !event.nativeEvent.isComposing;
