/*
 * Gives the list pages their common frame: a centred header with icon, title, subtitle, facts and
 * an action, and the page's own content below. The outer element is the scroll container, and its
 * `kit-scroll` class is what `LoadMoreSentinel` looks for as the root of its observer, so the
 * class has to stay on the element that scrolls.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../kit/controls/index.ts';
import { type Icon, PlusIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import './lists.css';

interface ListPageProps {
  icon: Icon;
  title: string;
  /**
   * Undefined or empty leaves the line out, without keeping room for it.
   */
  subtitle: string | undefined;
  /** A line of numbers. Its room is kept while they load. */
  facts?: string | undefined;
  /**
   * Any falsy value drops the wrapper with its margin too, so callers can pass `condition &&
   * <Button />`.
   */
  action?: ReactNode;
  children: ReactNode;
}

/** A page of the notes' main pane that lists something. */
export const ListPage = ({ icon: Sign, title, subtitle, facts, action, children }: ListPageProps) => (
  <div className="kit-scroll @container h-full">
    <div className="mx-auto flex max-w-3xl flex-col gap-5 @max-sm:px-2 px-6 pt-10 pb-12">
      <header className="flex flex-col items-center text-center">
        <span className="kit-empty-icon">
          <Sign size={19} />
        </span>
        <h1
          dir="auto"
          className="wrap-anywhere line-clamp-3 font-display text-[32px] leading-10 tracking-tight"
        >
          {title}
        </h1>
        {subtitle && <p className="mt-1 max-w-md text-balance text-muted-foreground leading-5">{subtitle}</p>}
        {facts !== undefined && <p className="mt-1 h-4 text-muted-foreground text-xs">{facts}</p>}
        {action && <div className="mt-4">{action}</div>}
      </header>
      {children}
    </div>
  </div>
);

/**
 * The same button for the pages' headers. What a click makes is up to the caller.
 */
export function NewNoteButton({ onClick }: { onClick(): void }) {
  const { t } = useTranslation();
  return (
    <Button variant="outline" size="sm" onClick={onFirstClick(onClick)}>
      <PlusIcon size={14} />
      {t('notes.list.newNote')}
    </Button>
  );
}
