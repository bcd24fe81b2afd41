/*
 * Runs a visit of the Voices page: it builds the directory, sends the user's decisions to the
 * service and patches the cards with the answers. Writes go through `#write`, which lets one
 * through at a time; on success the method dispatches the new cards and offers an undo. The last
 * decision, the undo offer, the shown review and unconfirmed names live outside the class, so they
 * outlast a visit. A review is opened once it is constructed, and the function that `open` returns
 * must be called when the page goes.
 */
import { createStore } from 'zustand';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type {
  SpeakerProfile,
  VoiceCluster,
  VoiceDirectoryProgress,
  VoiceDirectoryResult,
} from '../../shared/bridge/speakerRecords.ts';
import { formatCount } from '../../shared/home/index.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { isAddressOrNone } from '../meetings/speakerChoices.ts';
import { i18n } from '../settings/index.ts';
import type { ToastOptions } from '../ui/kit/toasts/index.ts';
import { keepLastDecision, useLastDecision, type VoiceDecision } from './lastDecision.ts';
import { SamplePlayback } from './samplePlayback.ts';
import {
  applyPayloadFor,
  draftFor,
  initialVoicesState,
  sampleKey,
  type VoicesAction,
  type VoicesState,
  voicesReducer,
} from './voiceDirectoryModel.ts';

interface VoiceReviewState extends VoicesState {
  status: 'loading' | 'ready' | 'error' | 'cancelled';
  /**
   * Null from the start of a build until the service first reports on it.
   */
  progress: VoiceDirectoryProgress | null;
  /** The card whose write is under way. No other write is taken meanwhile. */
  busyId: string | null;
  profiles: readonly SpeakerProfile[];
}

interface VoiceReviewNeeds {
  toast(options: ToastOptions): unknown;
  /** Answers how to take the offer back. */
  offerUndo(title: string, undo: () => unknown): () => void;
}

/**
 * Codes that have a text of their own; `#tellRefusal` gives the others the general one.
 */
const REFUSALS: Readonly<Record<string, string>> = {
  'not-found': 'voices.toast.cannotUndo',
  'email-in-use': 'voices.toast.emailInUse',
  TRANSCRIPT_BUSY: 'notes.transcript.busy.refused',
};

/** The share of the bar that each phase of a build fills. */
const VOICE_PROGRESS_RANGES = {
  reading: [0, 15],
  comparing: [15, 60],
  grouping: [60, 95],
  done: [100, 100],
} as const;

export function buildPercent(progress: VoiceDirectoryProgress | null): number {
  if (!progress) return 0;
  const [from, to] = VOICE_PROGRESS_RANGES[progress.phase];
  // Halfway through `comparing`, at 50 of 100, this gives 15 + 45 × 0.5 = 37.5. A total of 0 is
  // counted as 1, which avoids a division by zero.
  return from + ((to - from) * progress.done) / Math.max(1, progress.total);
}

const DOUBLE_PRESS_MS = 500;

/** An undo may be pressed when its visit is over and another has begun. */
let shownReview: VoiceReview | null = null;
/**
 * Takes back the offer shown last. Only one decision is remembered, so an older offer would undo
 * the wrong one.
 */
let withdrawUndo: (() => void) | undefined;
/** Names that were typed and not confirmed, for the next visit. */
let typedNames: VoicesState['drafts'] = {};

/** One visit of the Voices page. It patches its cards with what each write answers. */
export class VoiceReview {
  /**
   * `typedNames` is read when the review is constructed, so the former visit must have been closed
   * by then. Drafts whose card is not in the first loaded list are dropped there.
   */
  readonly store = createStore<VoiceReviewState>(() => ({
    ...initialVoicesState,
    drafts: typedNames,
    status: 'loading',
    progress: null,
    busyId: null,
    profiles: [],
  }));
  readonly playback = new SamplePlayback();
  readonly #needs: VoiceReviewNeeds;
  readonly #builds = new NewestRequest();
  /**
   * Minus infinity means that no naming is recent, so the next press of the key is taken.
   */
  #namedAt = Number.NEGATIVE_INFINITY;

  constructor(needs: VoiceReviewNeeds) {
    this.#needs = needs;
  }

  /** Answers how to close it. */
  open(): () => void {
    shownReview = this;
    const stopFollowing = bridge.onVoiceDirectoryProgress((progress) => this.store.setState({ progress }));
    void this.build({ force: false });
    this.#loadProfiles();
    return () => {
      shownReview = null;
      typedNames = this.store.getState().drafts;
      stopFollowing();
      this.playback.dispose();
    };
  }

  dispatch(action: VoicesAction): void {
    this.store.setState((state) => voicesReducer(state, action));
  }

  async build({ force } = { force: true }): Promise<void> {
    // A newer build makes the answer of this one void, whether it succeeds or fails.
    const isNewest = this.#builds.begin();
    this.store.setState({ status: 'loading', progress: null });
    const answer = await bridge.voiceDirectoryBuild({ force }).catch(() => null);
    if (!isNewest()) return;
    // A call that throws counts as an error. The cards of an earlier build stay in the store in
    // either case.
    if (!answer?.success)
      return this.store.setState({ status: answer?.error === 'cancelled' ? 'cancelled' : 'error' });
    // The cards come before the status, so that `ready` is never published with the old list.
    this.dispatch({ type: 'loaded', clusters: answer.directory.clusters });
    this.store.setState({ status: 'ready' });
  }

  cancelBuild(): void {
    inBackground(bridge.voiceDirectoryCancel(), 'Failed to stop the grouping of voices', 'speakers');
  }

  /** A saved person stays chosen only as long as the field holds their name. */
  typeName(card: VoiceCluster, name: string): void {
    const state = this.store.getState();
    const { profileId } = draftFor(state, card);
    // Changing one letter drops the profile id. Typing the name in full again does not bring it
    // back, as the draft then holds no id to compare.
    const isTheirs = state.profiles.some(({ id, display_name }) => id === profileId && display_name === name);
    this.dispatch({ type: 'draft', id: card.id, patch: { name, profileId: isTheirs ? profileId : null } });
    // Someone who types on the new card means it, so the wait after the last naming ends here.
    this.#namedAt = Number.NEGATIVE_INFINITY;
  }

  playSample(card: VoiceCluster, index: number): void {
    // A card may have fewer samples than there are keys; pressing 3 on a card with two does
    // nothing.
    const sample = card.samples[index];
    if (sample) this.playback.toggle(sampleKey(card.id, index), sample.noteId, sample);
  }

  /** The next card takes the focus at once: a second press is not meant for it, unless a name has been typed there. */
  confirmByKey(card: VoiceCluster): void {
    // After a naming at 1000 ms, a press at 1300 ms is dropped and one at 1500 ms is taken.
    if (performance.now() - this.#namedAt >= DOUBLE_PRESS_MS) void this.confirm(card);
  }

  async confirm(card: VoiceCluster): Promise<void> {
    // The note ids are held back from the service and used for the state and the undo.
    const { includedNoteIds: noteIds, ...naming } = applyPayloadFor(this.store.getState(), card);
    // Nothing is sent without a name, with every member unticked, or with an email that is not an
    // address.
    if (!naming.name || noteIds.length === 0 || !isAddressOrNone(naming.email)) return;
    const answer = await this.#write(card, () => {
      // Stopped inside the callback, so that a press refused because another write is under way
      // does not cut off the sound.
      this.playback.stop();
      return bridge.voiceDirectoryApply(naming);
    });
    if (!answer) return;
    // Counted from the answer and not from the press, because the focus moves only now.
    this.#namedAt = performance.now();
    const { clusters, notes: count, applyId: id } = answer;
    this.dispatch({ type: 'confirmed', id: card.id, noteIds, clusters });
    this.#loadProfiles();
    const formatted = formatCount(count, i18n.resolvedLanguage);
    const title = i18n.t('voices.toast.named', { name: naming.name, count, formatted });
    this.#offerUndo(title, { kind: 'apply', id, focusId: card.id, name: naming.name, noteIds });
  }

  async skip(card: VoiceCluster): Promise<void> {
    const answer = await this.#write(card, () => {
      this.playback.stop();
      return bridge.voiceDirectorySkip({ clusterId: card.id });
    });
    if (!answer) return;
    this.dispatch({ type: 'skipped', id: card.id, clusters: answer.clusters });
    this.#offerUndo(i18n.t('voices.toast.skipped'), { kind: 'skip', id: answer.skipId, focusId: card.id });
  }

  /** Moves the unticked meetings to a voice of their own. */
  async split(card: VoiceCluster): Promise<void> {
    const members = applyPayloadFor(this.store.getState(), card).excludeMembers;
    if (members.length === 0) return;
    const answer = await this.#write(card, () => bridge.voiceDirectorySplit({ clusterId: card.id, members }));
    if (!answer) return;
    // The focus goes to the first part if it is visible. A part heard in a single meeting is
    // hidden by default, and then the card after the split one is taken.
    this.dispatch({ type: 'split', id: card.id, focusId: answer.parts[0]?.id, clusters: answer.clusters });
    this.#offerUndo(i18n.t('voices.toast.split'), { kind: 'split', id: answer.splitId, focusId: card.id });
  }

  /** Takes back the last decision, whichever visit made it. */
  async undo(): Promise<void> {
    const decision = useLastDecision.getState();
    if (!decision) return;
    const { kind, id, focusId, noteIds } = decision;
    withdrawUndo?.();
    // Cleared before the service is asked, so a second press in the meantime finds nothing to
    // undo.
    keepLastDecision(null);
    const answer = await bridge.voiceDirectoryUndo({ kind, id }).catch(() => null);
    if (!answer?.success) {
      // After a failure the decision can be tried again, unless the service no longer knows it or
      // a newer decision has been kept while waiting.
      if (answer?.error !== 'not-found' && !useLastDecision.getState()) keepLastDecision(decision);
      return this.#tellRefusal(answer?.error);
    }
    const { clusters } = answer;
    this.dispatch({
      type: 'undone',
      kind,
      focusId,
      noteIds,
      clusters: clusters ?? this.store.getState().clusters,
    });
    if (kind === 'apply') this.#loadProfiles();
    // Without cards in the answer, the dispatch above kept the present ones for the moment; a
    // forced build brings the real list.
    if (!clusters) await this.build();
  }

  /** Null when it was not made; the user has been told why. */
  async #write<Fields>(
    card: VoiceCluster,
    send: () => Promise<VoiceDirectoryResult<Fields>>,
  ): Promise<Fields | null> {
    if (this.store.getState().busyId) return null;
    // Set before anything is awaited, so two presses in a row cannot both get past the check.
    this.store.setState({ busyId: card.id });
    const answer = await send().catch(() => null);
    // Released on failure as well, or no further write would be taken in this visit.
    this.store.setState({ busyId: null });
    if (answer?.success) return answer;
    // The service refused because the cards are out of date, so they are built again and the user
    // decides anew.
    if (answer?.error === 'stale') {
      this.#needs.toast({ title: i18n.t('voices.toast.stale') });
      void this.build();
    } else this.#tellRefusal(answer?.error);
    return null;
  }

  #tellRefusal(code = ''): void {
    this.#needs.toast({ title: i18n.t(REFUSALS[code] ?? 'voices.toast.failed'), variant: 'destructive' });
  }

  #offerUndo(title: string, decision: VoiceDecision): void {
    withdrawUndo?.();
    keepLastDecision(decision);
    // The review is looked up when the offer is pressed: the page shown then gets the cards, and
    // this one only if none is open.
    withdrawUndo = this.#needs.offerUndo(title, () => (shownReview ?? this).undo());
  }

  #loadProfiles(): void {
    const loading = bridge.getSpeakerProfiles().then((profiles) => this.store.setState({ profiles }));
    inBackground(loading, 'Failed to load speaker profiles', 'speakers');
  }
}
