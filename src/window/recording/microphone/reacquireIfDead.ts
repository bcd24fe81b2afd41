/*
 * Tests whether an opened microphone stream delivers audio and replaces it where it does not,
 * first by opening anew with fresh constraints, then through the optional fallback. A stream is
 * stopped once its successor is open, so a failed attempt leaves the earlier one in hand. Callers
 * must go on with the stream that is returned, as the one they passed in may have been stopped.
 */
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { CaptureConstraints } from '../types.ts';
import { stopTracks, waitForTrackReady } from './mediaTracks.ts';

interface Fallback {
  getConstraints(): Promise<CaptureConstraints>;
  /**
   * Called before `getConstraints`, so that what it changes can count in that lookup.
   */
  onDeviceRejected(): void;
  /**
   * Has to throw, as there is no stream left to return. It receives the stream that was not
   * stopped, which is then its to release.
   */
  onFallbackUnusable(silent: MediaStream): never;
}

interface ReacquireNeeds {
  open(constraints: CaptureConstraints): Promise<MediaStream>;
  /** Looks the device up anew. */
  getFreshConstraints(): Promise<CaptureConstraints>;
  /** Another microphone, for when this one is at fault. */
  fallback?: Fallback;
  logger: Logger;
}

const deliversAudio = (stream: MediaStream): Promise<boolean> =>
  waitForTrackReady(stream.getAudioTracks()[0]);

/** An input that the system suspended can yield silence: opens it once more, then the other one. */
export async function reacquireIfDead(stream: MediaStream, needs: ReacquireNeeds): Promise<MediaStream> {
  if (await deliversAudio(stream)) return stream;
  const { fallback } = needs;
  const instead = fallback ? 'trying the default mic' : 'using original stream';
  const reopened = await tryToOpen(
    needs.getFreshConstraints,
    `Microphone re-acquire failed, ${instead}`,
    needs,
  );
  if (reopened) {
    stopTracks(stream);
    needs.logger.info('Re-acquired microphone after dead/muted track', {}, 'audio');
  }
  const current = reopened ?? stream;
  // Without a fallback the reopened stream is returned untested, since nothing else could be
  // tried.
  return fallback && !(reopened && (await deliversAudio(reopened)))
    ? fallBack(current, fallback, needs)
    : current;
}

async function fallBack(
  silent: MediaStream,
  fallback: Fallback,
  needs: ReacquireNeeds,
): Promise<MediaStream> {
  fallback.onDeviceRejected();
  const replacement = await tryToOpen(
    fallback.getConstraints,
    'Microphone fallback failed, no usable input',
    needs,
  );
  if (replacement) {
    stopTracks(silent);
    needs.logger.info('Fell back to the default microphone after a silent device', {}, 'audio');
  }
  if (replacement && (await deliversAudio(replacement))) return replacement;
  // A replacement that opened but stays silent is handed over itself, because `silent` has been
  // stopped by then.
  return fallback.onFallbackUnusable(replacement ?? silent);
}

async function tryToOpen(
  getConstraints: () => Promise<CaptureConstraints>,
  failure: string,
  { open, logger }: ReacquireNeeds,
): Promise<MediaStream | null> {
  try {
    return await open(await getConstraints());
  } catch (error) {
    logger.warn(failure, { error: messageOf(error) }, 'audio');
    return null;
  }
}
