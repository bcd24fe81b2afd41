import { type KeyboardEvent, useId } from 'react';
import { clamp } from '../../../../shared/clamp.ts';

interface OptionKeys {
  count: number;
  /** The highlighted option; -1 for none. */
  active: number;
  /** Where a key leads. Keys that it has no answer for stay with the field. */
  next(key: string): number | undefined;
  onMove(index: number): void;
  onChoose(index: number): void;
}

/** Where an arrow key leads in a list that ends at its ends. */
export function stepWithin(key: string, active: number, count: number): number | undefined {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  return step && clamp(active + step, 0, Math.max(count - 1, 0));
}

/** Where a key leads in a list that wraps round; -1 in an empty one. */
export function nextOptionIndex(active: number, count: number, key = ''): number {
  const last = count - 1;
  if (last < 0) return -1;
  if (key === 'ArrowDown') return active >= last ? 0 : active + 1;
  if (key === 'ArrowUp') return active <= 0 ? last : active - 1;
  if (key === 'Home') return 0;
  return key === 'End' ? last : clamp(active, 0, last);
}

/** Where an arrow key leads in a list that wraps round. */
export const stepAround = (key: string, active: number, count: number): number | undefined =>
  key === 'ArrowDown' || key === 'ArrowUp' ? nextOptionIndex(active, count, key) : undefined;

/** For a text field that keeps the focus while its keys walk a list of options. */
export function useOptionKeys({ count, active, next, onMove, onChoose }: OptionKeys) {
  const listId = useId();
  const optionId = (index: number) => `${listId}-${index}`;

  function onKeyDown(event: KeyboardEvent): void {
    // An input method has its own use for these keys
    if (event.nativeEvent.isComposing) return;
    const index = event.key === 'Enter' ? active : next(event.key);
    if (index === undefined) return;
    event.preventDefault();
    if (event.key === 'Enter') {
      onChoose(active);
      return;
    }
    onMove(index);
    document.getElementById(optionId(index))?.scrollIntoView({ block: 'nearest' });
  }

  return {
    listId,
    optionId,
    field: {
      role: 'combobox',
      'aria-expanded': count > 0,
      'aria-controls': listId,
      'aria-autocomplete': 'list',
      'aria-activedescendant': active < 0 || count === 0 ? undefined : optionId(active),
      onKeyDown,
    } as const,
  };
}
