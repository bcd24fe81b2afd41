import type { Store } from '../storage/store.ts';

/** Tells whether a note has changed. The pass after a meeting rewrites a transcript and leaves `updated_at` alone. */
export interface NoteSignature {
  id: number;
  updated_at: string | null;
  transcript_bytes: number | null;
}

/** The size stands in the row's header, so the transcript is not read for it. */
export const NOTE_SIGNATURE_COLUMNS = 'id, updated_at, octet_length(transcript) AS transcript_bytes';

/** Something small that is worked out of a transcript. The function itself is the key under which it is kept. */
type TranscriptReading<Value> = (transcript: string | null, audioDurationSeconds: number | null) => Value;

interface Entry {
  signature: string;
  values: Map<TranscriptReading<unknown>, unknown>;
}

const MAX_CACHED_NOTES = 2000;

/** What was worked out of transcripts, kept until their note changes. Those longest unused make room. */
export class NoteCache {
  readonly #store: Pick<Store, 'sql'>;
  readonly #entries = new Map<number, Entry>();

  constructor(store: Pick<Store, 'sql'>) {
    this.#store = store;
  }

  read<Value>(note: NoteSignature, reading: TranscriptReading<Value>): Value {
    const { values } = this.#entryOf(note);
    if (!values.has(reading)) {
      const row = this.#store
        .sql<{ transcript: string | null; audio_duration_seconds: number | null }>(
          'SELECT transcript, audio_duration_seconds FROM notes WHERE id = ?',
        )
        .get(note.id);
      values.set(reading, reading(row?.transcript ?? null, row?.audio_duration_seconds ?? null));
    }
    return values.get(reading) as Value;
  }

  #entryOf({ id, updated_at, transcript_bytes }: NoteSignature): Entry {
    const signature = `${updated_at}|${transcript_bytes ?? 0}`;
    const kept = this.#entries.get(id);
    const entry = kept?.signature === signature ? kept : { signature, values: new Map() };
    this.#entries.delete(id);
    this.#entries.set(id, entry);
    const [longestUnused = id] = this.#entries.keys();
    if (this.#entries.size > MAX_CACHED_NOTES) this.#entries.delete(longestUnused);
    return entry;
  }
}
