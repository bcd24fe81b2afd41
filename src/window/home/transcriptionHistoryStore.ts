import { create } from 'zustand';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { TranscriptionItem } from '../../shared/bridge/history.ts';
import { bridge } from '../bridge/index.ts';

interface HistoryState {
  /** Newest first. */
  transcriptions: TranscriptionItem[];
  includeDiscarded: boolean;
  pageSize: number;
  /** Remembered, not counted: a deleted row must not make the older ones unreachable. */
  mayHaveMore: boolean;
  isLoading: boolean;
  /** The first load has ended, well or not. */
  isKnown: boolean;
}

export const HISTORY_PAGE = 50;

export const useTranscriptionHistory = create<HistoryState>()(() => ({
  transcriptions: [],
  includeDiscarded: false,
  pageSize: HISTORY_PAGE,
  mayHaveMore: false,
  isLoading: true,
  isKnown: false,
}));

const { getState, setState } = useTranscriptionHistory;
const loads = new NewestRequest();

export async function loadTranscriptionHistory({
  limit = getState().pageSize,
  includeDiscarded = getState().includeDiscarded,
} = {}): Promise<void> {
  const isNewest = loads.begin();
  setState({ isLoading: true });
  try {
    const transcriptions = await bridge.getTranscriptions(limit, { includeDiscarded });
    const mayHaveMore = transcriptions.length >= limit;
    if (isNewest()) setState({ transcriptions, includeDiscarded, pageSize: limit, mayHaveMore });
  } finally {
    if (isNewest()) setState({ isLoading: false, isKnown: true });
  }
}

/** For one that a search has found: the list need not be loaded down to it. Answers whether there is one. */
export async function loadFoundDictation(id: number): Promise<boolean> {
  const found = await bridge.getTranscriptionById(id);
  if (!found) return false;
  const others = getState().transcriptions.filter((row) => row.id !== id);
  const place = others.findIndex(({ timestamp }) => timestamp < found.timestamp);
  const transcriptions = others.toSpliced(place === -1 ? others.length : place, 0, found);
  setState({ transcriptions, mayHaveMore: true });
  return true;
}

function addHistoryItem(row: TranscriptionItem): void {
  const { transcriptions, includeDiscarded, pageSize, mayHaveMore } = getState();
  if (row.status === 'discarded' && !includeDiscarded) return;
  const rows = [row, ...transcriptions.filter(({ id }) => id !== row.id)];
  setState({ transcriptions: rows.slice(0, pageSize), mayHaveMore: mayHaveMore || rows.length > pageSize });
}

export const removeHistoryItem = (id: number): void =>
  setState({ transcriptions: getState().transcriptions.filter((row) => row.id !== id) });

export const replaceHistoryItem = (changed: TranscriptionItem): void =>
  setState({
    transcriptions: getState().transcriptions.map((row) => (row.id === changed.id ? changed : row)),
  });

export const clearHistory = (): void => setState({ transcriptions: [], mayHaveMore: false });

export function followHistory(): () => void {
  const stops = [
    bridge.onTranscriptionAdded(addHistoryItem),
    bridge.onTranscriptionDeleted(({ id }) => removeHistoryItem(id)),
    bridge.onTranscriptionUpdated(replaceHistoryItem),
    bridge.onTranscriptionsCleared(clearHistory),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
