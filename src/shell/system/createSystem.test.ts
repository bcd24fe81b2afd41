/*
 * Checks what createSystem answers on Linux, Windows and macOS without touching the settings of
 * the machine. The tests pass in their own ask and follow, which look at the arguments they are
 * given and answer as the system's programs would, so all three platforms can be tried on one. Two
 * things are real: the launch agent is written to a temporary home folder, and one test follows a
 * Node process to try the reading of lines as well.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { LoginItems } from '../index.ts';
import { createSystem, type SystemNeeds } from './createSystem.ts';
import { type SystemTools, systemTools } from './systemTools.ts';

const ID = 'org.example.orvane';

/**
 * Unless a test says otherwise, ask answers null, as for a program that failed, and follow never
 * reports a line or an end. The empty env keeps variables of the machine out of the results.
 */
const systemOf = (platform: NodeJS.Platform, tools: Partial<SystemTools>, more: Partial<SystemNeeds> = {}) =>
  createSystem({
    platform,
    applicationId: ID,
    windowsPid: 77,
    tools: { ask: () => null, follow: () => () => undefined, ...tools },
    env: {},
    ...more,
  });

it.each(['linux', 'win32'] as const)('%s guards nothing, and is not asked', async (platform) => {
  const ask = vi.fn();
  const system = systemOf(platform, { ask });
  system.setDockIcon(true);
  const answers = [
    system.isAccessibilityTrusted(true),
    system.readAccess('screen'),
    await system.askForMicrophone(),
  ];
  // The empty list of calls covers setDockIcon too, which has no answer to compare.
  expect([answers, ask.mock.calls]).toEqual([[true, 'granted', true], []]);
});

describe('macOS', () => {
  it.each([
    ['microphone', '0', 'not-determined'],
    ['microphone', '2', 'denied'],
    ['microphone', '3', 'granted'],
    ['microphone', null, 'unknown'],
    ['screen', 'true', 'granted'],
    ['screen', 'false', 'denied'],
    ['screen', null, 'unknown'],
  ] as const)('reads the access to the %s from the answer %s', (to, answer, status) => {
    expect(systemOf('darwin', { ask: () => answer }).readAccess(to)).toBe(status);
  });

  it('asks the user about pressing keys only when it is told to', () => {
    const system = systemOf('darwin', {
      // Tells back whether the script would prompt: isAccessibilityTrusted(true) puts "Prompt:
      // true" into it, so the answer is "true", which counts as trusted.
      ask: (_program, args) => String(args.join().includes('Prompt: true')),
    });
    expect([system.isAccessibilityTrusted(false), system.isAccessibilityTrusted(true)]).toEqual([
      false,
      true,
    ]);
  });

  it('keeps the user’s own value of a setting', () => {
    const kept: Record<string, string> = { dragged: '300' };
    // The gaps skip the application's id and "-float": a write comes as write, id, "new",
    // "-float", "0". Reading "dragged" gives "300", so no write follows; "new" gives null and is
    // written.
    const ask: SystemTools['ask'] = (_program, [action, , key = '', , value = '']) => {
      if (action === 'write') kept[key] = value;
      return kept[key] ?? null;
    };
    const system = systemOf('darwin', { ask });
    for (const key of ['dragged', 'new']) system.registerDefault?.(key, 0);
    expect(kept).toEqual({ dragged: '300', new: '0' });
  });

  it('answers for the microphone once the user has decided', async () => {
    let status = '0';
    const follow: SystemTools['follow'] = (_program, _args, hear) => {
      // A line that is not the end must not settle the question. Taken as the end, it would find
      // the status still at "0" and answer false.
      hear('a complaint of the system');
      setImmediate(() => {
        status = '3';
        hear(null);
      });
      return () => undefined;
    };
    expect(await systemOf('darwin', { ask: () => status, follow }).askForMicrophone()).toBe(true);
  });

  it('tells of applications that start and end', async () => {
    // The lines go to the error output, which follow has to hear as well. "noise" fits neither
    // kind of news and is dropped, and the interval keeps the program alive until it is stopped.
    const prints =
      "console.error('Launch us.zoom.xos\\nnoise\\nTerminate us.zoom.xos'); setInterval(() => {}, 1000)";
    const follow: SystemTools['follow'] = (_program, _args, hear) =>
      systemTools.follow(process.execPath, ['-e', prints], hear);
    const heard = vi.fn();
    const stop = systemOf('darwin', { follow }).followApplications?.(heard);
    onTestFinished(() => stop?.());
    await expect
      .poll(() => heard.mock.calls)
      .toEqual([
        ['us.zoom.xos', true],
        ['us.zoom.xos', false],
      ]);
  });

  it('tells when the user turns to this application', () => {
    const follow: SystemTools['follow'] = (_program, _args, hear) => {
      // The id of the windows is 77 here, so 12 is another application; null is the end of the
      // program. One call is left of the three.
      for (const line of ['Activate 12', 'Activate 77', null]) hear(line);
      return () => undefined;
    };
    const heard = vi.fn();
    systemOf('darwin', { follow }).followActivation?.(heard);
    expect(heard).toHaveBeenCalledOnce();
  });

  it('keeps a login item, and knows when that has started it', () => {
    const home = mkdtempSync(join(tmpdir(), 'orvane-system-'));
    onTestFinished(() => rmSync(home, { recursive: true }));
    // Says throughout that the agent is switched off. That asks for approval while the agent is
    // registered, but no longer once its file is gone.
    const ask = () => `"${ID}" => disabled`;
    const system = systemOf('darwin', { ask }, { home, env: { XPC_SERVICE_NAME: ID } });
    const items = system.loginItemsOf?.(['/Applications/R&D/orvane']) as LoginItems;
    items.write(true, []);
    // The ampersand has the character code 38, and would break the XML if it stood there bare.
    expect(readFileSync(join(home, 'Library/LaunchAgents', `${ID}.plist`), 'utf8')).toContain('/R&#38;D/');
    expect(items.read([])).toEqual({ registered: true, requiresApproval: true, openedAtLogin: true });
    items.write(false, []);
    expect(items.read([])).toMatchObject({ registered: false, requiresApproval: false });
  });
});

describe('the login item of Windows', () => {
  // Keeps the two registry values in an object, "run" for the command line and "approved" for the
  // user's switch, and answers as reg.exe does. The same object serves reads and writes, so a test
  // can read back what it wrote.
  function registered(values: Record<string, string> = {}) {
    const ask: SystemTools['ask'] = (_program, [action, key = '', ...rest]) => {
      const name = key.includes('StartupApproved') ? 'approved' : 'run';
      // The data follows "/d", wherever that stands among the arguments.
      if (action === 'add') values[name] = rest[rest.indexOf('/d') + 1] ?? '';
      if (action === 'delete') delete values[name];
      // After the line of the key comes name, type and data, from which the code under test takes
      // what follows REG_SZ. A value that is not there gives null, like a query that fails.
      return name in values ? `${key}\r\n    ${ID}    REG_SZ    ${values[name]}` : null;
    };
    return systemOf('win32', { ask }).loginItemsOf?.(['C:\\My Programs\\orvane.exe']) as LoginItems;
  }
  const PROGRAM = '"C:\\My Programs\\orvane.exe"';

  // The switch is read from the first two hex digits: 02 is even and means on, 03 is odd and means
  // off. With no such value the number is NaN, which also counts as on. Without the flag, the line
  // still begins with the program, so it will launch, but it is not the line that was asked for.
  it.each([
    ['none', {}, false, false],
    ['as it was written', { run: `${PROGRAM} --hidden`, approved: '0200' }, true, true],
    ['without the flag', { run: PROGRAM }, false, true],
    ['switched off by the user', { run: `${PROGRAM} --hidden`, approved: '0300' }, true, false],
    ['of another copy', { run: '"D:\\orvane.exe" --hidden' }, false, false],
  ])('is read: %s', (_name, values, isRegistered, willLaunch) => {
    expect(registered(values).read(['--hidden'])).toEqual({ registered: isRegistered, willLaunch });
  });

  it('is switched on again and removed, and a refusal is a failure', () => {
    const items = registered({ run: PROGRAM, approved: '0300' });
    // Writing removes the user's switch first, so the 0300 from before no longer holds the program
    // back.
    items.write(true, ['--hidden']);
    expect(items.read(['--hidden'])).toEqual({ registered: true, willLaunch: true });
    items.write(false, []);
    expect(items.read([])).toEqual({ registered: false, willLaunch: false });
    // Here ask answers null to everything, so the value is still empty after the add, and write
    // throws.
    expect(() => systemOf('win32', {}).loginItemsOf?.(['x']).write(true, [])).toThrow('did not change');
  });
});
