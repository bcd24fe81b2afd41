import { expect, test } from 'vitest';
import { leaveNotifications } from './leaveNotifications.ts';

test.each([
  ['nobody', '', 'granted', ['escape']],
  ['a program', `TARGET ATSPI ${process.pid}\n`, 'granted', []],
  ['nobody, but the user was never asked for the keyboard', '', 'unasked', []],
] as const)(
  'with %s in front, it presses only what closes the list',
  async (_who, stdout, permission, keys) => {
    const pressed: string[] = [];
    await leaveNotifications({
      programs: {
        helper: () => 'helper',
        run: async () => ({ code: stdout ? 0 : 3, stdout, stderr: '' }) as never,
      },
      keyboard: {
        permission: async () => permission,
        press: async (chord) => {
          pressed.push(chord);
          return 'insert';
        },
      },
    });
    expect(pressed).toEqual(keys);
  },
);
