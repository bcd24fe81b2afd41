import type { ContainerKey } from '../store/containerKeys.ts';
import { isStop, type TreeRow } from './treeRows.ts';

export type TreeKeyAction =
  | { type: 'focus'; key: string | undefined }
  | { type: 'expand'; key: ContainerKey; expanded: boolean }
  /** `heir` takes the focus of a row that is about to go. */
  | { type: 'delete'; heir: string | undefined }
  | { type: 'new-note' | 'rename' | 'activate' };

/** What a key means on a row of the tree; null for one that is not the tree's. */
export function treeKeyAction(
  { key, ctrlKey, metaKey }: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey'>,
  row: TreeRow,
  rows: readonly TreeRow[],
  direction: 'ltr' | 'rtl',
): TreeKeyAction | null {
  const stops = rows.filter(isStop);
  const index = stops.findIndex((stop) => stop.key === row.key);
  const [previous, next] = [stops[index - 1], stops[index + 1]];
  const [inward, outward] = direction === 'rtl' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'];
  const isCommand = ctrlKey || metaKey;

  if (isCommand && key === 'n') return { type: 'new-note' };
  if (row.kind === 'folder' && key === (row.isExpanded ? outward : inward)) {
    return { type: 'expand', key: row.key, expanded: !row.isExpanded };
  }
  if (key === inward) return { type: 'focus', key: next?.parent === row.key ? next.key : undefined };
  if (key === outward) return { type: 'focus', key: row.parent };
  if (key === 'ArrowDown') return { type: 'focus', key: next?.key };
  if (key === 'ArrowUp') return { type: 'focus', key: previous?.key };
  if (key === 'F2') return { type: 'rename' };
  if (key === 'Delete' || (isCommand && key === 'Backspace')) {
    // The same key pressed again would be meant for a note, and not for the next folder
    const heir = [next, previous].find((near) => near?.kind === row.kind && near.parent === row.parent);
    return { type: 'delete', heir: heir?.key ?? row.parent ?? (next ?? previous)?.key };
  }
  return key === 'Enter' || key === ' ' ? { type: 'activate' } : null;
}
