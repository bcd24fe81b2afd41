/*
 * Runs a real Telemetry object against a relay on this machine and checks what arrives there, what
 * is pushed to windows and what must stay behind. Each test opens one in a fresh directory, with a
 * fake hub for the channels and a plain emitter for the process, and then emits events or calls
 * channels. Reports leave in the background, so the tests wait or shut the object down before they
 * look at the relay. The relay is shared by all tests, and its lists are emptied before each of
 * them.
 */
import { EventEmitter, once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { startTelemetryRelay, type TelemetryRelay } from '../../../../tests/servers/telemetryRelay.ts';
import { delay } from '../../../shared/async/delay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { NO_TELEMETRY } from '../../../shared/telemetry/telemetryState.ts';
import type { Shell, ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../hub/testing/fakeHub.ts';
import { launchChild } from '../processes/launchChild.ts';
import { killProcess } from '../processes/stopProcess.ts';
import { classifyHelperExit } from './helperExitReporter.ts';
import { Telemetry } from './telemetry.ts';
import { registerTelemetryChannels } from './telemetryChannels.ts';
import { resolveTelemetryConfig } from './telemetryConfig.ts';

/**
 * The root of the source tree, four directories above this one.
 */
const source = join(import.meta.dirname, '../../../..');

let relay: TelemetryRelay;
let userData: string;
beforeAll(async () => {
  relay = await startTelemetryRelay();
});
afterAll(() => relay.stop());
beforeEach(() => {
  // One relay serves all tests, so what an earlier one sent has to go. Setting the length empties
  // the same arrays that the relay object holds.
  for (const list of [relay.bodies, relay.crashReports, relay.usageEvents]) list.length = 0;
  userData = mkdtempSync(join(tmpdir(), 'orvane-telemetry-'));
  // So that this source tree lies in the user's home
  vi.stubEnv('HOME', dirname(source));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(userData, { recursive: true });
});

/**
 * Wires up Telemetry with the relay's settings, so both kinds of report are on offer. Passing an
 * empty record gives the case without any address.
 */
function open(env: Record<string, string> = relay.env) {
  const { hub, call, pushed } = fakeHub();
  const telemetry = new Telemetry({
    config: resolveTelemetryConfig({ env }),
    userData,
    version: '1.2.3',
    environment: 'staging',
    logger: silentLogger,
    pushState: (state) => hub.push.broadcastToWindows('onTelemetryStateChanged', state),
  });
  registerTelemetryChannels(hub, telemetry);
  // A plain emitter takes the place of the real process, so that emitted faults reach the
  // telemetry listeners and not those of the test runner.
  const process = new EventEmitter();
  telemetry.watchProcess(process);
  return { telemetry, call, pushed, process };
}

/**
 * Just the parts of a report that the tests read; the relay's own type is cast to this.
 */
type Report = Record<'message' | 'tags' | 'breadcrumbs', unknown> & {
  exception: { values: Array<{ value: string; stacktrace: { frames: object[] } }> };
};

/** Ends it and answers the crash reports that have arrived. */
async function reportsOf(telemetry: Telemetry): Promise<Report[]> {
  // Shutting down flushes what was captured, so the list must be read after this and not before.
  await telemetry.shutdownTelemetry();
  return relay.crashReports as unknown as Report[];
}

/**
 * The name of this function is expected in the innermost stack frame below. The message puts
 * private text in two kinds of quotes, one with brackets inside, and the cause holds a path.
 */
function loseNote(): Error {
  return new SyntaxError('Cannot store "Review with Anna"\n“Meet me at (Café Anna)”', {
    cause: new Error('disk /home/anna/x'),
  });
}

describe('crash reports', () => {
  it('hold the places in the code and nothing of the user, also when the start has failed', async () => {
    const { telemetry, process } = open();
    // startTelemetry() has not been called: crash reporting is set up by the constructor, so a
    // fault during the start is still reported.
    process.emit('uncaughtException', loseNote());
    const [report] = await reportsOf(telemetry);
    // The cause comes first in the values and the thrown error second, which is why the stack is
    // read from index 1 below.
    expect(report).toMatchObject({
      item: 'event',
      release: 'orvane@1.2.3',
      environment: 'staging',
      exception: {
        values: [
          { type: 'Error', value: 'disk /[redacted]', mechanism: { source: 'cause' } },
          {
            type: 'SyntaxError',
            value: 'Cannot store "[redacted]"\n“[redacted]”',
            mechanism: { type: 'uncaughtException', handled: false },
          },
        ],
      },
    });
    // The home directory is shortened to a tilde. HOME was set to the parent of the source tree,
    // so the path goes on with the name of the tree's own directory.
    const filename = `~/${basename(source)}/src/service/core/telemetry/telemetry.test.ts`;
    const innermost = { filename, function: 'loseNote', lineno: expect.any(Number) };
    expect(report?.exception.values[1]?.stacktrace.frames.at(-1)).toMatchObject(innermost);
    // The raw bodies are searched, so that a leak in any field is found and not just one in the
    // fields compared above.
    for (const secret of [dirname(source), hostname(), 'Anna']) {
      expect(relay.bodies.join()).not.toContain(secret);
    }
  });

  it('follow the switch at once, in both directions', async () => {
    const { telemetry, process, call } = open();
    const shell = new EventEmitter() as unknown as Shell;
    telemetry.watchShell(shell);
    // Without a file crash reports are on, yet this one must not arrive: the switch goes off in
    // the same synchronous run, before the report has left.
    process.emit('uncaughtException', new Error('before'));
    call('telemetrySetConsent', { crashReports: false });
    await telemetry.startTelemetry();
    process.emit('unhandledRejection', new Error('off'));
    call('telemetrySetConsent', { crashReports: true });
    process.emit('unhandledRejection', new Error('on'));
    // The report has to arrive before the switch goes off again, or it would be dropped like the
    // first one.
    await vi.waitFor(() => expect(relay.crashReports).toHaveLength(1));
    // Leaves a breadcrumb while reports are on. Switching off must forget it, so the last report
    // is expected to carry none.
    shell.emit('second-launch', []);
    process.emit('uncaughtException', new Error('made, but not sent'));
    call('telemetrySetConsent', { crashReports: false });
    // Time for the report made above to show up if it were sent after all, before consent comes
    // back.
    await delay(100);
    call('telemetrySetConsent', { crashReports: true });
    process.emit('uncaughtException', new Error('on again'));
    const reports = await reportsOf(telemetry);
    expect(reports.map(({ exception }) => exception.values[0]?.value)).toEqual(['on', 'on again']);
    expect(reports[1]?.breadcrumbs).toBeUndefined();
  });

  it('leave out what is no fault', async () => {
    const { telemetry, process } = open();
    await telemetry.startTelemetry();
    process.emit('unhandledRejection', new DOMException('Given up', 'AbortError'));
    process.emit('uncaughtException', new Error('write EPIPE'));
    // An object without a prototype cannot be turned into a string, as String() throws on it. It
    // must still give a report, with whatever text.
    process.emit('unhandledRejection', Object.create(null));
    const failure = () => new Error('every tick');
    // Five errors with the same message from the same place are to give one report.
    for (let tick = 0; tick < 5; tick++) process.emit('uncaughtException', failure());
    const reports = await reportsOf(telemetry);
    expect(reports.map(({ exception }) => exception.values[0]?.value)).toEqual([
      expect.any(String),
      'every tick',
    ]);
  });

  it('tell of errors in windows, and of pages that are lost', async () => {
    const { telemetry, call } = open();
    const shell = new EventEmitter() as unknown as Shell;
    const window = new EventEmitter() as unknown as ShellWindow;
    telemetry.watchShell(shell);
    await telemetry.startTelemetry();
    // Hands the window to watchShell(), which attaches the listeners that the next two events
    // need. It also leaves the breadcrumb expected in the first report.
    shell.emit('opened', window);
    window.emit('page-gone', 'clean-exit', 0);
    window.emit('page-gone', 'oom', 9);
    const stack = 'TypeError: x\n    at show (https://app.orvane.localhost/assets/main.js:7:3)';
    call('reportWindowError', { name: 'TypeError', message: 'x', stack, handled: true });
    // Must not throw: the channel wraps it with Object(), which makes an empty object of null
    // before it is taken apart.
    call('reportWindowError', null);
    const [lost, failed] = await reportsOf(telemetry);
    expect(lost).toMatchObject({
      message: "'Page' process exited with 'oom'",
      tags: { 'event.process': 'renderer', 'exit.reason': 'oom' },
      breadcrumbs: [{ category: 'shell', message: 'window.opened' }],
    });
    expect(failed).toMatchObject({
      tags: { 'event.process': 'renderer' },
      exception: {
        values: [
          {
            type: 'TypeError',
            value: 'x',
            mechanism: { type: 'window', handled: true },
            stacktrace: {
              frames: [
                { filename: 'https://app.orvane.localhost/assets/main.js', function: 'show', lineno: 7 },
              ],
            },
          },
        ],
      },
    });
  });

  it('tell of helpers that die on their own, three times each', async () => {
    const { telemetry } = open();
    await telemetry.startTelemetry();
    // Runs a shell script as a helper and waits for its end. The watcher is attached before the
    // wait, so its exit listener is in place when the child ends.
    const run = async (helper: string, script: string, stop = false) => {
      const child = launchChild('sh', ['-c', script], { stdio: 'ignore' });
      telemetry.watchHelperProcess(child, helper);
      // A SIGKILL counts as a crash by itself, as the table below shows. Sent through
      // killProcess() it is a wanted end, and no report is expected.
      if (stop) killProcess(child, 'SIGKILL');
      await once(child, 'exit');
    };
    await run('llama-server', 'sleep 9', true);
    // Four failures, of which three are reported.
    for (let time = 0; time < 4; time++) await run('whisper-server', 'exit 3');
    // The shell sends the signal to itself, so the child ends with a signal and without an exit
    // code.
    await run('qdrant', 'kill -SEGV $$');
    // From here on the end of a helper belongs to the shutdown, so the one below must not be
    // reported.
    telemetry.beginTelemetryShutdown();
    await run('sherpa-onnx', 'exit 1');
    // Reports may arrive in another order than the helpers died in. Sorted by message, qdrant
    // comes before whisper-server and is split off as the first.
    const [crashed, ...failed] = (await reportsOf(telemetry)).sort((a, b) =>
      String(a.message).localeCompare(String(b.message)),
    );
    expect(failed.map(({ message }) => message)).toEqual(
      Array(3).fill('Helper process whisper-server exited with code 3'),
    );
    expect(crashed).toMatchObject({
      message: 'Helper process qdrant exited with SIGSEGV',
      tags: { 'helper.name': 'qdrant', 'helper.signal': 'SIGSEGV' },
      fingerprint: ['helper-exit', 'qdrant', 'SIGSEGV'],
    });
  });
});

// An exit code other than 0 or a real signal is a crash, except SIGTERM, which asks a program to
// end. Names with capitals and spaces, or of 41 characters, are refused whatever the exit was.
test.each([
  ['whisper-server', 1, null, true],
  ['whisper-server', 0, null, false],
  ['whisper-server', null, null, false],
  ['whisper-server', null, 'SIGKILL', true],
  ['whisper-server', null, 'SIGTERM', false],
  ['whisper-server', null, 'oops', false],
  ['Whisper server', 1, null, false],
  ['x'.repeat(41), 1, null, false],
])('the helper %s that ends with %s or %s has crashed: %s', (helper, code, signal, crashed) => {
  expect(classifyHelperExit({ helper, code, signal })).toEqual(crashed ? { helper, code, signal } : null);
});

it('counts each start, once the user allows it', async () => {
  // Crash reports are off and usage statistics are not mentioned, so the test begins with both
  // switched off.
  writeFileSync(join(userData, 'telemetry.json'), '{"crashReports":false}');
  const { telemetry, call, pushed } = open();
  const properties = { setup_mode: 'local' };
  // The reporter is not there before startTelemetry(), so the event is refused and not kept for
  // later.
  expect(telemetry.track('onboarding_completed', properties)).toEqual({
    queued: false,
    reason: 'unconfigured',
  });
  // Has to come before the start, which counts app_opened as soon as the reporter is loaded.
  call('telemetrySetConsent', { usageStatistics: true });
  await telemetry.startTelemetry();
  // A window may not send this event, so the single app_opened expected below is the one from the
  // start, with its version.
  call('telemetryTrack', 'app_opened', {});
  call('telemetryTrack', 'onboarding_completed', properties);
  await telemetry.shutdownTelemetry();
  expect(relay.usageEvents).toMatchObject([
    { event: 'app_opened', properties: { version: '1.2.3', os: 'linux' } },
    { event: 'onboarding_completed', properties },
  ]);
  const state = { ...NO_TELEMETRY, crashReportsAvailable: true, usageStatisticsAvailable: true };
  expect(pushed).toEqual([['onTelemetryStateChanged', { ...state, usageStatistics: true }]]);
});

it('does nothing at all without an address', async () => {
  const { telemetry, call, pushed, process } = open({});
  await telemetry.startTelemetry();
  // Values that are no patch at all must be answered like a proper one.
  for (const patch of [{ crashReports: true, usageStatistics: true }, null, 'on']) {
    expect(call('telemetrySetConsent', patch)).toEqual(NO_TELEMETRY);
  }
  expect(call('telemetryResetInstallId')).toEqual(NO_TELEMETRY);
  await telemetry.shutdownTelemetry();
  // Nothing pushed, no file written, no listener on the process and nothing sent.
  expect([pushed, readdirSync(userData), process.eventNames(), relay.bodies]).toEqual([[], [], [], []]);
});
