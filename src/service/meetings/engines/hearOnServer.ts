import { basename } from 'node:path';
import { type Ear, type HeardPiece, hearTrack } from '../../../shared/meetings/words/hearTrack.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import type { RunOptions } from './engineDeps.ts';
import { assertNotCancelled, runLimitMs, TimeLimitError } from './runHelper.ts';
import { type RunServer, type ServerRun, startServer } from './runServer.ts';
import { wavLoudness, wavOnDisk } from './wavFiles.ts';

type HearPiece<Answer> = (samples: Int16Array, signal: AbortSignal) => Promise<Answer>;

/** A speech model that a server runs. */
export interface ServedEar extends Pick<Ear, 'missingLagSeconds' | 'endsEarly'> {
  /**
   * On the server of the user's dictations, while none needs it: a second copy of the model would take hundreds of
   * megabytes. Null where that server has another model.
   */
  hearBetweenDictations: HearPiece<TimedWord[] | null>;
  /** How a server for this track alone is started. */
  run: ServerRun;
  hearOn(server: RunServer): HearPiece<TimedWord[]>;
}

/** The words of a whole track, with their times. */
export async function hearOnServer(
  ear: ServedEar,
  wav: string,
  { signal, onHeard, pieces }: Pick<RunOptions, 'signal' | 'onHeard' | 'pieces'>,
  needs: ServerProcessNeeds,
): Promise<TimedWord[]> {
  const limitMs = runLimitMs(wav);
  const limit = AbortSignal.timeout(limitMs);
  const either = AbortSignal.any([limit, ...(signal ? [signal] : [])]);
  let server: RunServer | undefined;
  const hearBetweenDictations = (samples: Int16Array) =>
    ear.hearBetweenDictations(samples, either).catch((failure) => {
      either.throwIfAborted();
      needs.logger.warn('A piece is heard again by a server of its own', { error: messageOf(failure) });
      return null;
    });
  const hear = async (samples: Int16Array) => {
    const words = server ? null : await hearBetweenDictations(samples);
    if (words) return words;
    server ??= await startServer(ear.run, needs, either);
    return ear.hearOn(server)(samples, either);
  };
  const hearing = {
    known: pieces?.known ?? [],
    onHeard(part: number, piece: HeardPiece) {
      pieces?.add(piece);
      onHeard?.(part);
    },
  };
  try {
    const track = { samples: wavOnDisk(wav), levels: await wavLoudness(wav) };
    return await hearTrack(track, { ...ear, hear }, hearing);
  } catch (failure) {
    assertNotCancelled(signal);
    throw limit.aborted ? new TimeLimitError(basename(ear.run.program), limitMs) : failure;
  } finally {
    await server?.stop();
  }
}
