import { latinKey } from '../../shared/hotkeys/latinKey.ts';

/** Whoever waits for a shortcut of the page compares its key, which other layouts write with letters of their own. */
export function nameShortcuts(): void {
  const name = (event: KeyboardEvent) => {
    const key = latinKey(event);
    if ((event.ctrlKey || event.metaKey) && key !== event.key)
      Object.defineProperty(event, 'key', { value: key });
  };
  addEventListener('keydown', name, { capture: true });
}
