export * from './containerKeys.ts';
export {
  deletedNoteIds,
  ensureContainerLoaded,
  loadMoreContainer,
  setContainerExpanded,
  toggleContainer,
} from './containers.ts';
export * from './counts.ts';
export * from './noteState.ts';
export { ensureNoteSubscriptions, rescueWrittenNotes, subscribeNoteEvents } from './pushes.ts';
export * from './selection.ts';
export * from './tree.ts';
