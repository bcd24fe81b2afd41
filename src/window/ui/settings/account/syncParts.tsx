import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { CardBlock, IconTile } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { RefreshArrowsIcon } from '../../kit/icons/index.ts';
import { ErrorText } from '../../kit/texts/index.ts';
import type { SyncFailure } from './useSyncActions.ts';

export const SYNC_TILE = <IconTile icon={RefreshArrowsIcon} />;

/** The cloud chooses the code, and could have it say anything to somebody who looks for help. */
const PLAIN_CODE = /^[\w-]{1,40}$/;

export function SyncErrorLine({ error }: { error: SyncFailure | null }) {
  const { t, i18n } = useTranslation();
  if (!error) return null;
  const code = PLAIN_CODE.test(error.code) ? error.code : 'unknown';
  const own = `settingsPage.sync.errors.${code}`;
  const key = i18n.exists(own) ? own : 'settingsPage.sync.errors.generic';
  return <ErrorText>{t(key, { message: code })}</ErrorText>;
}

/** A free part of the card, in line with the texts of its rows. It is not there while it has nothing to show. */
export const SyncBlock = ({ children }: { children: ReactNode }) => (
  <CardBlock className="flex flex-col items-start gap-3 ps-16 empty:hidden">{children}</CardBlock>
);

export const BlockHeading = ({ title, description }: { title: string; description: string }) => (
  <div>
    <h3 className="kit-card-row-title">{title}</h3>
    <p className="kit-note mt-px">{description}</p>
  </div>
);

/** A key, a code or a number that people read to each other. One click selects all of it. */
export const CodeText = ({ className, children }: { className?: string; children: ReactNode }) => (
  <code
    dir="ltr"
    className={classNames(
      'wrap-anywhere block select-all rounded-lg border border-border bg-surface-2 px-3 py-2 font-mono',
      className ?? 'text-xs/5',
    )}
  >
    {children}
  </code>
);

/** A line of fields that Enter sends, unless its button rests. */
export const ActionForm = ({ onSubmit, children }: { onSubmit(): unknown; children: ReactNode }) => (
  <form
    className="flex w-full items-center gap-2"
    onSubmit={(event) => {
      event.preventDefault();
      onSubmit();
    }}
  >
    {children}
  </form>
);
