import type { MacWhisperItemKind, MacWhisperItemSummary } from '../../../../shared/bridge/importRecords.ts';

/** A meeting has the first two; a voice memo or an imported file has the third. */
export type TrackName = 'system' | 'mic' | 'single';

/** What the library says of a track's file. */
export interface MediaRow {
  filename: unknown;
  extension: string;
}

export interface LocatedTrack {
  name: TrackName;
  /** With all links followed. */
  path: string;
  size: number;
  extension: string;
}

export interface AudioProblem {
  track: TrackName;
  reason: 'unsafe-path' | 'missing-file' | 'no-media-row';
}

/** One recording, as the library's rows tell of it. */
export interface Recording {
  /** The same at every scan. */
  key: string;
  kind: MacWhisperItemKind;
  /** Epoch milliseconds; both null without a date. */
  startedAt: number | null;
  endedAt: number | null;
  durationSeconds: number;
  appName: string | null;
  /** The best of its transcriptions; empty without one. */
  session: string;
  lineCount: number;
  /** Added to the times of its lines. */
  offsetSeconds: number;
  titles: { user: string | null; ai: string | null; file: string | null };
  speakerNames: string[];
  media: Array<[TrackName, MediaRow | null]>;
  /** Of a meeting, where the library has one. */
  micSpeakerId: string | null;
}

export interface LibraryItem extends Recording {
  tracks: LocatedTrack[];
  audioProblems: AudioProblem[];
}

export interface PlannedItem extends LibraryItem {
  startedAt: number;
  /** An earlier run made this note and stopped before it had its audio. */
  resumeNoteId?: number;
}

export const summaryOf = ({
  key,
  kind,
  titles,
  appName,
  startedAt,
  durationSeconds,
}: Recording): MacWhisperItemSummary => ({
  key,
  kind,
  title: titles.user || titles.ai || titles.file || appName || null,
  startedAt: startedAt === null ? null : new Date(startedAt).toISOString(),
  durationSeconds: Math.round(durationSeconds),
});

/** Orders by these figures in turn, the larger first. */
export const largerFirst =
  <Item>(figuresOf: (item: Item) => unknown[]) =>
  (one: Item, other: Item): number => {
    const theirs = figuresOf(other);
    return figuresOf(one).reduce<number>(
      (order, figure, index) => order || Number(theirs[index]) - Number(figure),
      0,
    );
  };
