// The editor's lists, whether they have dots, numbers or boxes to tick.
import type { Node, ResolvedPos } from '@tiptap/pm/model';

export const isList = (node: Node | null | undefined): node is Node =>
  node?.type.name.endsWith('List') === true;
export const isItem = (node: Node | null | undefined): node is Node =>
  node?.type.name.endsWith('Item') === true;

export interface OpenItem {
  list: Node;
  item: Node;
  /** Of the item in its list. */
  index: number;
  start: number;
}

/** The item whose first words are typed there. */
export function itemAt($place: ResolvedPos): OpenItem | null {
  const item = $place.depth > 1 && $place.index(-1) === 0 ? $place.node(-1) : null;
  if (!isItem(item)) return null;
  return { item, list: $place.node(-2), index: $place.index(-2), start: $place.before(-1) };
}
