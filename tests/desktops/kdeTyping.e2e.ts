import { expect, it } from 'vitest';
import { startKde } from './kde.ts';
import { openTextField } from './textField.ts';
import { typeWhileTextsArrive } from './typeWhileTextsArrive.ts';

const opened = typeWhileTextsArrive(startKde);

it('writes also beside an input method, and leaves no program overwriting', async () => {
  const { desktop, text } = opened();
  await desktop.startInputMethod();
  for (const name of ['pinyin', 'keyboard-us']) {
    const closeField = await openTextField(desktop, 'wayland');
    const choose = () => desktop.run('sh', ['-c', `fcitx5-remote -s ${name} && fcitx5-remote -n`]);
    await expect.poll(choose).toBe(`${name}\n`);
    await (await text.clipboard.pasteText('said')).restoreComplete;
    await desktop.key('Home');
    await desktop.key('space');
    expect(await closeField()).toBe('said');
  }
});
