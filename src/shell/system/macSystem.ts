import type { AccessStatus } from '../../shared/bridge/systemAccess.ts';
import type { OperatingSystem } from '../index.ts';
import type { SystemTools } from './systemTools.ts';

/** The system's script runner reaches its frameworks, and is given what the application that started it is given. */
const RUNNER = '/usr/bin/osascript';
const script = (text: string): string[] => ['-l', 'JavaScript', '-e', text];

const isTrusted = (prompt: boolean) =>
  `ObjC.import('ApplicationServices'); $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: ${prompt} }))`;

const MAY_RECORD_SCREEN = `ObjC.import('CoreGraphics');
ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []]);
$.CGPreflightScreenCaptureAccess()`;

const DEVICES = "ObjC.import('AVFoundation'); const devices = $.NSClassFromString('AVCaptureDevice');";
const MICROPHONE_STATUS = `${DEVICES} devices.authorizationStatusForMediaType('soun')`;
const MICROPHONE_STATUSES: Readonly<Record<string, AccessStatus>> = {
  0: 'not-determined',
  1: 'restricted',
  2: 'denied',
  3: 'granted',
};
const ASK_FOR_MICROPHONE = `${DEVICES} devices.requestAccessForMediaTypeCompletionHandler('soun', () => {});
while (devices.authorizationStatusForMediaType('soun') == 0) delay(0.2);`;

const FOLLOW_APPLICATIONS = `ObjC.import('AppKit');
for (const change of ['Launch', 'Terminate']) {
  $.NSWorkspace.sharedWorkspace.notificationCenter.addObserverForNameObjectQueueUsingBlock(
    'NSWorkspaceDid' + change + 'ApplicationNotification', $(), $(),
    (news) => console.log(change + ' ' + news.userInfo.objectForKey('NSWorkspaceApplicationKey').bundleIdentifier.js));
}
$.NSRunLoop.currentRunLoop.run;`;

export function macSystem(tools: SystemTools, windowsPid: number): OperatingSystem {
  const ask = (text: string) => tools.ask(RUNNER, script(text));
  const readAccess: OperatingSystem['readAccess'] = (to) => {
    const answer = ask(to === 'screen' ? MAY_RECORD_SCREEN : MICROPHONE_STATUS);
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
          if (line === null) resolve(readAccess('microphone') === 'granted');
        });
      }),
    setDockIcon(visible) {
      const kind = visible ? 'Foreground' : 'UIElement';
      tools.ask('/usr/bin/lsappinfo', ['setinfo', '-app', `#${windowsPid}`, `ApplicationType=${kind}`]);
    },
    followApplications: (listener) =>
      tools.follow(RUNNER, script(FOLLOW_APPLICATIONS), (line) => {
        const [, change, bundleId] = /^(Launch|Terminate) (\S+)$/.exec(line ?? '') ?? [];
        if (bundleId) listener(bundleId, change === 'Launch');
      }),
  };
}
