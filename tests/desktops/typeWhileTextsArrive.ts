import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { createTextInsertion, type TextInsertion } from '../../src/service/text/createTextInsertion.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { LENT, SECRET_MARKS } from '../../src/shared/clipboardForms.ts';
import { getLinuxSessionInfo } from '../../src/shared/linuxSession.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { X11Clipboard } from '../../src/shell/x11/clipboard.ts';
import { XServer } from '../../src/shell/x11/server.ts';
import { openTextField } from './textField.ts';
import type { WaylandDesktop } from './waylandSession.ts';

const TEXTS = 30;
const SAID = '(said)';
/** With Ctrl each is a command, and the first marks all that stands there for the next text to replace. */
const LETTERS = ['a', 'q', 'w', 'z', 'x'];
const PAUSE_MS = 60;
const PASSWORD = 'pass';

/** On a desktop that asks its user before a program may press keys. Answers what further tests there need. */
export function typeWhileTextsArrive<On extends WaylandDesktop>(startDesktop: () => Promise<On>) {
  let desktop: On;
  let text: TextInsertion;
  let server: XServer;

  beforeAll(async () => {
    desktop = await startDesktop();
    desktop.enter();
    server = await XServer.connect();
    text = createTextInsertion({
      platform: 'linux',
      isAccessibilityTrusted: () => true,
      isScreenLocked: () => false,
      isHotkeyHeld: () => false,
      ownWindows: () => [],
      session: () => getLinuxSessionInfo(process.env),
      shell: { clipboard: new X11Clipboard(server) },
      logger: silentLogger,
    });
    const asking = text.keyboard.request();
    await desktop.agree?.();
    expect(await asking).toMatchObject({ permission: 'granted' });
  });
  afterAll(async () => {
    await text?.stop();
    server?.stop();
    await desktop?.stop();
  });

  const readScreenOut = (isOn: boolean) =>
    desktop.run('gdbus', [
      ...['call', '--session', '--dest', 'org.a11y.Bus', '--object-path', '/org/a11y/bus'],
      ...['--method', 'org.freedesktop.DBus.Properties.Set'],
      ...['org.a11y.Status', 'ScreenReaderEnabled', `<${isOn}>`],
    ]);

  /** Wherever the tests don't need it otherwise they do: a key that Orvane itself holds for too long would come twice. */
  const letKeysRepeat = async (isOn: boolean) => {
    await desktop.run('gsettings', ['set', 'org.gnome.desktop.peripherals.keyboard', 'repeat', String(isOn)]);
    const entry = ['--file', 'kcminputrc', '--group', 'Keyboard', '--key', 'KeyRepeat'];
    await desktop.run('kwriteconfig6', ['--notify', ...entry, isOn ? 'repeat' : 'nothing']);
  };

  it.each([
    ['', false],
    [' beside a screen reader', true],
  ])('loses no letter of a user who types on, and starts no command%s', async (_, hasScreenReader) => {
    await readScreenOut(hasScreenReader);
    // A busy machine lets his keys go late, and their letters would come twice
    await letKeysRepeat(false);
    onTestFinished(() => letKeysRepeat(true));
    const closeField = await openTextField(desktop, 'wayland');
    let isDone = false;
    const typing = (async () => {
      let typed = '';
      for (; !isDone; await delay(PAUSE_MS)) {
        const letter = LETTERS[typed.length % LETTERS.length] as string;
        await desktop.key(letter);
        typed += letter;
      }
      return typed;
    })();
    for (let number = 0; number < TEXTS; number++) await text.clipboard.pasteText(SAID);
    isDone = true;
    const typed = await typing;
    const written = await closeField();
    expect([written.split(SAID).length - 1, written.replaceAll(SAID, '')]).toEqual([TEXTS, typed]);
  });

  it('writes also for a user whose keys count only once they are held', async () => {
    const makeKeysSlow = (are: boolean) =>
      desktop.run('gsettings', ['set', 'org.gnome.desktop.a11y.keyboard', 'slowkeys-enable', String(are)]);
    const closeField = await openTextField(desktop, 'wayland');
    await makeKeysSlow(true);
    await text.clipboard.pasteText(SAID).finally(() => makeKeysSlow(false));
    // A busy desktop hears only later that keys count at once again
    const written = await closeField(desktop.press);
    await desktop.release('Return');
    expect(written).toBe(SAID);
  });

  it('gives a password back as the secret as which it was copied', async () => {
    const forms = [`text/plain\\n${PASSWORD.length}\\n${PASSWORD}`, `${SECRET_MARKS[0]}\\n6\\nsecret`];
    const copy = `printf '${forms.join('')}' | resources/bin/linux-clipboard --keep`;
    await desktop.run('sh', ['-c', `{ ${copy} || ${copy}-on-x11; } >/dev/null 2>&1`]);
    const closeField = await openTextField(desktop, 'wayland');
    await (await text.clipboard.pasteText(SAID)).restoreComplete;
    expect(await closeField()).toBe(SAID);
    const offered = async () => {
      const names = (await desktop.run('timeout', ['5', 'wl-paste', '--list-types'])).split('\n');
      // The text that was lent bears the mark, too, and a busy desktop goes on offering it
      return names.includes(LENT) ? [] : names;
    };
    await expect.poll(offered).toEqual(expect.arrayContaining([SECRET_MARKS[1], 'text/plain']));
    expect(await desktop.run('timeout', ['5', 'wl-paste', '--no-newline'])).toBe(PASSWORD);
  });
  return () => ({ desktop, text });
}
