/*
 * Builds and sends the page that ends a sign-in in the browser. Title and message are escaped on
 * the way into the HTML, because a message can contain an error code taken from the request's
 * query. The headers forbid loading anything but the inline style, and storing the page.
 */
import type { ServerResponse } from 'node:http';
import { PRODUCT_NAME } from '../../../../shared/brand.ts';
import { i18nMain } from '../../i18nMain.ts';

export interface Page {
  title: string;
  message: string;
  /**
   * Only colours the heading. The HTTP status is chosen separately, and a failed sign-in is also
   * sent with 200.
   */
  failed?: boolean;
}

/**
 * A single pass over the text, so the `&` of an inserted `&#60;` is not escaped again.
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`);

const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
  body { display: grid; place-content: center; min-height: 90vh; margin: 0; padding: 0 24px; text-align: center;
    background: light-dark(#f9f6ef, #151412); color: light-dark(#1a1916, #f4f0e8); }
  h1 { margin: 24px 0 8px; font: 500 28px/1.2 Georgia, serif; }
  p { margin: 0; color: light-dark(#6b665b, #aaa396); }
  div { font: 600 22px Georgia, serif; }
  span, .failed { color: light-dark(#c13a20, #e8705a); }`;

/** What the user's browser shows at the end of a sign-in. It loads nothing. */
export function sendPage(response: ServerResponse, status: number, { title, message, failed }: Page): void {
  response.writeHead(status, {
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
    'Cache-Control': 'no-store',
    Connection: 'close',
  });
  response.end(`<!doctype html>
<html lang="${i18nMain.language}">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)} · ${PRODUCT_NAME}</title>
<style>${STYLE}</style>
<div role="img" aria-label="${PRODUCT_NAME}">${PRODUCT_NAME.toLowerCase()}<span>.</span></div>
<h1${failed ? ' class="failed"' : ''}>${escapeHtml(title)}</h1>
<p>${escapeHtml(message)}</p>
</html>`);
}
