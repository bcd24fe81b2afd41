import { Fragment, type ReactNode, type Ref, useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import type { SearchRow } from '../../../panel/commandSearchRows.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../kit/dialogs/index.ts';
import { CloseIcon, FindIcon } from '../../kit/icons/index.ts';
import { stepWithin, useOptionKeys } from '../../kit/keys/useOptionKeys.ts';
import { KbdChip } from '../../kit/page/index.ts';
import { SearchResult } from './SearchResult.tsx';
import '../../kit/menus/menu.css';

export interface OpenState {
  open: boolean;
  onOpenChange(open: boolean): void;
}

interface SearchDialogProps extends OpenState {
  children: ReactNode;
  /** Unless it prevents that, the focus goes back to where it was. */
  onCloseAutoFocus?: ((event: Event) => void) | undefined;
}

/** What stands in it is made anew at each opening. */
export function SearchDialog({ children, onCloseAutoFocus, ...state }: SearchDialogProps) {
  const { t } = useTranslation();
  return (
    <Dialog {...state}>
      <DialogContent
        hideClose
        className="mt-[12vh] flex max-h-[80vh] max-w-xl flex-col gap-0 p-0"
        onCloseAutoFocus={onCloseAutoFocus}
      >
        <DialogTitle className="sr-only">{t('commandSearch.title')}</DialogTitle>
        <DialogDescription className="sr-only">{t('commandSearch.description')}</DialogDescription>
        {children}
      </DialogContent>
    </Dialog>
  );
}

interface SearchPaletteProps {
  query: string;
  onQueryChange(query: string): void;
  placeholder: string;
  rows: readonly SearchRow[];
  /** The rows are still those of an earlier query. */
  isPending: boolean;
  emptyText: string;
  headings?: Partial<Record<SearchRow['kind'], ReactNode>>;
  /** Stands before the text field. */
  filter?: ReactNode;
  hint?: string | false;
  inputRef?: Ref<HTMLInputElement>;
  /** With what was typed between Enter and the answer, which is meant for what the row leads to. */
  onChoose(row: SearchRow, typedOn: string): void;
}

function KeyHints({ hint }: Pick<SearchPaletteProps, 'hint'>) {
  const { t } = useTranslation();
  const hints = [
    [['↑', '↓'], t('commandSearch.footer.navigate')],
    [['↵'], t('commandSearch.footer.open')],
    [['Esc'], t('commandSearch.footer.dismiss')],
  ] as const;
  return (
    <div className="flex flex-none items-center gap-4 border-border-subtle border-t px-4 py-2.5 text-muted-foreground text-xs">
      {hints.map(([keys, text]) => (
        <span key={text} className="flex items-center gap-1">
          {keys.map((key) => (
            <KbdChip key={key} variant="ghost">
              {key}
            </KbdChip>
          ))}
          <span className="ms-0.5">{text}</span>
        </span>
      ))}
      {hint && <span className="ms-auto truncate max-sm:hidden">{hint}</span>}
    </div>
  );
}

/** One text field, and under it what it finds. */
export function SearchPalette(props: SearchPaletteProps) {
  const { query, onQueryChange, placeholder, rows, isPending, headings = {}, onChoose } = props;
  const { t } = useTranslation();
  // New rows begin at the top again, unless they only come behind the marked one
  const [mark, setMark] = useState({ query, rows, index: 0 });
  const isSame = (row: SearchRow, index: number) => row.key === rows[index]?.key;
  const goesOn = mark.query === query && mark.rows.slice(0, mark.index).every(isSame);
  const highlighted = mark.rows === rows || goesOn ? Math.min(mark.index, rows.length - 1) : 0;
  /** Enter came before the answer: it is meant for what the answer brings. */
  const [isChoosing, setIsChoosing] = useState(false);
  const [typedOn, setTypedOn] = useState('');
  const row = rows[highlighted];
  /** A screen reader would leave the field for the row before it has said where one is, and say it for an answer. */
  const [isAnswered, setAnswered] = useState(false);
  if (isAnswered !== (query !== '' && (isAnswered || !isPending))) setAnswered(!isAnswered);
  const isNamed = isAnswered || mark.index > 0;
  const { listId, optionId, field } = useOptionKeys({
    count: rows.length,
    active: highlighted,
    next: (key) => stepWithin(key, highlighted, rows.length),
    onMove: (index) => setMark({ query, rows, index }),
    onChoose: () => setIsChoosing(true),
  });

  const rowKey = row?.key;
  const rowId = optionId(highlighted);
  useEffect(() => {
    if (rowKey) document.getElementById(rowId)?.scrollIntoView({ block: 'nearest' });
  }, [rowKey, rowId]);
  const choose = useEffectEvent(() => {
    setIsChoosing(false);
    setTypedOn('');
    if (row) onChoose(row, typedOn);
    else if (typedOn) onQueryChange(query + typedOn);
  });
  const canChoose = isChoosing && (!isPending || highlighted > 0);
  useEffect(() => {
    // With the letter that is just being drawn, and before the next: between the choice and the end of this field it would be lost
    if (canChoose) queueMicrotask(() => flushSync(() => choose()));
  }, [canChoose]);
  function edit(text: string): void {
    if (isChoosing && query && text.startsWith(query)) {
      setTypedOn(text.slice(query.length));
      return;
    }
    setIsChoosing(false);
    setTypedOn('');
    onQueryChange(text);
  }

  return (
    <>
      <div className="kit-dialog-search">
        <FindIcon size={16} />
        <input
          ref={props.inputRef}
          {...field}
          aria-activedescendant={isNamed ? field['aria-activedescendant'] : undefined}
          aria-label={placeholder}
          placeholder={placeholder}
          value={query + typedOn}
          onChange={(event) => edit(event.target.value)}
        />
        {query && (
          <IconButton
            label={t('commandSearch.clear')}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => edit('')}
          >
            <CloseIcon size={14} />
          </IconButton>
        )}
        {props.filter}
      </div>
      <div
        id={listId}
        role="listbox"
        aria-busy={isPending}
        aria-label={t('commandSearch.title')}
        hidden={rows.length === 0}
        className="kit-scroll max-h-85 scroll-pt-9 scroll-pb-2 p-2"
      >
        {rows.map((listed, index) => (
          // A screen reader says a row again only where it is another element: with the next letter it may show another passage
          <Fragment key={listed.kind === 'note' ? listed.key + listed.details : listed.key}>
            {listed.kind !== rows[index - 1]?.kind && headings[listed.kind] && (
              <div aria-hidden="true" className="kit-eyebrow flex items-center gap-1.5 px-2.5 pt-2 pb-1">
                {headings[listed.kind]}
              </div>
            )}
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keys go to the text field */}
            <div
              id={optionId(index)}
              role="option"
              tabIndex={-1}
              aria-selected={isNamed && index === highlighted}
              data-highlighted={index === highlighted ? '' : undefined}
              className="kit-row gap-3 [contain-intrinsic-block-size:auto_34px] [content-visibility:auto]"
              onPointerMove={() => index !== highlighted && setMark({ query, rows, index })}
              onClick={() => onChoose(listed, '')}
            >
              <SearchResult row={listed} />
            </div>
          </Fragment>
        ))}
      </div>
      {rows.length === 0 && (
        <p role="status" className="grid h-28 place-items-center text-muted-foreground">
          {!isPending && props.emptyText}
        </p>
      )}
      <KeyHints hint={props.hint ?? false} />
    </>
  );
}
