import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import { platformToken, programName } from '../../core/processes/helperPrograms.ts';
import {
  findHelper,
  type HelperDialect,
  type HelperListener,
  type HelperNeeds,
  HelperRun,
  makeExecutable,
} from './helperRun.ts';

export interface AecCallbacks extends Omit<HelperListener, 'onData'> {
  /** The microphone's sound without the echo, in order. */
  onMicChunk(bytes: Uint8Array): void;
}

const SYSTEM_STREAM = 1;
const MIC_STREAM = 2;
/** About ten seconds of both streams. A helper so far behind has hung, and the microphone must go on without it. */
const MOST_UNREAD_BYTES = 1 << 20;

const DIALECT: HelperDialect = {
  tag: 'MeetingAecManager',
  startTimeoutMs: 3000,
  stopTimeoutMs: 2000,
  endsBy: 'end-of-input',
  timedOut: 'Timed out starting the meeting AEC helper',
  failed: 'Meeting AEC helper failed',
  exitedBeforeStart: (how) => `Meeting AEC helper exited before start ${how}`,
  exitedUnexpectedly: ({ how, code }) =>
    code === 0 ? null : `Meeting AEC helper exited unexpectedly ${how}`,
};

/** Each frame is its length in four bytes, then its samples. Reads end anywhere. */
export function readFrames(onFrame: (payload: Uint8Array) => void): (read: Buffer) => void {
  let unread: Buffer = Buffer.alloc(0);
  return (read) => {
    unread = Buffer.concat([unread, read]);
    while (unread.length >= 4 && unread.length >= 4 + unread.readUInt32LE(0)) {
      const end = 4 + unread.readUInt32LE(0);
      const payload = unread.subarray(4, end);
      unread = unread.subarray(end);
      onFrame(payload);
    }
  };
}

/** Runs the program that takes the loudspeakers' echo out of the microphone's sound. */
export class MeetingAecManager {
  readonly #needs: HelperNeeds;
  #run: HelperRun | null = null;

  constructor(needs: HelperNeeds) {
    this.#needs = needs;
  }

  /** Answers whether it runs. Without a build for this machine, meetings do without. */
  async start({ onMicChunk, ...others }: AecCallbacks): Promise<boolean> {
    const { platform, logger } = this.#needs;
    const path = findHelper(
      programName(`meeting-aec-helper-${platformToken(platform)}`, platform),
      this.#needs,
    );
    if (!path) return false;
    await this.stop();
    this.#run = new HelperRun({
      program: makeExecutable(path),
      args: ['--sample-rate', String(MEETING_STREAM_SAMPLE_RATE)],
      dialect: DIALECT,
      listener: { ...others, onData: readFrames(onMicChunk) },
      logger,
    });
    try {
      await this.#run.started;
      return true;
    } catch (error) {
      others.onError?.(error as Error);
      return false;
    }
  }

  /** False when no helper can take it. */
  processSystemBuffer(bytes: Uint8Array): boolean {
    return this.#writeFrame(SYSTEM_STREAM, bytes);
  }

  processMicBuffer(bytes: Uint8Array): boolean {
    return this.#writeFrame(MIC_STREAM, bytes);
  }

  /** The sound that it still holds comes out first. */
  async stop(): Promise<void> {
    await this.#run?.stop();
  }

  #writeFrame(kind: number, payload: Uint8Array): boolean {
    const input = this.#run?.isAlive ? this.#run.child.stdin : null;
    if (!input?.writable || input.writableLength > MOST_UNREAD_BYTES) return false;
    if (payload.byteLength === 0) return true;
    const header = Buffer.of(kind, 0, 0, 0, 0);
    header.writeUInt32LE(payload.byteLength, 1);
    input.write(Buffer.concat([header, payload]));
    return true;
  }
}
