import { useLayoutEffect, useRef, useState } from 'react';

type Handler = (...values: never[]) => unknown;

/** The same functions at every render, each doing what its newest namesake does: rows that get them are not drawn anew. */
export function useSteadyHandlers<Handlers extends Record<keyof Handlers, Handler>>(
  handlers: Handlers,
): Handlers {
  const newest = useRef(handlers);
  useLayoutEffect(() => {
    newest.current = handlers;
  });
  const [steady] = useState(() => {
    const names = Object.keys(handlers) as Array<keyof Handlers>;
    return Object.fromEntries(
      names.map((name) => [name, (...values: never[]) => newest.current[name](...values)]),
    ) as unknown as Handlers;
  });
  return steady;
}
