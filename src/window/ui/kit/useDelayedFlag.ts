import { useEffect, useState } from 'react';

/** True once the flag has been so for a while: work that ends sooner never flashes a sign of being busy. */
export function useDelayedFlag(flag: boolean, delay = 300): boolean {
  const [isDue, setIsDue] = useState(false);
  useEffect(() => {
    if (!flag) return;
    const timer = setTimeout(setIsDue, delay, true);
    return () => {
      clearTimeout(timer);
      setIsDue(false);
    };
  }, [flag, delay]);
  return flag && isDue;
}
