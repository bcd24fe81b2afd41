/*
 * Runs a whole pass with real models over two minutes of a recorded meeting and compares the
 * speakers it finds with a script of who said what. Both tracks are cut to the same stretch,
 * archived as one recording and handed to the pass. It is skipped unless models, speech and the
 * full server build are there.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { realModels, realSpeech } from '../../../../tests/realModels.ts';
import { realPass, type Utterance, wordsUnderTheirVoice } from '../../../../tests/servers/realMeeting.ts';
import { attempt } from '../../../shared/attempt.ts';
import { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { decoded, rawTrack, scratchFolder } from '../testing/madeAudio.ts';
import { reprocessMeeting } from './reprocessMeeting.ts';

/** The one that is built sooner would take an hour. */
const isServerFull = attempt(() => / full\b/.test(readFileSync('build/whisper-server/built', 'utf8')), false);
/** Two minutes in which everybody speaks. */
const [FROM, TO] = [160, 280];
const START = 1_800_000_000_000;
/**
 * `realModels` and `realSpeech` also serve as paths below, where the empty fallbacks only satisfy
 * the types.
 */
const hasAll = realModels && realSpeech && isServerFull;

test.skipIf(!hasAll)(
  'real models give a meeting’s words to those who said them',
  { timeout: 1_800_000 },
  async () => {
    vi.stubEnv('ORVANE_RESOURCES', '');
    const pass = await realPass(realModels ?? '', scratchFolder());
    const recorded = (name: string) =>
      rawTrack(decoded(join(realSpeech ?? '', 'meeting', name), `atrim=${FROM}:${TO}`), START);
    const archive = new MeetingAudioArchive({ root: scratchFolder() });
    const meta = await archive.archive(1, {
      system: recorded('others.flac'),
      mic: recorded('microphone.flac'),
    });
    const result = meta && (await reprocessMeeting(meta, pass));
    vi.unstubAllEnvs();

    const script: Utterance[] = JSON.parse(
      readFileSync(join(realSpeech ?? '', 'meeting/words.json'), 'utf8'),
    );
    // The script counts from the start of the uncut recording: a word at second 165 is at 5 in the
    // pass.
    const { told, right, speakers } = wordsUnderTheirVoice(
      result,
      script.map((one) => ({ ...one, start: one.start - FROM, end: one.end - FROM })),
    );
    expect(right / told).toBeGreaterThan(0.95);
    expect(speakers).toBe(4);
    // Keeps the share above from being reached with a handful of words.
    expect(told).toBeGreaterThan(200);
  },
);
