import type { SyntheticEvent } from 'react';
import { bridge } from '../../bridge/index.ts';

/** Opens an address in the user's browser or mail program. */
export const openExternalLink = (url: string): void => void bridge.openExternal(url);

/** For the click on a link, which would otherwise take the window there. */
export const createExternalLinkHandler = (url: string) => (event: SyntheticEvent) => {
  event.preventDefault();
  openExternalLink(url);
};

/** Says where a visitor comes from, unless the link says so already. */
export function withUtm(url: string, campaign = 'app'): string {
  if (!URL.canParse(url)) return url;
  const marked = new URL(url);
  const isWebPage = marked.protocol === 'https:' || marked.protocol === 'http:';
  if (!isWebPage || marked.searchParams.has('utm_source')) return url;
  marked.searchParams.set('utm_source', 'orvane');
  marked.searchParams.set('utm_medium', 'app');
  marked.searchParams.set('utm_campaign', campaign);
  return marked.href;
}
