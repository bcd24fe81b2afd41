import { useEffect, useEffectEvent } from 'react';

/** Hears each key that is pressed in the window, after what has the focus. */
export function useWindowKeys(handle: (event: KeyboardEvent) => void): void {
  const onKeyDown = useEffectEvent(handle);
  useEffect(() => {
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, []);
}

/** Hears an Escape that nothing above has used, nor an input method. */
export function useWindowEscape(handle: (event: KeyboardEvent) => void): void {
  useWindowKeys((event) => {
    if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing) handle(event);
  });
}
