/*
 * Pins the exact text that slugs, directory names and note documents come out as. Each check is a
 * plain call on strings or a made-up note, with no file written.
 */
import { expect, test } from 'vitest';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { directoryNameOf } from './directoryName.ts';
import { noteDocument, slugOf } from './noteDocument.ts';

// Steps run in order: the fallback to "Untitled" comes before trimming, so three spaces end as an
// empty slug. A tab becomes a dash before control characters are dropped. With 59 letters and an
// emoji, the cut at 60 leaves half the emoji, which then goes too.
test.each([
  ['Q3: Plan / Review', 'q3--plan---review'],
  ['', 'untitled'],
  ['   ', ''],
  [' Über\u00a0uns ', 'über-uns'],
  ['\u001b[2Ja\tb \u202egpj.exe\u0007', '[2ja-b-gpj.exe'],
  ['a'.repeat(70), 'a'.repeat(60)],
  [`${'a'.repeat(59)}🎉`, 'a'.repeat(59)],
])('the title %j gives the file name %j', (title, slug) => expect(slugOf(title)).toBe(slug));

test('a folder keeps its name on the disk where every system takes it', () => {
  for (const name of ['Work', 'a.b', 'CONSOLE', 'com0', '会议']) expect(directoryNameOf(name)).toBe(name);
  const odd = ['a/b', 'a.', ' a', 'a ', '..', 'CON', 'lpt1.txt', 'COM¹', '__QV-x', 'a\tb', 'a'.repeat(256)];
  const encoded = odd.map(directoryNameOf);
  // No two odd names may share a directory, or notes of different folders would mix.
  expect(new Set(encoded).size).toBe(odd.length);
  for (const name of encoded) expect(name).toMatch(/^__qv-[0-9a-f]{64}$/);
  // Fixed in full because directories are found again by working out their name anew; another
  // result would miss those already on the disk.
  expect(directoryNameOf('a/b')).toBe(
    '__qv-c14cddc033f64b9dea80ea675cf280a015e672516090a5626781153dc68fea11',
  );
});

test('the facts of a note stay on their lines, whatever they hold', () => {
  const note = {
    id: 7,
    title: 'a\n"b" \\',
    note_type: 'meeting',
    created_at: '2024-05-01 10:00:00',
    updated_at: '2024-05-02 10:00:00',
    content: 'typed',
    enhanced_content: '- [ ] Ship — [@Bob](mention:bob%40x.org)\n',
  } as NoteItem;
  expect(noteDocument(note, '')).toBe(`---
id: 7
title: "a\\n\\"b\\" \\\\"
type: meeting
folder: ""
created: 2024-05-01 10:00:00
updated: 2024-05-02 10:00:00
---

# Summary

- [ ] Ship — @Bob

# Your notes

typed
`);
  // With one text blank, the other stands without a heading.
  for (const only of [{ content: '' }, { enhanced_content: null }])
    expect(noteDocument({ ...note, ...only }, '')).not.toContain('# ');
});
