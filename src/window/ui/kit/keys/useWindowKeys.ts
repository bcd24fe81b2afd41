import { useEffect, useEffectEvent } from 'react';

/** Hears each key that is pressed in the window, after what has the focus. */
export function useWindowKeys(handle: (event: KeyboardEvent) => void): void {
  const onKeyDown = useEffectEvent(handle);
  useEffect(() => {
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, []);
}
