// Runs on the audio thread: posts the microphone as signed 16-bit frames, then "flushed" once told to stop.

const DEFAULT_FRAME_SAMPLES = 800;

class PCMStreamingProcessor extends AudioWorkletProcessor {
  #frameSamples;
  #frame;
  #filled = 0;
  #stopped = false;

  constructor(options) {
    super();
    this.#frameSamples = options?.processorOptions?.frameSamples ?? DEFAULT_FRAME_SAMPLES;
    this.#frame = new Int16Array(this.#frameSamples);
    this.port.onmessage = ({ data }) => {
      if (data === 'stop') this.#stop();
    };
  }

  process([input]) {
    if (this.#stopped) return false;
    for (const sample of input?.[0] ?? []) {
      const clamped = Math.max(-1, Math.min(1, sample));
      this.#frame[this.#filled++] = clamped * (clamped < 0 ? 32768 : 32767);
      if (this.#filled === this.#frameSamples) this.#post();
    }
    return true;
  }

  #post() {
    const bytes =
      this.#filled === this.#frameSamples ? this.#frame.buffer : this.#frame.slice(0, this.#filled).buffer;
    this.port.postMessage(bytes, [bytes]);
    this.#frame = new Int16Array(this.#frameSamples);
    this.#filled = 0;
  }

  #stop() {
    if (this.#filled > 0) this.#post();
    this.port.postMessage('flushed');
    this.#stopped = true;
  }
}

registerProcessor('pcm-streaming-processor', PCMStreamingProcessor);
