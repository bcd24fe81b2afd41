/*
 * Plays simulated weeks of meetings against a test bed of the speaker service, with the real
 * editing hook as the page on which names are given. Each week is a test of its own and leaves its
 * outcome in `weeks`. The last test adds up the faults of them all and compares them with the
 * limits in `MOST`, so it has to run after the weeks.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { act, renderHook } from '@testing-library/react';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { Fault } from '../../../service/meetings/postmeeting/testing/nameCheck.ts';
import type { NotePage, NoteView } from '../../../service/meetings/postmeeting/testing/noteView.ts';
import {
  playVoiceWeek,
  type VoiceWeekOutcome,
} from '../../../service/meetings/postmeeting/testing/playVoiceWeek.ts';
import { speakersTestBed } from '../../../service/speakers/testing/speakersTestBed.ts';
import { bundledFFmpegName } from '../../../service/speech/audio/ffmpegUtils.ts';
import { correctLines } from '../../../shared/meetings/transcript/lineCorrections.ts';
import {
  parseTranscriptSegments,
  serializeTranscriptSegments,
} from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import '../../settings/index.ts';
import { ToastProvider, useToast } from '../../ui/kit/toasts/index.ts';
import { findSpeakerChoices } from '../speakerChoices.ts';
import { useSpeakerEdits } from './useSpeakerEdits.ts';

/** `VOICE_WEEKS=5000-5499` plays those, and tells what it has found. */
const { VOICE_WEEKS } = process.env;
/**
 * Both ends are played: 13-22 gives ten weeks, each with its number as the seed.
 */
const [FIRST = 0, LAST = 0] = (VOICE_WEEKS ?? '13-22').split('-').map(Number);

/** How often each may come in a hundred weeks. Nobody can tell a stranger who comes in another's place, or a voice on a bad line. */
const MOST: Record<Fault, number> = {
  'called by another name': 8,
  'called by an address': 40,
  'given name gone': 2,
  'given name on some lines': 5,
  'name from the meeting gone': 2,
  'known twice by itself': 18,
  'known twice by naming': 12,
  'known twice by Voices': 6,
  'slip still known': 6,
  'undone in part': 3,
  'not recognised': 1,
};

const bed = speakersTestBed();
const resources = mkdtempSync(join(tmpdir(), 'orvane-voice-weeks-'));
beforeAll(() => {
  mkdirSync(join(resources, 'bin'));
  // The empty loop leaves the last argument in `output`, which is taken as the file to write. The
  // mode makes the script executable.
  writeFileSync(
    join(resources, 'bin', bundledFFmpegName()),
    '#!/bin/sh\nfor output; do :; done\necho sound >"$output"\n',
    { mode: 0o755 },
  );
  vi.stubEnv('ORVANE_RESOURCES', resources);
});
afterAll(() => rmSync(resources, { recursive: true }));

const storedLines = (noteId: number) =>
  parseTranscriptSegments(bed.database.notes.getNote(noteId)?.transcript);
beforeEach(() => {
  // The calls that change speakers go on to the test bed, so that an edit on the page reaches the
  // same database that the week is played on.
  const service = fakeService({
    isScreenReaderOn: () => false,
    setSpeakerMapping: (...values) => bed.ask('setSpeakerMapping', ...values),
    takeBackSpeakerMappings: (...values) => bed.ask('takeBackSpeakerMappings', ...values),
    ruleOutSpeaker: (...values) => bed.ask('ruleOutSpeaker', ...values),
    correctNoteLines(noteId, corrections) {
      // Corrections are applied to the lines as stored at this moment, not to those the page was
      // opened with.
      const transcript = serializeTranscriptSegments(correctLines(storedLines(noteId), corrections));
      return bed.database.notes.updateNote(noteId, { transcript }, { origin: 'typing' });
    },
  });
  onTestFinished(service.stop);
});

/**
 * Opens a page on one view of a note. Names, profiles and joined voices stay as they were in that
 * view, since `show` and `readAgain` do nothing here.
 */
function openPage({ noteId, isLive, names, mappings, profiles, participants, choices }: NoteView): NotePage {
  const speakers = {
    ...{ names, profiles, show: () => undefined, readAgain: () => undefined },
    profileIds: Object.fromEntries(mappings.map(({ speaker_id, profile_id }) => [speaker_id, profile_id])),
    joined: new Set(mappings.flatMap(({ joined, speaker_id }) => (joined ? speaker_id : []))),
  };
  const stored = {
    // A getter, so that each access reads the lines anew and sees corrections made since the page
    // was opened.
    get value() {
      return storedLines(noteId);
    },
    show: () => undefined,
    drop: () => undefined,
  };
  // Both hooks run under one provider, which lets `undo` find the toast that an edit has raised.
  const { result } = renderHook(
    () => ({
      edits: useSpeakerEdits({ noteId, isLive, isBusy: false, stored, speakers, announce: () => undefined }),
      notices: useToast(),
    }),
    { wrapper: ToastProvider },
  );
  const { onMap, onConfirm, onDismiss } = result.current.edits;
  return {
    onMap: (...values) => act(() => onMap(...values)),
    onConfirm: (speaker) => act(() => onConfirm(speaker)),
    onDismiss: (speaker) => act(() => onDismiss(speaker)),
    choose(typed, current) {
      // A likely person is taken first. Otherwise the typed name makes a newcomer without address
      // or profile, marked as a namesake if the name is taken; with neither, nobody is chosen.
      const { likely, newcomer, isNameTaken } = findSpeakerChoices(typed, participants, choices, current);
      if (likely) return likely.person;
      return newcomer ? { name: newcomer, email: null, profileId: null, isNamesake: isNameTaken } : null;
    },
    async undo() {
      const { newestToast } = result.current.notices;
      // Undoing starts work that the toast does not hand back, so the bed has to settle before the
      // week goes on.
      await act(async () => {
        newestToast?.undo?.();
        await bed.settle();
      });
      // Tells whether there was anything to undo, not whether it succeeded.
      return newestToast?.undo !== undefined;
    },
  };
}

const weeks: VoiceWeekOutcome[] = [];
// Pushes into the list that the last test reads.
it.each(Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index))('week %i', async (seed) => {
  weeks.push(await playVoiceWeek(seed, bed, openPage));
});

it('calls people by their own names, and knows each of them once', () => {
  const counts = Object.entries(MOST).map(([fault, most]) => {
    const found = weeks.flatMap(({ faults }) => faults).filter((one) => one === fault).length;
    // The limits are per hundred weeks and are rounded up: 18 allows 2 in ten weeks, and 2 still
    // allows 1.
    return { fault, found, most: Math.ceil((most * weeks.length) / 100) };
  });
  const surprises = weeks.reduce((sum, week) => sum + week.surprises, 0);
  if (VOICE_WEEKS) console.table([...counts, { fault: '(came uninvited)', found: surprises }]);
  const stories = weeks.filter(({ faults }) => faults.length > 0).map(({ story }) => story.join('\n'));
  // On failure the message tells the story of each week that had a fault, also of faults within
  // their limit.
  expect(
    counts.filter(({ found, most }) => found > most),
    stories.join('\n\n'),
  ).toEqual([]);
});
