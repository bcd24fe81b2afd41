/*
 * Builds a folder like /dev/input/by-path out of symbolic links, to check that both the name and
 * the right to read count.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { canReadKeyboards } from './canReadKeyboards.ts';

it('asks for a keyboard that is there, and takes no game pad for one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-input-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'event5'), '');
  symlinkSync('event5', join(folder, 'pci-usb-event-joystick'));
  // Has a keyboard's name but points to nothing, so it cannot be opened for reading and does not
  // count.
  symlinkSync('event0', join(folder, 'platform-i8042-event-kbd'));
  expect([canReadKeyboards(join(folder, 'none')), canReadKeyboards(folder)]).toEqual([false, false]);
  symlinkSync('event5', join(folder, 'pci-usb-event-kbd'));
  expect(canReadKeyboards(folder)).toBe(true);
});
