import type { KeyboardEvent } from 'react';
import { clamp } from '../../../../shared/clamp.ts';
import { arrowStep } from './arrowStep.ts';
import { focusableIn } from './focusable.ts';

/**
 * For a list whose rows have several controls each: Tab leaves it, however long it is. Up and down lead from row to
 * row, left and right within one.
 */
export function followRowKeys(event: KeyboardEvent<HTMLElement>, rowSelector: string): void {
  const { key, target, currentTarget: list } = event;
  if (event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey) return;
  const rows = [...list.querySelectorAll(rowSelector)].map(focusableIn).filter(({ length }) => length > 0);
  const row = rows.findIndex((controls) => controls.includes(target as HTMLElement));
  if (row < 0) return;
  if (key === 'Tab') {
    // The browser goes on from there
    const edge = event.shiftKey ? rows[0]?.[0] : rows.at(-1)?.at(-1);
    edge?.focus({ preventScroll: true });
  }
  const step = arrowStep(key);
  if (!step) return;
  event.preventDefault();
  const controls = rows[row] ?? [];
  const next = rows[clamp(row + step.rows, 0, rows.length - 1)] ?? [];
  // What all rows have stands at their ends
  const fromEnd = controls.length - controls.indexOf(target as HTMLElement) - step.controls;
  next.at(-clamp(fromEnd, 1, next.length))?.focus();
}
