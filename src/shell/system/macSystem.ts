/*
 * Answers questions about macOS by running its own programs: osascript with small scripts for
 * permissions and news of applications, lsappinfo for the Dock and defaults for settings. Short
 * questions go through ask, which blocks until the answer is there; whatever waits for the user or
 * for events goes through follow and comes line by line.
 */
import type { AccessStatus } from '../../shared/bridge/systemAccess.ts';
import type { OperatingSystem } from '../index.ts';
import type { SystemTools } from './systemTools.ts';

/** The system's script runner reaches its frameworks, and is given what the application that started it is given. */
const RUNNER = '/usr/bin/osascript';
/**
 * osascript prints the value of the last expression, so a script answers by ending with it.
 */
const script = (text: string): string[] => ['-l', 'JavaScript', '-e', text];

/**
 * With true, macOS shows its own dialog if the permission is lacking; with false it is merely
 * asked.
 */
const isTrusted = (prompt: boolean) =>
  `ObjC.import('ApplicationServices'); $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: ${prompt} }))`;

const MAY_RECORD_SCREEN = `ObjC.import('CoreGraphics');
ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []]);
$.CGPreflightScreenCaptureAccess()`;

const DEVICES = "ObjC.import('AVFoundation'); const devices = $.NSClassFromString('AVCaptureDevice');";
const MICROPHONE_STATUS = `${DEVICES} devices.authorizationStatusForMediaType('soun')`;
/**
 * The keys are the numbers as osascript prints them, so "2" gives "denied". A number that is not
 * listed becomes "unknown" in readAccess.
 */
const MICROPHONE_STATUSES: Readonly<Record<string, AccessStatus>> = {
  0: 'not-determined',
  1: 'restricted',
  2: 'denied',
  3: 'granted',
};
/**
 * The request returns at once, so the script stays alive while the status is 0, looking five times
 * a second. Its end is the sign that the user has decided; if that was so before, it ends without
 * waiting.
 */
const ASK_FOR_MICROPHONE = `${DEVICES} devices.requestAccessForMediaTypeCompletionHandler('soun', () => {});
while (devices.authorizationStatusForMediaType('soun') == 0) delay(0.2);`;

/** Prints what happened and what `tells` says of the application that it happened to. */
const followNews = (events: readonly string[], tells: 'bundleIdentifier.js' | 'processIdentifier') =>
  script(`ObjC.import('AppKit');
for (const event of ${JSON.stringify(events)}) {
  $.NSWorkspace.sharedWorkspace.notificationCenter.addObserverForNameObjectQueueUsingBlock(
    'NSWorkspaceDid' + event + 'ApplicationNotification', $(), $(),
    (news) => console.log(event + ' ' + news.userInfo.objectForKey('NSWorkspaceApplicationKey').${tells}));
}
$.NSRunLoop.currentRunLoop.run;`);

export function macSystem(
  tools: SystemTools,
  { applicationId, windowsPid }: { applicationId: string; windowsPid: number },
): OperatingSystem {
  const ask = (text: string) => tools.ask(RUNNER, script(text));
  const readAccess: OperatingSystem['readAccess'] = (to) => {
    const answer = ask(to === 'screen' ? MAY_RECORD_SCREEN : MICROPHONE_STATUS);
    // A script that failed says nothing about the permission, so this must not turn into "denied".
    if (answer === null) return 'unknown';
    if (to === 'screen') return answer === 'true' ? 'granted' : 'denied';
    return MICROPHONE_STATUSES[answer] ?? 'unknown';
  };
  return {
    isAccessibilityTrusted: (prompt) => ask(isTrusted(prompt)) === 'true',
    readAccess,
    askForMicrophone: () =>
      new Promise((resolve) => {
        tools.follow(RUNNER, script(ASK_FOR_MICROPHONE), (line) => {
          // Other lines are passed over. The status is read anew at the end, so a runner that
          // could not start settles the promise too, instead of leaving it open.
          if (line === null) resolve(readAccess('microphone') === 'granted');
        });
      }),
    setDockIcon(visible) {
      // A Foreground application has an icon in the Dock, a UIElement has none. A failure goes
      // unnoticed, as the answer is dropped.
      const kind = visible ? 'Foreground' : 'UIElement';
      tools.ask('/usr/bin/lsappinfo', ['setinfo', '-app', `#${windowsPid}`, `ApplicationType=${kind}`]);
    },
    registerDefault(key, value) {
      const defaults = (action: string, ...rest: string[]) =>
        tools.ask('/usr/bin/defaults', [action, applicationId, key, ...rest]);
      // A value that can be read stays, whoever set it. Without one, reading fails with null and
      // the default is written, 0 as "0".
      if (defaults('read') === null) defaults('write', '-float', String(value));
    },
    followActivation: (listener) =>
      tools.follow(RUNNER, followNews(['Activate'], 'processIdentifier'), (line) => {
        // News comes of each application that is activated. Comparing the whole line keeps process
        // 77 apart from 771.
        if (line === `Activate ${windowsPid}`) listener();
      }),
    followApplications: (listener) =>
      tools.follow(RUNNER, followNews(['Launch', 'Terminate'], 'bundleIdentifier.js'), (line) => {
        // "Launch us.zoom.xos" calls the listener with that id and true. A complaint of the runner
        // does not match, nor does the end, which is null and read as an empty line; both leave
        // bundleId undefined.
        const [, change, bundleId] = /^(Launch|Terminate) (\S+)$/.exec(line ?? '') ?? [];
        if (bundleId) listener(bundleId, change === 'Launch');
      }),
  };
}
