import { attempt } from '../../shared/attempt.ts';
import type { Logger } from '../../shared/logger.ts';
import { type Fields, fieldsOf, recordsOf, textOf } from '../../shared/looseJson.ts';
import type { ApiRequest } from '../account/cloudRequest.ts';
import { LATEST_CLOCK } from './conflicts.ts';
import { type RecordCipher, versionOf } from './crypto/recordSealing.ts';
import type { PageEnd } from './store/incomingRecords.ts';
import type { SyncStore } from './store/openSyncStore.ts';
import type { OutgoingRecord, PushOutcome } from './store/outgoingRecords.ts';
import type { PulledRecord } from './store/pulledRecord.ts';
import type { SyncEffects } from './store/syncEffects.ts';
import { errorInfo, hasCode, SyncError } from './syncError.ts';
import { contentHash, isSyncKind, PERSONAL, SYNC_KINDS } from './syncPayload.ts';
import { fetchRecord, SYNC_BASE } from './syncRequest.ts';

const PULL_LIMIT = 500;
const MAX_PAGES = 10_000;
/** No team rotates its key more often between two passes. A version beyond is a damaged byte, and will never come. */
const MOST_ROTATIONS = 5;
const PUSH_MAX_CHANGES = 100;
const PUSH_MAX_BYTES = 4 * 1024 * 1024;
/** So much is done without a pause. A dictation must not feel a first sync. */
const BULK_RECORDS = 50;
const SLICE_RECORDS = 20;
const SLICE_BYTES = 512 * 1024;

export interface Space {
  id: string;
  cipher: RecordCipher;
}

interface SealedRecord {
  outgoing: OutgoingRecord;
  change: { rid: string; kind: string; baseSeq: number; body: string; deleted: false };
}

export interface ExchangeNeeds {
  store: SyncStore;
  request: ApiRequest;
  /** Lets other work have its turn. Fails when the pass must not go on. */
  breathe(): Promise<void>;
  emit(effects: SyncEffects): void;
  logger: Logger;
}

const integerOr = (value: unknown, otherwise: number) =>
  Number.isSafeInteger(value) ? Number(value) : otherwise;

/** Fails for all that a holder of the key did not seal as this very record. A delete without a body is only hearsay. */
export function openChange({ id: space, cipher }: Space, change: Fields): PulledRecord {
  const { rid, kind, seq, body } = change;
  if (typeof rid !== 'string' || !isSyncKind(kind) || !Number.isSafeInteger(seq))
    throw new SyncError('malformed');
  const value = fieldsOf(cipher.open(rid, textOf(body)));
  const { id } = value;
  if (value.kind !== kind || typeof id !== 'string' || cipher.recordId(kind, id) !== rid)
    throw new SyncError('misfiled');
  const payload = value.deleted === true ? null : { ...value, kind, id };
  const updatedAt = Math.min(integerOr(value.updatedAt, 0), LATEST_CLOCK);
  return { space, kind, local_id: id, rid, seq: Number(seq), payload, hash: contentHash(payload), updatedAt };
}

/** The folders come first and together, as they may swap names. The last slice may be empty. */
function slicesOf(changes: readonly Fields[]): Fields[][] {
  const [folders = [], ...others] = SYNC_KINDS.map((kind) =>
    changes.filter((change) => change.kind === kind),
  );
  const slices = [folders];
  let bytes = 0;
  for (const change of others.flat()) {
    if ((slices.at(-1)?.length ?? 0) >= SLICE_RECORDS || bytes >= SLICE_BYTES) {
      slices.push([]);
      bytes = 0;
    }
    slices.at(-1)?.push(change);
    bytes += textOf(change.body).length;
  }
  return slices;
}

/** Moves the records of a space down and up. The cloud sees their ids, their order and sealed bodies. */
export class RecordExchange {
  readonly #needs: ExchangeNeeds;
  /** Less where the records are long, as with the transcripts of many meetings. */
  #pullLimit = PULL_LIMIT;

  constructor(needs: ExchangeNeeds) {
    this.#needs = needs;
  }

  async pull(space: Space): Promise<void> {
    const { store } = this.#needs;
    if (space.id !== PERSONAL) {
      store.records.rewindForVersion(space.id, space.cipher.version);
      store.places.takeUpSetAside(space.id);
    }
    for (let page = 0; page < MAX_PAGES; page++) {
      const since = store.records.getCursor(space.id);
      const answer = await this.#fetchPage(space, since);
      const changes = recordsOf(answer.changes);
      const isLast = answer.more !== true || changes.length === 0;
      const highest = changes.reduce((most, { seq }) => Math.max(most, integerOr(seq, 0)), since);
      // Never past what has come, or one wrong answer would hide all that is still to come
      const cursor = Math.min(integerOr(answer.cursor, highest), highest);
      if (page > 0 || changes.length > 0)
        await this.#applyPage(space, changes, { space: space.id, cursor, isLast });
      if (isLast) break;
    }
    store.records.notePulled(space.id, space.cipher.version);
  }

  /** Reads without writing. Answers null at the first record that is not deleted, else up to where there is none. */
  async skipDeleted(space: Space, since: number): Promise<number | null> {
    await this.#needs.breathe();
    const answer = await this.#fetchPage(space, since);
    const changes = recordsOf(answer.changes);
    const isLive = (change: Fields) => {
      const payload = attempt(() => openChange(space, change).payload, null);
      return payload !== null && !payload.deletedAt && !payload.movedTo;
    };
    if (changes.some(isLive)) return null;
    const highest = changes.reduce((most, { seq }) => Math.max(most, integerOr(seq, 0)), since);
    return answer.more === true && highest > since ? this.skipDeleted(space, highest) : highest;
  }

  async #fetchPage(space: Space, since: number): Promise<Fields> {
    const place = `${space.id && `space=${encodeURIComponent(space.id)}&`}since=${since}`;
    try {
      const path = `${SYNC_BASE}/pull?${place}&limit=${this.#pullLimit}`;
      return await fetchRecord(this.#needs.request, path, 'changes');
    } catch (error) {
      if (!hasCode(error, 'answer_too_large') || this.#pullLimit === 1) throw error;
      this.#pullLimit = Math.ceil(this.#pullLimit / 10);
      return this.#fetchPage(space, since);
    }
  }

  /** Answers for how many records another device was faster. */
  async push(space: Space): Promise<number> {
    let conflicts = 0;
    for await (const batch of this.#batches(space)) conflicts += await this.#send(space, batch);
    return conflicts;
  }

  /** The cursor moves with the last slice, so a page that is cut short is pulled again. */
  async #applyPage(space: Space, changes: readonly Fields[], end: PageEnd): Promise<void> {
    const { store, breathe, emit } = this.#needs;
    const slices = slicesOf(changes);
    for (const slice of slices) {
      await breathe();
      const versions = slice.flatMap((change) => this.#open(space, change) ?? []);
      const effects = store.incoming.apply(versions, slice === slices.at(-1) ? end : undefined);
      effects.isBulk = changes.length >= BULK_RECORDS;
      emit(effects);
    }
  }

  #open(space: Space, change: Fields): PulledRecord | null {
    const { store, logger } = this.#needs;
    const [rid, seq] = [textOf(change.rid), integerOr(change.seq, 0)];
    const version = space.id === PERSONAL ? 0 : attempt(() => versionOf(textOf(change.body)), 0);
    try {
      if (store.records.comesTooLate(space.id, seq, version)) throw new SyncError('old_key');
      return openChange(space, change);
    } catch (error) {
      const ahead = version - space.cipher.version;
      if (hasCode(error, 'missing_key') && ahead > 0 && ahead <= MOST_ROTATIONS) {
        logger.info('A shared record waits for a key version', { version }, 'sync');
        store.records.setWaiting(space.id, rid, seq, version);
      } else {
        logger.warn("Sync record didn't open", { kind: change.kind, code: errorInfo(error).code }, 'sync');
        store.records.passOver(space.id, rid, seq, space.cipher.recordId);
      }
      return null;
    }
  }

  /** Payloads are built as they are needed, so a first sync never holds every transcript at once. */
  async *#batches(space: Space): AsyncGenerator<SealedRecord[]> {
    const { store, breathe } = this.#needs;
    const dirty = store.outgoing.listDirty(space.id);
    let batch: SealedRecord[] = [];
    let bytes = 0;
    for (let start = 0; start < dirty.length; start += SLICE_RECORDS) {
      await breathe();
      for (const outgoing of store.outgoing.prepare(dirty.slice(start, start + SLICE_RECORDS))) {
        const { kind, local_id, seq } = outgoing.record;
        const rid = space.cipher.recordId(kind, local_id);
        const body = space.cipher.seal(rid, outgoing.value);
        if (batch.length === PUSH_MAX_CHANGES || (batch.length > 0 && bytes + body.length > PUSH_MAX_BYTES)) {
          yield batch;
          [batch, bytes] = [[], 0];
        }
        // The cloud drops the body of a change that is marked as deleted, so none is.
        batch.push({ outgoing, change: { rid, kind, baseSeq: seq, body, deleted: false } });
        bytes += body.length;
      }
    }
    if (batch.length > 0) yield batch;
  }

  async #send(space: Space, batch: readonly SealedRecord[]): Promise<number> {
    const { store, request } = this.#needs;
    const path = `${SYNC_BASE}/push${space.id && `?space=${encodeURIComponent(space.id)}`}`;
    let answer: unknown;
    try {
      answer = await request('POST', path, { changes: batch.map(({ change }) => change) });
    } catch (error) {
      if (!hasCode(error, 'payload_too_large')) throw error;
      return this.#sendInHalves(space, batch);
    }
    const results = new Map(recordsOf(fieldsOf(answer).results).map((result) => [result.rid, result]));
    const outcomes = batch.flatMap(({ outgoing, change: { rid } }): PushOutcome[] => {
      const { conflict, seq } = results.get(rid) ?? {};
      if (conflict) return [{ outgoing, rid, seq: null }];
      return Number.isSafeInteger(seq) ? [{ outgoing, rid, seq: Number(seq) }] : [];
    });
    store.outgoing.markPushed(outcomes);
    return outcomes.filter(({ seq }) => seq === null).length;
  }

  /** A record that is too large by itself stays waiting, and holds up no other. */
  async #sendInHalves(space: Space, batch: readonly SealedRecord[]): Promise<number> {
    if (batch.length === 1) {
      this.#needs.logger.warn('Sync record too large to push', { kind: batch[0]?.change.kind }, 'sync');
      return 0;
    }
    const middle = Math.ceil(batch.length / 2);
    return (await this.#send(space, batch.slice(0, middle))) + (await this.#send(space, batch.slice(middle)));
  }
}
