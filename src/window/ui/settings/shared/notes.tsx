import type { ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { WarningText } from '../../kit/texts/index.ts';

interface NoteProps {
  className?: string;
  children: ReactNode;
}

/** A block of a card, under the row that it warns about. */
export const SettingsWarningStrip = ({ action, children }: NoteProps & { action?: ReactNode }) => (
  <div role="status" className="kit-card-block flex items-center gap-3 bg-[#d9a441]/8 px-4 py-2.5">
    <WarningText className="flex-1">{children}</WarningText>
    {action}
  </div>
);

/** A path or an address on a line of its own. */
export const PathText = ({ children }: NoteProps) => (
  <span className="block break-all font-mono text-[11px]">
    <bdi dir="ltr">{children}</bdi>
  </span>
);

export const PreformattedText = ({
  text,
  dir = 'ltr',
  className,
}: {
  text: string;
  dir?: 'ltr' | 'auto';
  className?: string;
}) => (
  <pre
    dir={dir}
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keys
    tabIndex={0}
    className={classNames(
      'settings-focus wrap-anywhere max-h-72 select-text overflow-y-auto whitespace-pre-wrap rounded-lg border border-border bg-surface-2 px-3 py-2.5 font-mono text-[11.5px]/[17px]',
      className,
    )}
  >
    {text}
  </pre>
);
