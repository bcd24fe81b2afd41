/*
 * Pins which names and addresses count as media files, in capitals or small letters.
 */
import { expect, test } from 'vitest';
import { isSupportedUploadFile, uploadFileUrlPattern } from './uploadFormats.ts';

test('files are known by the end of their names', () => {
  // The dot of ".mp3" is at index 0, so that name has no ending.
  const names = ['Call.final.MP3', '.mp3', 'mp3', 'notes.txt'];
  expect(names.filter(isSupportedUploadFile)).toEqual(['Call.final.MP3']);
  const addresses = ['https://a.test/call.M4A?key=1', 'https://a.test/call.wav', 'https://a.test/mp3.html'];
  expect(addresses.filter((address) => uploadFileUrlPattern.test(address))).toHaveLength(2);
});
