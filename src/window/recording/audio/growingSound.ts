import { decodeSpeech } from './audioContainer.ts';

/** Each stretch of a recording begins with it, and can be decoded behind what stands before the first. */
const CLUSTER = [0x1f, 0x43, 0xb6, 0x75];

const beginsCluster = (bytes: Uint8Array, at: number): boolean =>
  CLUSTER.every((byte, offset) => bytes[at + offset] === byte);

const join = async (...parts: Int16Array<ArrayBuffer>[]): Promise<Int16Array<ArrayBuffer>> =>
  new Int16Array(await new Blob(parts).arrayBuffer());

/** The samples of a recording that goes on. What was decoded once stays, so that little is left at its end. */
export class GrowingSound {
  #head: Blob | null = null;
  #samples = new Int16Array();
  /** How much of the recording they are, in bytes. */
  #bytes = 0;

  async decode(recording: Blob): Promise<Int16Array<ArrayBuffer>> {
    const rest = new Uint8Array(await recording.slice(this.#bytes).arrayBuffer());
    if (!this.#head) {
      const first = rest.findIndex((_, at) => beginsCluster(rest, at));
      if (first < 0) return decodeSpeech(recording);
      this.#head = recording.slice(0, first);
    }
    const last = rest.findLastIndex((_, at) => beginsCluster(rest, at));
    const { size } = this.#head;
    const decoded = async (from: number, to: number) =>
      to > from ? decodeSpeech(new Blob([this.#head ?? '', rest.slice(from, to)])) : new Int16Array();
    this.#samples = await join(this.#samples, await decoded(this.#bytes === 0 ? size : 0, last));
    this.#bytes += last;
    return join(this.#samples, await decoded(last, rest.length));
  }
}
