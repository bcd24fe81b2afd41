import type { DOMOutputSpec, Node } from '@tiptap/pm/model';

const RULE = /^\|?(?:\s*:?-+:?\s*\|)+(?:\s*:?-+:?\s*)?$/;

const cellsOf = (line: string): string[] =>
  line
    .replace(/^\s*\||(?<!\\)\|\s*$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll('\\|', '|'));

/** For programs that know tables, which would take the Markdown for a text. Null for any other source. */
export function renderCopiedTable({ textContent: source }: Node): DOMOutputSpec | null {
  const [head = '', rule = '', ...body] = source.trim().split('\n');
  if (!head.includes('|') || !RULE.test(rule.trim())) return null;
  const rows = [head, ...body].map((line) => ['tr', ...cellsOf(line).map((cell) => ['td', cell])]);
  return ['table', { 'data-source': source }, ['tbody', ...rows]] as DOMOutputSpec;
}
