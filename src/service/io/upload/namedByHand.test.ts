import { expect, it } from 'vitest';
import { isNamedByHand } from './namedByHand.ts';

it.each([
  [
    true,
    [
      'Interview Greta Lindqvist',
      'lecture_3',
      '2024-03-11 Gespräch mit Ana',
      '田中さん 2',
      'Weekly sync-Recording',
    ],
  ],
  [
    false,
    ['New Recording 12', 'REC0007', 'WhatsApp Audio 2024-03-11 at 14.22.01', 'PTT-20240311-WA0003', '17'],
  ],
  [
    false,
    [
      'GMT20240311-140210_Recording_1920x1080',
      'Neue Aufnahme 3',
      'Screencast From 2024-03-11 14-22-01',
      'Audio de WhatsApp 2024-03-11 a las 14.22.01',
      'Аудио WhatsApp 2024-03-11 в 14.22.01',
      'Grabacio\u0301n',
      '新录音 4',
      'تسجيل جديد',
      '',
    ],
  ],
])('tells whether a user has named a recording: %s', (isOwn, names) => {
  expect(names.filter((name) => isNamedByHand(name) !== isOwn)).toEqual([]);
});
