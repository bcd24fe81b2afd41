import { useCallback, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../bridge/index.ts';
import { parseLabelQuery } from '../labels/labelQuery.ts';
import { useLabels } from '../labels/labelStore.ts';
import { pauseFor, useNewestAnswer } from '../useNewestAnswer.ts';
import {
  buildSearchRows,
  type FoundDictation,
  type FoundNote,
  noteRow,
  type SearchRow,
} from './commandSearchRows.ts';

const MOST_LABELED_NOTES = 50;
const MOST_TRANSCRIPTS = 5;
const MORE_TRANSCRIPTS = 20;
const MOST_CONVERSATIONS = 20;

const askSpaces = () => bridge.getSpaces();
const askFolders = () => bridge.getFolders();

/** Labels, places, notes and dictations. */
export function useEverythingSearch(query: string, spaceId: number | null) {
  const { t } = useTranslation();
  const labels = useLabels();
  const { rows: spaces } = useNewestAnswer(askSpaces);
  const { rows: folders } = useNewestAnswer(askFolders);
  const filter = useMemo(() => parseLabelQuery(query, labels), [query, labels]);

  const askNotes = useCallback(async (): Promise<FoundNote[]> => {
    const { token, label, text } = filter;
    if (!query.trim()) return bridge.getNotes();
    if (token === null) return bridge.searchNoteList(query, spaceId);
    return label
      ? bridge.getLabelNotes(label.id, { state: 'applied', query: text, limit: MOST_LABELED_NOTES })
      : [];
  }, [query, filter, spaceId]);
  const { rows: notes, isPending: notesPending } = useNewestAnswer(askNotes, pauseFor(query));
  const [wanted, setWanted] = useState({ query, most: MOST_TRANSCRIPTS });
  const most = wanted.query === query ? wanted.most : MOST_TRANSCRIPTS;
  const askTranscriptions = useCallback(async (): Promise<FoundDictation[]> => {
    // One more tells whether there are more
    if (!query.trim()) return bridge.getTranscriptions(most + 1);
    return filter.token === null ? bridge.searchTranscriptions(query, most + 1) : [];
  }, [query, filter, most]);
  const { rows: transcriptions, isPending } = useNewestAnswer(askTranscriptions, pauseFor(query));

  // Apart from the rest, so that a keystroke does not draw a hundred notes anew
  const noteRows = useMemo(
    () =>
      notes
        .filter((note) => spaceId === null || note.space_id === spaceId)
        .map((note) => noteRow(note, { spaces, folders }, t)),
    [notes, spaceId, spaces, folders, t],
  );
  const rows = useMemo(
    () =>
      buildSearchRows(
        {
          query,
          labels,
          spaces,
          folders,
          noteRows,
          transcriptions: transcriptions.slice(0, most),
          hasMoreTranscriptions: transcriptions.length > most,
        },
        t,
      ),
    [query, labels, spaces, folders, noteRows, transcriptions, most, t],
  );
  return {
    rows,
    isPending: isPending || notesPending,
    spaces,
    filter,
    hasLabels: labels.length > 0,
    showMoreTranscripts: () => setWanted({ query, most: most + MORE_TRANSCRIPTS }),
  };
}

export function useConversationSearch(query: string) {
  const ask = useCallback(
    () =>
      query.trim()
        ? bridge.semanticSearchConversations(query, MOST_CONVERSATIONS)
        : bridge.getAgentConversationsWithPreview(MOST_CONVERSATIONS, 0, false),
    [query],
  );
  const { rows: conversations, isPending } = useNewestAnswer(ask, pauseFor(query));
  const rows = useMemo(
    () =>
      conversations.map(
        (conversation): SearchRow => ({ kind: 'conversation', key: `c:${conversation.id}`, conversation }),
      ),
    [conversations],
  );
  return { rows, isPending };
}
