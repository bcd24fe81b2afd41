import {
  ONBOARDING_DEMO_STATUSES,
  type OnboardingDemoEvent,
  onboardingDemoMembers,
} from '../../../shared/bridge/onboarding.ts';
import {
  ONBOARDING_DEMO_KINDS,
  type OnboardingDemoKind,
} from '../../../shared/windows/onboardingInputPolicy.ts';
import type { Hub } from '../../core/hub/hub.ts';

const LONGEST_ID = 128;
const LONGEST = { text: 20_000, message: 500, tool: 64 } as const;

/** The input side of a demo. Each answers false when it has nothing to act on. */
interface DemoWindows {
  beginOnboardingDemo(kind: OnboardingDemoKind): boolean;
  stopOnboardingDemoRecording(): boolean;
  endOnboardingDemo(): unknown;
}

const cut = (value: unknown, length: number) =>
  typeof value === 'string' ? value.slice(0, length) : undefined;

/** The page sends these; nothing of them is taken on trust. */
function payloadOf(event: Partial<OnboardingDemoEvent>): Partial<OnboardingDemoEvent> {
  const { level } = event;
  const payload = {
    text: cut(event.text, LONGEST.text),
    message: cut(event.message, LONGEST.message),
    tool: cut(event.tool, LONGEST.tool),
    level: Number.isFinite(level) ? Math.min(1, Math.max(0, Number(level))) : undefined,
  };
  return Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined));
}

/**
 * Shows the first run's page what happens in the pill while the user tries a dictation. The pill does not know which
 * attempt runs, so each event gets the open attempt's id here. Answers a function that ends the attempt: every way
 * out of a demo must call it, or later dictations would go on being relayed.
 */
export function relayOnboardingDemo(hub: Hub, windows: DemoWindows): () => void {
  let session: { id: string; kind: OnboardingDemoKind } | null = null;
  hub.handle(onboardingDemoMembers, {
    beginOnboardingDemo: (_window, wanted) => {
      const { id, kind: wantedKind } = Object(wanted) as { id?: unknown; kind?: unknown };
      const kind = ONBOARDING_DEMO_KINDS.find((known) => known === wantedKind);
      if (typeof id !== 'string' || id.length > LONGEST_ID || !kind) return false;
      session = { id, kind };
      return windows.beginOnboardingDemo(kind);
    },
    endOnboardingDemo: (_window, id) => {
      if (session?.id === id) windows.endOnboardingDemo();
      return true;
    },
    stopOnboardingDemo: (_window, id) => session?.id === id && windows.stopOnboardingDemoRecording(),
    publishOnboardingDemoEvent: (_window, event) => {
      if (!session || event?.kind !== session.kind || !ONBOARDING_DEMO_STATUSES.includes(event.status))
        return false;
      const { id: demoId, kind } = session;
      hub.push.broadcastToWindows('onOnboardingDemoEvent', {
        ...payloadOf(event),
        demoId,
        kind,
        status: event.status,
      });
      return true;
    },
  });
  return () => {
    session = null;
  };
}
