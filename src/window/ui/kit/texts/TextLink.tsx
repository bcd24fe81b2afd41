import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../classNames.ts';
import { createExternalLinkHandler } from '../externalLinks.ts';
import '../kit.css';
import './textLink.css';

export const TextLink = ({ className, ...props }: ComponentProps<'button'>) => (
  <button type="button" className={classNames('kit-link', className)} {...props} />
);

export const ExternalTextLink = ({ url, children }: { url: string | null; children: ReactNode }) =>
  url && (
    <a href={url} className="kit-link" onClick={createExternalLinkHandler(url)}>
      {children}
    </a>
  );
