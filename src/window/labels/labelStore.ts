// The window's copy of all about labels that several views show. Every write goes through here, and reads anew
// what it can have changed.
import { useEffect } from 'react';
import { create } from 'zustand';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type {
  LabelDecisionResult,
  LabelItem,
  LabelLinkSnapshot,
  LabelResult,
  LabelSettings,
  NoteLabelLink,
} from '../../shared/bridge/labelRecords.ts';
import type { LabelFields } from '../../shared/bridge/labels.ts';
import { sanitizeNoteIds } from '../../shared/storage/noteTrash.ts';
import { bridge } from '../bridge/index.ts';
import { readFlag, writePreference } from '../preferences.ts';

type LinksByNote = Readonly<Partial<Record<number, NoteLabelLink[]>>>;

interface LabelState {
  labels: LabelItem[];
  loaded: boolean;
  /** The applied and suggested links of every note that the window has asked about. */
  linksByNote: LinksByNote;
  /** Rises after every full refresh; views with queries of their own then ask again. */
  version: number;
  settings: LabelSettings;
  /** Whether the notes tree shows its labels. */
  sectionOpen: boolean;
}

const SECTION_OPEN = 'notesTree.labelsOpen';
/** The service answers for no more at once. */
const NOTES_A_REQUEST = 2000;
const NO_LINKS: NoteLabelLink[] = [];

export const useLabelStore = create<LabelState>()(() => ({
  labels: [],
  loaded: false,
  linksByNote: {},
  version: 0,
  settings: { autoApply: true },
  sectionOpen: readFlag(SECTION_OPEN, true),
}));

const { getState, setState } = useLabelStore;
const listRequests = new NewestRequest();
const linksOnTheirWay = new Set<number>();
let isSynced = false;

/** Null for a read that failed: what the window knows then stays. */
const read = <Answer>(request: Promise<Answer>): Promise<Answer | null> => request.catch(() => null);

export const getLabelsSnapshot = (): LabelItem[] => getState().labels;

export async function refreshLabels(): Promise<LabelItem[]> {
  const isNewest = listRequests.begin();
  const labels = await read(bridge.getLabels());
  if (labels && isNewest()) setState({ labels, loaded: true });
  return labels ?? getLabelsSnapshot();
}

export async function refreshLabelSettings(): Promise<void> {
  const settings = await read(bridge.getLabelSettings());
  if (settings) setState({ settings });
}

async function loadBatchOfLinks(ids: number[]): Promise<void> {
  for (const id of ids) linksOnTheirWay.add(id);
  const links = await read(bridge.getLabelsForNotes(ids));
  for (const id of ids) linksOnTheirWay.delete(id);
  if (!links) return;
  const loaded = Object.fromEntries(ids.map((id) => [id, links[id]?.length ? links[id] : NO_LINKS]));
  setState(({ linksByNote }) => ({ linksByNote: { ...linksByNote, ...loaded } }));
}

export async function loadNoteLinks(noteIds: readonly number[]): Promise<void> {
  const ids = sanitizeNoteIds(noteIds, Number.POSITIVE_INFINITY);
  const batches = Array.from({ length: Math.ceil(ids.length / NOTES_A_REQUEST) }, (_, batch) =>
    ids.slice(batch * NOTES_A_REQUEST, (batch + 1) * NOTES_A_REQUEST),
  );
  await Promise.all(batches.map(loadBatchOfLinks));
}

const refreshFor = (noteIds: readonly number[]) => Promise.all([refreshLabels(), loadNoteLinks(noteIds)]);

export async function refreshLabelData(): Promise<void> {
  await refreshFor(Object.keys(getState().linksByNote).map(Number));
  setState(({ version }) => ({ version: version + 1 }));
}

/** From the first call on, for as long as the page lives. */
export function ensureLabelSync(): void {
  if (isSynced) return;
  isSynced = true;
  bridge.onLabelsChanged(refreshLabelData);
  bridge.onDeletedNotesChanged(refreshLabelData);
  void refreshLabels();
  void refreshLabelSettings();
}

/** Answers once the store agrees with what was written. */
async function write<Result extends LabelResult>(
  request: Promise<Result>,
  refresh: () => Promise<unknown>,
): Promise<Result> {
  const result = await request;
  if (result.success) await refresh();
  return result;
}

export const applyLabelLinks = (noteIds: number[], labelId: number): Promise<LabelDecisionResult> =>
  write(bridge.applyLabel(noteIds, labelId), () => refreshFor(noteIds));

/** Dismisses a suggestion, or takes a label off. */
export const rejectLabelLinks = (noteIds: number[], labelId: number): Promise<LabelDecisionResult> =>
  write(bridge.rejectLabel(noteIds, labelId), () => refreshFor(noteIds));

export async function undoLabelLinks(snapshots: LabelLinkSnapshot[] | undefined): Promise<void> {
  if (!snapshots?.length) return;
  await bridge.restoreLabelLinks(snapshots);
  await refreshFor(snapshots.map(({ noteId }) => noteId));
}

export const createLabelRecord = (fields: LabelFields) => write(bridge.createLabel(fields), refreshLabels);

export const updateLabelRecord = (id: number, patch: Partial<LabelFields>) =>
  write(bridge.updateLabel(id, patch), refreshLabelData);

export const deleteLabelRecord = (id: number) => write(bridge.deleteLabel(id), refreshLabelData);

export const mergeLabelRecords = (sourceId: number, targetId: number) =>
  write(bridge.mergeLabels(sourceId, targetId), refreshLabelData);

/** The switch moves at once, and stays there if the request fails. */
export async function setAutoApplySetting(autoApply: boolean): Promise<void> {
  setState(({ settings }) => ({ settings: { ...settings, autoApply } }));
  setState({ settings: await bridge.setLabelSettings({ autoApply }) });
}

export function setLabelsSectionOpen(sectionOpen: boolean): void {
  setState({ sectionOpen });
  writePreference(SECTION_OPEN, sectionOpen);
}

export const totalSuggestions = (labels: readonly LabelItem[]): number =>
  labels.reduce((sum, label) => sum + label.suggested_count, 0);

function useSynced<Slice>(select: (state: LabelState) => Slice): Slice {
  useEffect(ensureLabelSync, []);
  return useLabelStore(select);
}

export const useLabels = () => useSynced(({ labels }) => labels);
export const useLabelSettings = () => useSynced(({ settings }) => settings);
export const useLabelsVersion = () => useLabelStore(({ version }) => version);
export const useLabelsSectionOpen = () => useLabelStore(({ sectionOpen }) => sectionOpen);

/** Asks anew whenever the note changes. */
export function useNoteLabelLinks(noteId: number | null | undefined): NoteLabelLink[] {
  useEffect(() => {
    if (noteId) void loadNoteLinks([noteId]);
  }, [noteId]);
  return useSynced(({ linksByNote }) => (noteId ? linksByNote[noteId] : undefined) ?? NO_LINKS);
}

/** Asks in one request for those notes of a list that are not known yet. */
export function useLabelLinksForNotes(noteIds: readonly number[]): LinksByNote {
  const listed = noteIds.join();
  useEffect(() => {
    const isUnknown = (id: number) => !getState().linksByNote[id] && !linksOnTheirWay.has(id);
    void loadNoteLinks(listed.split(',').map(Number).filter(isUnknown));
  }, [listed]);
  return useSynced(({ linksByNote }) => linksByNote);
}
