import { useState } from 'react';

export type NoteSelection = ReturnType<typeof useNoteSelection>;

const NONE: ReadonlySet<number> = new Set();

/** The notes that are ticked in a list. They are forgotten when the list becomes another one. */
export function useNoteSelection(listKey = '') {
  const [picked, setPicked] = useState({ listKey, ids: NONE });
  if (picked.listKey !== listKey) setPicked({ listKey, ids: NONE });
  const { ids } = picked;
  const set = (next: Iterable<number>) => setPicked({ listKey, ids: new Set(next) });
  return {
    ids,
    set,
    clear: () => set(NONE),
    toggle: (id: number) => set(ids.has(id) ? [...ids].filter((other) => other !== id) : [...ids, id]),
  };
}
