type PressedKey = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>;

/** It would be written, were the focus in a field. */
export const isWritingKey = ({ key, ctrlKey, altKey, metaKey }: PressedKey): boolean =>
  key.length === 1 && !ctrlKey && !altKey && !metaKey;

/** The same, but for a space bar, which presses and scrolls elsewhere. */
export const isLetterKey = (pressed: PressedKey): boolean => pressed.key !== ' ' && isWritingKey(pressed);
