/*
 * Collects the details of listed notes in one map that grows as more rows arrive. The `asked` set
 * decides what is requested: new rows pass only if they are not in it, while an update event asks
 * again for a note that is.
 */
import { useCallback, useEffect, useState } from 'react';
import type { LabelNoteDetails } from '../../../shared/bridge/labelRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { subscribeNoteEvents } from '../../notes/store/index.ts';

export type DetailsByNote = Readonly<Partial<Record<number, LabelNoteDetails>>>;

/** Asks once for each note of a list, a page in one request, and again when the note changes. */
export function useLabelNoteDetails(rows: ReadonlyArray<{ id: number }> | null): DetailsByNote {
  const [details, setDetails] = useState<DetailsByNote>({});
  const [asked] = useState(() => new Set<number>());

  const ask = useCallback(
    async (ids: number[]) => {
      // Marked before the request leaves, so rows that change while it runs do not ask twice. A
      // failure unmarks them, and the next change of `rows` tries again.
      for (const id of ids) asked.add(id);
      const answer = await bridge.getLabelNoteDetails(ids).catch(() => null);
      if (answer) setDetails((known) => ({ ...known, ...answer }));
      else for (const id of ids) asked.delete(id);
    },
    [asked],
  );

  useEffect(() => {
    const fresh = rows?.map(({ id }) => id).filter((id) => !asked.has(id));
    if (fresh?.length) void ask(fresh);
  }, [rows, asked, ask]);

  useEffect(
    () =>
      subscribeNoteEvents(
        (event) => event.type === 'updated' && asked.has(event.note.id) && ask([event.note.id]),
      ),
    [asked, ask],
  );
  return details;
}
