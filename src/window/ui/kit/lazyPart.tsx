import { type ComponentType, type ReactNode, useEffect, useState } from 'react';

type Part<Props> = ComponentType<Props> & { preload(): void };

/**
 * A component whose code is loaded when it is first drawn, and which shows at once when that has come: React holds
 * back what it has suspended for 300 ms. Code that cannot be loaded reaches the error screen.
 */
export function lazyPart<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
  placeholder: ReactNode = null,
): Part<Props> {
  let Loaded: ComponentType<Props> | undefined;
  const fetchCode = async () => {
    Loaded = (await load())[name];
  };

  // biome-ignore lint/correctness/noComponentHookFactories: called once a part, as its module loads
  function LazyPart(props: Props) {
    const [Shown, setShown] = useState(() => Loaded);
    useEffect(() => {
      if (Shown) return;
      fetchCode().then(
        () => setShown(() => Loaded),
        (failure) =>
          setShown(() => {
            throw failure;
          }),
      );
    }, [Shown]);
    return Shown ? <Shown {...props} /> : placeholder;
  }
  // A failure shows when the part is drawn
  return Object.assign(LazyPart, { preload: () => void fetchCode().catch(() => undefined) });
}
