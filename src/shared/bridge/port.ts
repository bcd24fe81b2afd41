// What crosses between a page and the service, and the events on `document` that carry it.

import type { Failure } from '../codedError.ts';

/** From the page to the shell's port; `detail` is the text. */
export const toServiceEvent = 'orvane:to-service';
/** From the shell's port to the page; `detail` is the text. */
export const toPageEvent = 'orvane:to-page';
/** The page listens from now on: the port hands over what it kept until then, and then each text as it comes. */
export const readyEvent = 'orvane:ready';
/** From a canvas to the shell, which may show the pixels in `detail` in its stead: see `takeMovingPictures`. */
export const pictureEvent = 'orvane:picture';

/** Without an `id` nobody waits for an answer. */
export interface PageMessage {
  channel: string;
  values: unknown[];
  id?: string;
}

export type ServiceMessage =
  | { id: string; answer?: unknown }
  | { id: string; failure: Failure }
  | { channel: string; values: unknown[] };

/** A page parks a file under a key in this global and asks on this channel for its path. */
export const parkedFilesGlobal = 'orvaneFiles';
export const approvalChannel = 'approve-audio-path';
