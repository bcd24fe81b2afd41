// The saved prompts that can run over a note. Edits in any window come back as pushes.
import { useEffect } from 'react';
import { create } from 'zustand';
import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { inBackground } from '../../inBackground.ts';

const useActionsStore = create<{ actions: ActionItem[] }>()(() => ({ actions: [] }));
let isWired = false;

const change = (next: (actions: ActionItem[]) => ActionItem[]) =>
  useActionsStore.setState(({ actions }) => ({ actions: next(actions) }));
const without = (actions: ActionItem[], id: number) => actions.filter((action) => action.id !== id);
const inOrder = (actions: ActionItem[]) =>
  actions.toSorted((one, other) => one.sort_order - other.sort_order);

function wireNoteActionEvents(): void {
  if (isWired) return;
  isWired = true;
  bridge.onActionCreated((made) => change((actions) => inOrder([...without(actions, made.id), made])));
  bridge.onActionUpdated((edited) =>
    change((actions) => inOrder(actions.map((action) => (action.id === edited.id ? edited : action)))),
  );
  bridge.onActionDeleted(({ id }) => change((actions) => without(actions, id)));
}

async function loadNoteActions(): Promise<void> {
  wireNoteActionEvents();
  useActionsStore.setState({ actions: await bridge.getActions() });
}

/** In the order in which they are shown. */
export function useNoteActions(): ActionItem[] {
  useEffect(() => inBackground(loadNoteActions(), 'Failed to load note actions', 'notes'), []);
  return useActionsStore(({ actions }) => actions);
}
