import type { DOMOutputSpec, Node } from '@tiptap/pm/model';
import { readTable } from './tableText.ts';

/** For programs that know tables, which would take the Markdown for a text. Null for any other source. */
export function renderCopiedTable({ textContent: source }: Node): DOMOutputSpec | null {
  const rows = readTable(source)?.rows.map((cells) => [
    'tr',
    ...cells.map((cell) => ['td', cell.replaceAll('\\|', '|')]),
  ]);
  return rows ? (['table', { 'data-source': source }, ['tbody', ...rows]] as DOMOutputSpec) : null;
}
