/*
 * Runs the speech server as a child process on a local port and returns once it reports itself
 * healthy. What the caller gets can transcribe one sound file after another, and has a stop that
 * must be called in the end, as nothing here calls it.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { delay } from '../../src/shared/async/delay.ts';
import { pcm16ToWav } from '../../src/shared/speech/audioUtils.ts';
import { whisperForm } from '../../src/shared/speech/whisperForm.ts';
import { realModels } from '../../tests/realModels.ts';
import { samplesOf } from '../../tests/servers/realDictation.ts';

const PORT = 8299;
const ADDRESS = `http://127.0.0.1:${PORT}`;
/** All of the 30 seconds that the model was made for. */
const WHOLE_WINDOW = '1500';

/** The speech model by itself: no dictionary, no language of the user's own, no window that fits the sound. */
export async function startPlainModel() {
  const model = join(String(realModels), 'whisper-models/ggml-base.bin');
  const args = ['--model', model, '--port', String(PORT), '--language', 'auto'];
  // The path is relative, so the bench has to be started from the folder that holds resources.
  const server = spawn('resources/bin/whisper-server', args, { stdio: 'ignore' });
  // Until the port is open fetch rejects, which becomes null and counts as not ready, like any
  // answer that is not ok.
  while (!(await fetch(`${ADDRESS}/health`).catch(() => null))?.ok) {
    // Without this a server that exits at once, for want of its model say, would be waited for
    // forever.
    if (server.exitCode !== null) throw new Error('The speech server has ended');
    await delay(100);
  }
  return {
    async hear(soundFile: string): Promise<{ text: string; language: string }> {
      const { headers, body } = whisperForm(pcm16ToWav(await samplesOf(soundFile)), {
        audio_ctx: WHOLE_WINDOW,
        response_format: 'verbose_json',
        no_language_probabilities: 'true',
      });
      const answer = await fetch(`${ADDRESS}/inference`, {
        method: 'POST',
        headers,
        body: new Blob([body.slice()]),
      });
      const { text, language } = Object(await answer.json());
      return { text: String(text).replace(/\s+/g, ' ').trim(), language: String(language) };
    },
    stop: () => server.kill(),
  };
}
