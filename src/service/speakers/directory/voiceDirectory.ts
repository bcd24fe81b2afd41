/*
 * Answers the voice cards from a cache and carries out the three decisions on them, plus their
 * undoing. A fingerprint of the data decides whether the cached cards still hold; if they don't,
 * one shared build reads a snapshot and replaces the cache. Each decision finds its card, notes
 * whether the cache was current, writes to the database and then swaps cards in the cached list,
 * in that order. The swap is kept under the id of the write, so that undoing can reverse it
 * without a build.
 */
import type {
  VoiceDirectory as DirectoryView,
  VoiceCluster,
  VoiceDirectoryProgress,
  VoiceDirectoryTotals,
  VoiceMemberRef,
} from '../../../shared/bridge/speakerRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { STOP_SIMILARITY } from '../../../shared/speakers/grouping/clusterItems.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { type BuiltDirectory, buildDirectory } from './buildDirectory.ts';
import { type ConfirmNeeds, confirmVoices, type Person, undoConfirm } from './confirmVoices.ts';
import { type DirectoryCard, describeSubset, publicCluster, sortClusters } from './directoryCard.ts';
import { profileKey, type VoiceItem, voiceKey } from './directoryItems.ts';
import { namingContext, rankCandidates } from './rankCandidates.ts';
import { refuse } from './voiceDirectoryError.ts';

/**
 * Longer names are cut to this length, not refused.
 */
const MAX_NAME_LENGTH = 120;
const PROGRESS_INTERVAL_MS = 100;

/**
 * Also the first half of the key in `changes`, so an apply and a split that share an id stay
 * apart.
 */
export type UndoKind = 'apply' | 'split' | 'skip';

interface VoiceDirectoryNeeds extends ConfirmNeeds {
  getConfirmAt(): number;
  onProgress(progress: VoiceDirectoryProgress): void;
  onNotesUpdated(noteIds: number[]): void;
}

interface Cache extends BuiltDirectory {
  /** Of the data that the cards show. */
  fingerprint: string;
  /**
   * Patches leave this and the duration alone: both describe the last full build.
   */
  builtAt: number;
  durationMs: number;
  /** For each write since the build, the card that it took away and those that it put in its place. */
  changes: Map<`${UndoKind}:${number}`, CardChange>;
}

/**
 * Holds the card objects themselves. They are looked up by identity later, so a copy with equal
 * content would not match.
 */
interface CardChange {
  out: DirectoryCard[];
  in: DirectoryCard[];
}

/**
 * Counts a meeting once, however many voices or cards it appears in: cards with notes 1, 2 and 2,
 * 3 give 3.
 */
const meetingsOf = (cards: readonly VoiceCluster[]): number =>
  new Set(cards.flatMap(({ members }) => members.map(({ noteId }) => noteId))).size;

/**
 * A voice is recurring from its second meeting on. Cards with meeting counts 3, 1 and 1 give 3
 * voices, 1 recurring and 2 heard once.
 */
export function totalsOf(cards: readonly VoiceCluster[]): VoiceDirectoryTotals {
  const recurring = cards.filter(({ meetingCount }) => meetingCount > 1);
  return {
    voices: cards.length,
    recurring: recurring.length,
    recurringMeetings: meetingsOf(recurring),
    meetings: meetingsOf(cards),
    once: cards.length - recurring.length,
  };
}

const keysOf = (voices: readonly VoiceItem[]): string[] => voices.map(({ key }) => key);

/**
 * Walks the card's own voices, not the given list, so references to voices of other cards and
 * duplicates have no effect.
 */
function partition({ voices }: DirectoryCard, members: readonly VoiceMemberRef[]) {
  const given = new Set(members.map(({ noteId, speakerId }) => voiceKey(noteId, speakerId)));
  return {
    picked: voices.filter(({ key }) => given.has(key)),
    rest: voices.filter(({ key }) => !given.has(key)),
  };
}

/**
 * The cards of the Voices screen, and the user's three decisions on them. A decision patches the cards and builds nothing:
 * a build could reshuffle the list that the user is working down.
 */
export class VoiceDirectory {
  readonly #needs: VoiceDirectoryNeeds;
  #cache: Cache | null = null;
  #building: { result: Promise<Cache>; cancelling: AbortController } | null = null;

  constructor(needs: VoiceDirectoryNeeds) {
    this.#needs = needs;
  }

  /** Cards that still show the data are answered at once, unless forced. Callers share a running build. */
  async build({ force = false } = {}): Promise<DirectoryView> {
    const fingerprint = this.#fingerprint();
    // Null stands for both a forced build and a changed fingerprint; either way the caller waits
    // for a build.
    const current = !force && this.#cache?.fingerprint === fingerprint ? this.#cache : null;
    const { clusters, builtAt, durationMs } = current ?? (await this.#joinBuild(fingerprint));
    return {
      clusters: clusters.map(publicCluster),
      totals: totalsOf(clusters),
      builtAt,
      durationMs,
      threshold: STOP_SIMILARITY,
    };
  }

  /** Builds nothing while the data are those of the last build, also of one before the start. */
  async summary(): Promise<VoiceDirectoryTotals> {
    // The totals are stored in the database under the fingerprint, which is why they can outlive
    // the cache.
    const known = this.#needs.database.voiceDirectory.readTotals(this.#fingerprint());
    return known ?? (await this.build()).totals;
  }

  /** Answers whether a build was running. */
  cancel(): boolean {
    // Aborting only sets the signal. The build ends when it next yields, and until then a second
    // cancel also answers true.
    this.#building?.cancelling.abort();
    return this.#building !== null;
  }

  /**
   * Names the voices of a card except the excluded ones, which go on as a card of their own. Of
   * five voices with two excluded, three are confirmed and two are left over.
   */
  apply(request: Person & { clusterId: string; excludeMembers: readonly VoiceMemberRef[] }) {
    // Trimmed before it is cut, so leading blanks don't use up the length. A name of blanks alone
    // becomes empty and is refused.
    const name = request.name.trim().slice(0, MAX_NAME_LENGTH) || refuse('name-required');
    const { cache, card } = this.#find(request.clusterId);
    const { picked: excluded, rest: included } = partition(card, request.excludeMembers);
    if (included.length === 0) refuse('no-members');
    const person = { name, email: normalizeEmail(request.email), profileId: request.profileId };
    // Must come before the write, because it compares the fingerprint of the data as they were
    // until then.
    const patch = this.#beforeWrite(cache);
    // If this throws, neither the list of cards nor the kept changes have been touched.
    const { changedNoteIds, ...confirmed } = confirmVoices(this.#needs, person, included, excluded);
    const leftOver = describeSubset(keysOf(excluded), cache);
    const change = { out: [card], in: leftOver ? [leftOver] : [] };
    cache.changes.set(`apply:${confirmed.applyId}`, change);
    const clusters = patch(change);
    this.#needs.onNotesUpdated(changedNoteIds);
    return { ...confirmed, leftOver: leftOver && publicCluster(leftOver), clusters };
  }

  /**
   * Divides one card in two. The picked voices must be a real part of it: picking none or all of
   * them is refused.
   */
  split({ clusterId, members }: { clusterId: string; members: readonly VoiceMemberRef[] }) {
    const { cache, card } = this.#find(clusterId);
    const { picked, rest } = partition(card, members);
    if (picked.length === 0 || rest.length === 0) refuse('nothing-to-split');
    // The profile that anchors the card stays with the voices that were not picked, so the split
    // also parts the picked ones from that profile.
    const staying = [...keysOf(rest), ...(card.anchor ? [profileKey(card.anchor.profileId)] : [])];
    const patch = this.#beforeWrite(cache);
    const splitId = this.#needs.database.voiceDirectory.writeSplit(staying, keysOf(picked));
    // A side that yields no card is dropped here, so `in` can hold fewer than two.
    const change = {
      out: [card],
      in: [staying, keysOf(picked)].flatMap((keys) => describeSubset(keys, cache) ?? []),
    };
    cache.changes.set(`split:${splitId}`, change);
    const clusters = patch(change);
    return { splitId, parts: change.in.map(publicCluster), clusters };
  }

  /**
   * Takes the card off the list and puts nothing in its place.
   */
  skip({ clusterId }: { clusterId: string }) {
    const { cache, card } = this.#find(clusterId);
    const patch = this.#beforeWrite(cache);
    const skipId = this.#needs.database.voiceDirectory.writeSkip(card.voices);
    const change = { out: [card], in: [] };
    cache.changes.set(`skip:${skipId}`, change);
    return { skipId, skipped: card.voices.length, clusters: patch(change) };
  }

  /** Null clusters: the cards could not follow, as after a restart, and must be built again. */
  undo(kind: UndoKind, id: number): { clusters: VoiceCluster[] | null; notes?: number } {
    const cache = this.#cache;
    // As with the other writes, the fingerprint has to be compared before the data change.
    const patch = cache && this.#beforeWrite(cache);
    // Refuses by throwing, so after a failed undo the cards and the kept change are still in
    // place.
    const undone = this.#undoWrite(kind, id);
    const change = cache?.changes.get(`${kind}:${id}`);
    cache?.changes.delete(`${kind}:${id}`);
    // A card that this write made may have been handled since; putting the old one back would bring its voices back too.
    if (patch && change?.in.every((card) => cache?.clusters.includes(card))) {
      // The same change with its sides swapped. A skip put no card in, so this check holds for it
      // whenever its change is still known.
      return { ...undone, clusters: patch({ out: change.in, in: change.out }) };
    }
    // Reached when the change is unknown or one of its cards is gone, for example when an apply
    // left a card over and that card was split afterwards. Dropping the cache makes the next build
    // a full one.
    this.#cache = null;
    return { ...undone, clusters: null };
  }

  #undoWrite(kind: UndoKind, id: number): { notes?: number } {
    const { database, onNotesUpdated } = this.#needs;
    if (kind === 'apply') {
      const noteIds = undoConfirm(this.#needs, id);
      onNotesUpdated(noteIds);
      return { notes: noteIds.length };
    }
    // A split or skip changes no names in notes, so it announces nothing and answers no count.
    const found =
      kind === 'split' ? database.voiceDirectory.deleteSplit(id) : database.voiceDirectory.deleteSkip(id);
    return found ? {} : refuse('not-found');
  }

  /**
   * Refuses as stale when there are no cards or the id is no longer among them, which tells the
   * window that its list is behind.
   */
  #find(clusterId: string): { cache: Cache; card: DirectoryCard } {
    const cache = this.#cache;
    const card = cache?.clusters.find(({ id }) => id === clusterId);
    return cache && card ? { cache, card } : refuse('stale');
  }

  /** Answers how to patch the cards after the write. They count as current then only if they were so before it. */
  #beforeWrite(cache: Cache): (change: CardChange) => VoiceCluster[] {
    // If the data had already changed by other means, the old fingerprint is left in place below,
    // and the next build call sees the difference and rebuilds.
    const wasCurrent = cache.fingerprint === this.#fingerprint();
    return (change) => {
      cache.clusters = sortClusters([
        ...cache.clusters.filter((card) => !change.out.includes(card)),
        ...change.in,
      ]);
      // Names are read again because the write may have changed them, and the candidates of all
      // cards are ranked anew, not just those of the new ones.
      const names = namingContext(this.#needs.database.voiceDirectory.readNames(), cache.dimension);
      rankCandidates(cache.clusters, { ...cache.context, ...names });
      if (wasCurrent) {
        // Taken again after the write; with the earlier fingerprint, the user's own decision would
        // make the cards look outdated.
        cache.fingerprint = this.#fingerprint();
        this.#keepTotals(cache);
      }
      return cache.clusters.map(publicCluster);
    };
  }

  #keepTotals({ fingerprint, clusters }: Cache): void {
    this.#needs.database.voiceDirectory.keepTotals(fingerprint, totalsOf(clusters));
  }

  /**
   * Covers the confirm threshold and the user's own addresses besides the stored data, since both
   * go into a build. The addresses are sorted so that their order alone changes nothing.
   */
  #fingerprint(): string {
    const { database, getConfirmAt } = this.#needs;
    return database.voiceDirectory.fingerprint([
      getConfirmAt(),
      [...database.calendars.getSelfEmails()].sort(),
    ]);
  }

  #joinBuild(fingerprint: string): Promise<Cache> {
    if (!this.#building) {
      const cancelling = new AbortController();
      // Runs after failure and cancelling too, so a later call starts afresh instead of receiving
      // the old rejection.
      const result = this.#build(fingerprint, cancelling.signal).finally(() => {
        this.#building = null;
      });
      this.#building = { result, cancelling };
    }
    return this.#building.result;
  }

  async #build(fingerprint: string, signal: AbortSignal): Promise<Cache> {
    const { database, getConfirmAt, onProgress } = this.#needs;
    const startedAt = Date.now();
    let reportedAt = 0;
    // Drops steps that follow the last report too closely, but lets the final one of a phase
    // through: 3 of 10 after 40 ms is left out, 10 of 10 is sent.
    const report = (phase: VoiceDirectoryProgress['phase'], done: number, total: number) => {
      if (done < total && Date.now() - reportedAt < PROGRESS_INTERVAL_MS) return;
      reportedAt = Date.now();
      onProgress({ phase, done, total });
    };
    report('reading', 0, 1);
    const snapshot = database.voiceDirectory.readSnapshot();
    report('reading', 1, 1);
    const endStep = turnTaker();
    const built = await buildDirectory(snapshot, {
      readTranscript: (noteId) => database.voiceDirectory.readTranscript(noteId),
      known: this.#cache?.prepared,
      selfEmails: database.calendars.getSelfEmails(),
      confirmAt: getConfirmAt(),
      onProgress: report,
      records: database.voiceDirectory,
      signal,
      // The point where a cancelled build stops. It throws before the cache is assigned, so the
      // previous cards remain.
      async onYield() {
        if (signal.aborted) refuse('cancelled');
        await endStep();
      },
    });
    const builtAt = Date.now();
    // Starts with no changes, so undoing a write made before this build answers null clusters.
    this.#cache = { ...built, fingerprint, builtAt, durationMs: builtAt - startedAt, changes: new Map() };
    this.#keepTotals(this.#cache);
    report('done', 1, 1);
    return this.#cache;
  }
}
