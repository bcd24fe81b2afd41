/*
 * Joins a text field to a listbox. The owner holds the query and passes the options that fit it;
 * the state here is just the index that the user last wanted. From that index each render derives
 * the active row, which the keys, the pointer and a changed query all move through `setWanted`.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Input } from '../controls/index.ts';
import { nextOptionIndex, useOptionKeys } from '../keys/useOptionKeys.ts';
import { OptionRow } from './OptionRow.tsx';

export interface SearchOption {
  key: string | number;
  content: ReactNode;
  /**
   * Left out, the row has no `aria-checked` at all, which is not the same as `false`.
   */
  checked?: boolean;
  choose(): void;
}

interface OptionSearchProps {
  query: string;
  onQueryChange(query: string): void;
  options: readonly SearchOption[];
  fieldLabel: string;
  listLabel: string;
  emptyText: string;
  maxLength?: number;
}

/**
 * `nextOptionIndex` answers an unknown key with the present index. Without this list each typed
 * letter would count as a move, and its default would be prevented, so nothing could be written in
 * the field.
 */
const MOVES = ['ArrowDown', 'ArrowUp', 'Home', 'End'];

/** A field over the list that it narrows. It takes the focus and keeps it; the keys walk the list from there. */
export function OptionSearch({
  query,
  onQueryChange,
  options,
  fieldLabel,
  listLabel,
  emptyText,
  maxLength,
}: OptionSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  const [wanted, setWanted] = useState(0);
  // The options can shrink under the wanted index. With 5 wanted and three options left the active
  // one is 2, and with none left it is -1.
  const active = nextOptionIndex(wanted, options.length);
  useEffect(() => field.current?.focus(), []);

  const keys = useOptionKeys({
    count: options.length,
    active,
    next: (key) => (MOVES.includes(key) ? nextOptionIndex(active, options.length, key) : undefined),
    onMove: setWanted,
    // Enter in an empty list arrives here with -1, finds no option and chooses nothing.
    onChoose: (index) => options[index]?.choose(),
  });

  return (
    <>
      <Input
        ref={field}
        {...keys.field}
        dir="auto"
        aria-label={fieldLabel}
        placeholder={fieldLabel}
        maxLength={maxLength}
        value={query}
        className="h-8"
        onChange={({ target }) => {
          onQueryChange(target.value);
          // A new query brings other options, so the highlight goes back to the first.
          setWanted(0);
        }}
      />
      <div
        id={keys.listId}
        role="listbox"
        tabIndex={-1}
        aria-label={listLabel}
        className="kit-scroll mt-1 max-h-56 empty:hidden"
        onMouseDown={(event) => event.preventDefault()}
      >
        {options.map(({ key, content, checked, choose }, index) => (
          <OptionRow
            key={key}
            id={keys.optionId(index)}
            isActive={index === active}
            aria-checked={checked}
            onPointerMove={() => setWanted(index)}
            onClick={choose}
          >
            {content}
          </OptionRow>
        ))}
      </div>
      {options.length === 0 && <p className="px-2.5 pt-2.5 pb-1.5 text-muted-foreground">{emptyText}</p>}
    </>
  );
}
