type PressedKey = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>;

/** It would be written, were the focus in a field. A space bar presses and scrolls elsewhere. */
export const isLetterKey = ({ key, ctrlKey, altKey, metaKey }: PressedKey): boolean =>
  key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
