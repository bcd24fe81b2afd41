/*
 * Pairs a search field with a listbox whose active row is announced through
 * `aria-activedescendant`, since the rows never take the focus. The caller owns the query and
 * passes options that are narrowed already; only the wanted row index is kept here. Keys, pointer
 * and typing set that index, and Enter or a click calls the row's `choose`.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { nextOptionIndex } from '../../labels/labelPickerOptions.ts';
import { Input } from '../kit/controls/index.ts';
import '../kit/menus/menu.css';

/**
 * `key` must be unique within the list. `choose` is handed to `onClick` detached from its option,
 * so it must not rely on `this`.
 */
export interface SearchOption {
  key: string | number;
  content: ReactNode;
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
 * These keys are taken from the input: Home and End move among the rows, not the caret.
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
  const listId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [wanted, setWanted] = useState(0);
  // `wanted` can outlast the list it was set for, so the index in use is derived anew on each
  // render. A negative one means that no row is active.
  const active = nextOptionIndex(wanted, options.length);
  useEffect(() => field.current?.focus(), []);

  // A move changes the highlight and not the rows, so the next row is already in the document and
  // can be scrolled to before the new state is drawn.
  function moveBy(key: string): void {
    const next = nextOptionIndex(active, options.length, key);
    setWanted(next);
    document.getElementById(`${listId}-${next}`)?.scrollIntoView({ block: 'nearest' });
  }

  // During composition Enter confirms the text of an input method and must not choose a row. Other
  // keys pass through to the field. Enter is swallowed even with no row to choose, so it does not
  // submit a form around the field.
  function pressKey(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || !(event.key === 'Enter' || MOVES.includes(event.key))) return;
    event.preventDefault();
    if (event.key === 'Enter') options[active]?.choose();
    else moveBy(event.key);
  }

  // Preventing the default of `mousedown` on the list keeps the focus in the field when a row is
  // pressed.
  return (
    <>
      <Input
        ref={field}
        role="combobox"
        dir="auto"
        aria-label={fieldLabel}
        aria-expanded={options.length > 0}
        aria-controls={listId}
        aria-autocomplete="list"
        aria-activedescendant={active < 0 ? undefined : `${listId}-${active}`}
        placeholder={fieldLabel}
        maxLength={maxLength}
        value={query}
        className="h-8"
        onKeyDown={pressKey}
        onChange={({ target }) => {
          // A new query brings a new list, so the highlight goes back to the first row.
          onQueryChange(target.value);
          setWanted(0);
        }}
      />
      <div
        id={listId}
        role="listbox"
        tabIndex={-1}
        aria-label={listLabel}
        className="kit-scroll mt-1 max-h-56 empty:hidden"
        onMouseDown={(event) => event.preventDefault()}
      >
        {options.map(({ key, content, checked, choose }, index) => (
          // biome-ignore lint/a11y: the field has the focus and handles the keys
          <div
            key={key}
            id={`${listId}-${index}`}
            role="option"
            aria-selected={index === active}
            aria-checked={checked}
            data-highlighted={index === active || undefined}
            className="kit-row group"
            onPointerMove={() => setWanted(index)}
            onClick={choose}
          >
            {content}
          </div>
        ))}
      </div>
      {options.length === 0 && <p className="px-2.5 pt-2.5 pb-1.5 text-muted-foreground">{emptyText}</p>}
    </>
  );
}
