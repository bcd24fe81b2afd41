// What the list of words and the list of snippets have in common.
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, Input } from '../../kit/controls/index.ts';
import { CloseIcon, PencilIcon } from '../../kit/icons/index.ts';
import { isEnter } from '../../kit/keys/composedKeys.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';

export const entryHeight = (): number => 40;

interface EntryFieldProps extends ComponentProps<'input'> {
  onType(text: string): void;
  onEnter(): void;
  /** The buttons at its end. */
  children: ReactNode;
}

/** Adds an entry, and narrows the list meanwhile. */
export const EntryField = ({ onType, onEnter, children, ...field }: EntryFieldProps) => (
  <div className="flex items-center gap-2">
    <Input
      dir="auto"
      className="text-ellipsis"
      aria-label={field.placeholder}
      onChange={({ target }) => onType(target.value)}
      onKeyDown={(event) => {
        if (!isEnter(event)) return;
        // The key must not reach a field that takes the focus
        event.preventDefault();
        onEnter();
      }}
      {...field}
    />
    {children}
  </div>
);

export const EntryListHeading = ({ title, children }: { title: string; children?: ReactNode }) => (
  <div className="flex min-h-11 flex-wrap items-center ps-4 pe-2">
    <h2 className="kit-eyebrow me-auto">{title}</h2>
    {children}
  </div>
);

export function NoMatches({ typed }: { typed: string }) {
  const { t } = useTranslation();
  return (
    <p className="wrap-anywhere border-border-subtle border-t px-4 py-6 text-center text-muted-foreground">
      {t('dictionary.noMatches', { word: typed.trim() })}
    </p>
  );
}

export const EntryRow = ({ children }: { children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: the virtual list puts elements of its own in between
  <div
    role="listitem"
    className="group flex h-full items-center gap-2 border-border-subtle border-t ps-4 pe-2 hover:bg-(--kit-hover)"
  >
    {children}
  </div>
);

interface EntryButtonsProps {
  editLabel: string;
  removeLabel: string;
  onEdit(): void;
  onRemove(): void;
}

export const EntryButtons = ({ editLabel, removeLabel, onEdit, onRemove }: EntryButtonsProps) => (
  <div className="ms-auto flex flex-none opacity-0 focus-within:opacity-100 group-hover:opacity-100">
    <IconButton label={editLabel} onClick={onEdit}>
      <PencilIcon size={14} />
    </IconButton>
    <IconButton label={removeLabel} onClick={onFirstClick(onRemove)}>
      <CloseIcon size={14} />
    </IconButton>
  </div>
);
