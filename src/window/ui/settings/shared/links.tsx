import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { createExternalLinkHandler } from '../../kit/externalLinks.ts';

export const SettingsTextLink = ({ className, ...props }: ComponentProps<'button'>) => (
  <button type="button" className={classNames('settings-link settings-focus', className)} {...props} />
);

export const ExternalTextLink = ({ url, children }: { url: string | null; children: ReactNode }) =>
  url && (
    <a href={url} className="settings-link settings-focus" onClick={createExternalLinkHandler(url)}>
      {children}
    </a>
  );

/** A translated sentence in which the words between `<link>` and `</link>` lead somewhere. */
export function LinkText({ text, onClick }: { text: string; onClick(): void }) {
  const [, before, words, after] = /^(.*?)<link>(.*?)<\/link>(.*)$/s.exec(text) ?? [];
  if (words === undefined) return text;
  return (
    <>
      {before}
      <SettingsTextLink onClick={onClick}>{words}</SettingsTextLink>
      {after}
    </>
  );
}
