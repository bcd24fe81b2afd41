/*
 * Holds the rules of the Voices page as pure functions: which cards are visible, where the focus
 * goes, what the user typed or unticked, and how far the visit has come. Actions that bring a new
 * list of cards go through `withCards`, which replaces the list and drops what belonged to cards
 * no longer in it; the counters are then laid on top. The other actions change only the user's own
 * input or the focus. `applyPayloadFor` turns that input into what a naming or a split sends.
 */
import type { VoiceCluster, VoiceMemberRef } from '../../shared/bridge/speakerRecords.ts';
import { normalizeEmail } from '../../shared/calendar/attendeeKinds.ts';
import { clamp } from '../../shared/clamp.ts';

/** The name that the user is editing on a card. */
export interface VoiceDraft {
  name: string;
  email: string;
  profileId: number | null;
}

/** One visit of the Voices screen. */
export interface VoicesState {
  /**
   * The whole list, hidden cards included; `visibleCards` gives those that are shown.
   */
  clusters: readonly VoiceCluster[];
  activeId: string | null;
  /**
   * Has an entry only for cards that were edited; `draftFor` falls back on the pre-fill for the
   * others.
   */
  drafts: Readonly<Record<string, VoiceDraft>>;
  /** For each card, the keys of the members that the user unticked. */
  excluded: Readonly<Record<string, readonly string[]>>;
  membersOpenId: string | null;
  /** Whether voices that were heard in only one meeting are listed. */
  showOnce: boolean;
  /**
   * Both counters cover this visit alone, so an undo of an older decision can find them at 0.
   */
  named: number;
  skipped: number;
  /**
   * Holds each meeting once, even when several of its voices were named.
   */
  namedNoteIds: readonly number[];
}

type WithCards = { clusters: readonly VoiceCluster[] };

export type VoicesAction =
  | ({ type: 'loaded' } & WithCards)
  | ({ type: 'confirmed'; id: string; noteIds: readonly number[] } & WithCards)
  | ({ type: 'skipped'; id: string } & WithCards)
  | ({ type: 'split'; id: string; focusId?: string | null } & WithCards)
  | ({
      type: 'undone';
      kind: 'apply' | 'split' | 'skip';
      focusId?: string | null;
      noteIds?: readonly number[];
    } & WithCards)
  | { type: 'focus'; id: string }
  | { type: 'move'; delta: number }
  | { type: 'draft'; id: string; patch: Partial<VoiceDraft> }
  | { type: 'toggleMembers'; id: string }
  | { type: 'toggleMember'; id: string; key: string }
  | { type: 'toggleOnce' };

export const initialVoicesState: VoicesState = {
  clusters: [],
  activeId: null,
  drafts: {},
  excluded: {},
  membersOpenId: null,
  showOnce: false,
  named: 0,
  skipped: 0,
  namedNoteIds: [],
};

/**
 * A speaker id such as `speaker_0` recurs in different meetings, so the key needs the note id too.
 */
export const memberKey = ({ noteId, speakerId }: VoiceMemberRef): string => `${noteId}:${speakerId}`;

// These two name what the sample player plays, so that exactly one button shows as playing.
export const sampleKey = (cardId: string, position: number): string => `sample:${cardId}:${position}`;
export const memberSampleKey = (cardId: string, member: VoiceMemberRef): string =>
  `member:${cardId}:${memberKey(member)}`;

export const visibleCards = ({
  clusters,
  showOnce,
}: Pick<VoicesState, 'clusters' | 'showOnce'>): VoiceCluster[] =>
  clusters.filter(({ meetingCount }) => showOnce || meetingCount > 1);

const visibleIds = (state: VoicesState): string[] => visibleCards(state).map(({ id }) => id);

/** What the user typed, else what the service suggests. */
export const draftFor = ({ drafts }: VoicesState, { id, prefill }: VoiceCluster): VoiceDraft =>
  drafts[id] ?? {
    name: prefill?.name ?? '',
    email: prefill?.email ?? '',
    profileId: prefill?.profileId ?? null,
  };

/**
 * The total is counted from what was done and what is left: 1 named, 1 skipped and 1 visible give
 * 3. Showing the voices heard once raises it, since they then count as remaining.
 */
export function voicesProgress(state: VoicesState): { named: number; total: number; remaining: number } {
  const remaining = visibleCards(state).length;
  return { named: state.named, total: state.named + state.skipped + remaining, remaining };
}

/** All but `includedNoteIds` goes to the service. */
export function applyPayloadFor(state: VoicesState, card: VoiceCluster) {
  const { name, email, profileId } = draftFor(state, card);
  // Undefined for a card where nothing was unticked, which the filters read as not excluded.
  const isExcluded = (member: VoiceMemberRef) => state.excluded[card.id]?.includes(memberKey(member));
  return {
    clusterId: card.id,
    name: name.trim(),
    email: normalizeEmail(email),
    profileId,
    excludeMembers: card.members.filter(isExcluded).map(({ noteId, speakerId }) => ({ noteId, speakerId })),
    includedNoteIds: card.members.filter((member) => !isExcluded(member)).map(({ noteId }) => noteId),
  };
}

export const inviteeOptions = ({ candidates }: VoiceCluster): Array<{ email: string; displayName: string }> =>
  candidates.invitees.map(({ email, name }) => ({ email, displayName: name }));

/** After a card has gone, the focus moves to the one that followed it, or to the new last one. */
function nextFocus(state: VoicesState, after: readonly string[], goneId?: string): string | null {
  const { activeId } = state;
  // A card other than the focused one may go, or the list may be reloaded, without moving the
  // focus.
  if (activeId !== null && activeId !== goneId && after.includes(activeId)) return activeId;
  const before = visibleIds(state);
  // Only cards that were visible before and still are, in their old order; new cards do not shift
  // the positions.
  const staying = goneId === undefined ? [] : before.filter((id) => id !== goneId && after.includes(id));
  // The follower of the gone card now has its old position: without b, position 1 of a, b, c, d
  // holds c. Past the end the last staying card is taken, then the first of the new list, and null
  // when nothing is visible.
  return staying[Math.max(0, before.indexOf(goneId ?? ''))] ?? staying.at(-1) ?? after[0] ?? null;
}

/**
 * Common step of the actions that change the list. `id` names the card that was dealt with and
 * `focusId` the card to go to, which counts only when it is visible.
 */
function withCards(
  state: VoicesState,
  action: WithCards & { id?: string; focusId?: string | null },
): VoicesState {
  const { clusters, id: goneId, focusId } = action;
  // Built from all cards, not just the visible ones, so hiding the voices heard once does not lose
  // what was typed on them.
  const listed = new Set<string | null>(clusters.map(({ id }) => id));
  const ofListed = <Value>(byCard: Readonly<Record<string, Value>>) =>
    Object.fromEntries(Object.entries(byCard).filter(([id]) => listed.has(id)));
  const after = visibleIds({ ...state, clusters });
  return {
    ...state,
    clusters,
    activeId: focusId && after.includes(focusId) ? focusId : nextFocus(state, after, goneId),
    drafts: ofListed(state.drafts),
    excluded: ofListed(state.excluded),
    membersOpenId: listed.has(state.membersOpenId) ? state.membersOpenId : null,
  };
}

/**
 * The counters stop at 0, because the decision may come from an earlier visit that this state
 * never counted. A split was not counted, so its undo changes none.
 */
function countersAfterUndo(state: VoicesState, { kind, noteIds = [] }: VoicesAction & { type: 'undone' }) {
  if (kind === 'skip') return { skipped: Math.max(0, state.skipped - 1) };
  if (kind === 'split') return {};
  return {
    named: Math.max(0, state.named - 1),
    namedNoteIds: state.namedNoteIds.filter((id) => !noteIds.includes(id)),
  };
}

function moved(state: VoicesState, delta: number): VoicesState {
  const ids = visibleIds(state);
  // A focus that is not visible counts as position 0, so a `delta` of 1 leads to the second card.
  // The ends hold and do not wrap round; with no visible card the state stays as it is.
  const activeId = ids[clamp(Math.max(0, ids.indexOf(state.activeId ?? '')) + delta, 0, ids.length - 1)];
  return activeId === undefined ? state : { ...state, activeId };
}

function drafted(state: VoicesState, id: string, patch: Partial<VoiceDraft>): VoicesState {
  const card = state.clusters.find((cluster) => cluster.id === id);
  // The first patch starts from the pre-fill, so changing the name alone keeps the suggested
  // email. After that the draft no longer follows the service's suggestion.
  return card
    ? { ...state, drafts: { ...state.drafts, [id]: { ...draftFor(state, card), ...patch } } }
    : state;
}

function memberToggled(state: VoicesState, id: string, key: string): VoicesState {
  const keys = state.excluded[id] ?? [];
  // A toggle of a listed key takes it out, so two toggles in a row restore the tick.
  const toggled = keys.includes(key) ? keys.filter((other) => other !== key) : [...keys, key];
  return { ...state, excluded: { ...state.excluded, [id]: toggled } };
}

export function voicesReducer(state: VoicesState, action: VoicesAction): VoicesState {
  switch (action.type) {
    case 'loaded':
    case 'split':
      return withCards(state, action);
    case 'confirmed': {
      // Two cards can share a meeting; the set keeps its note id from being listed twice.
      const namedNoteIds = [...new Set([...state.namedNoteIds, ...action.noteIds])];
      return { ...withCards(state, action), named: state.named + 1, namedNoteIds };
    }
    case 'skipped':
      return { ...withCards(state, action), skipped: state.skipped + 1 };
    case 'undone':
      // The counters are computed from the state before the undo and must be spread last, over the
      // copies in `withCards`.
      return { ...withCards(state, action), ...countersAfterUndo(state, action) };
    case 'focus':
      return action.id === state.activeId ? state : { ...state, activeId: action.id };
    case 'move':
      return moved(state, action.delta);
    case 'draft':
      return drafted(state, action.id, action.patch);
    case 'toggleMembers':
      // Only one member list is open at a time, and closing it also puts the focus on its card.
      return {
        ...state,
        activeId: action.id,
        membersOpenId: state.membersOpenId === action.id ? null : action.id,
      };
    case 'toggleMember':
      return memberToggled(state, action.id, action.key);
    case 'toggleOnce':
      // The state serves as the action too, for its `clusters`. It has no `id` or `focusId`, so a
      // focused card that becomes hidden gives way to the first visible one.
      return withCards({ ...state, showOnce: !state.showOnce }, state);
    default:
      return state;
  }
}
