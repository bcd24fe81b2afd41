import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { MeetingStartResult, MeetingStopResult } from '../../../shared/bridge/meetingRecords.ts';
import type { ShellWindow } from '../../../shell/index.ts';

type StartResult = MeetingStartResult & { reason?: 'canceled' };

interface Operations<Options> {
  start(sessionId: string, owner: ShellWindow, options: Options): Promise<StartResult>;
  stop(sessionId: string): Promise<MeetingStopResult>;
  /** A running session ends as its page was loaded again or has crashed; the window is still there. */
  onPageLost(options: Options): void;
  /** Hears of a failed stop that nobody waits for. */
  onError(error: unknown, sessionId: string): void;
}

interface Session {
  id: string;
  owner: ShellWindow;
  hasStarted: boolean;
  /** Its one stop, once that was asked for. */
  stop: Promise<MeetingStopResult> | null;
  onOwnerLost(): void;
  onPageLost(): void;
}

export const OPERATION_IN_PROGRESS = { success: false, error: 'Operation in progress' } as const;
export const STALE_SESSION = { success: false, reason: 'stale-session' } as const;

const PAGE_LOSS = ['page-gone', 'document-start'] as const;

/** The only way to start or stop a meeting: one at a time, each stopped once, and at the latest with its window. */
export function createMeetingTranscriptionLifecycle<Options>(operations: Operations<Options>) {
  const chain = new SerialQueue();
  const sessions = new Map<string, Session>();

  function remove(session: Session): void {
    session.owner.off('closed', session.onOwnerLost);
    for (const event of PAGE_LOSS) session.owner.off(event, session.onPageLost);
    if (sessions.get(session.id) === session) sessions.delete(session.id);
  }

  async function runStart(session: Session, options: Options): Promise<StartResult> {
    try {
      if (session.stop)
        return { success: false, error: 'Start canceled', reason: 'canceled', sessionId: session.id };
      const answer = await operations.start(session.id, session.owner, options);
      session.hasStarted = answer.success;
      return answer;
    } finally {
      if (!session.hasStarted) remove(session);
    }
  }

  function stop(session: Session): Promise<MeetingStopResult> {
    session.stop ??= chain
      .run(() => (session.hasStarted ? operations.stop(session.id) : { success: true }))
      .finally(() => remove(session));
    return session.stop;
  }

  return {
    async startSession(id: string, owner: ShellWindow, options: Options): Promise<StartResult> {
      const running = () => [...sessions.values()].filter((session) => !session.stop);
      // A window that starts again has forgotten its earlier session.
      for (const session of running()) if (session.owner === owner) session.onOwnerLost();
      if (running().length > 0 || sessions.has(id)) return OPERATION_IN_PROGRESS;

      const onOwnerLost = () => void stop(session).catch((error) => operations.onError(error, id));
      const onPageLost = () => {
        if (!session.stop) operations.onPageLost(options);
        onOwnerLost();
      };
      const session: Session = { id, owner, hasStarted: false, stop: null, onOwnerLost, onPageLost };
      sessions.set(id, session);
      const answer = chain.run(() => runStart(session, options));
      owner.on('closed', onOwnerLost);
      for (const event of PAGE_LOSS) owner.on(event, onPageLost);
      if (owner.destroyed) onOwnerLost();
      return answer;
    },

    /** Without an id, the oldest. */
    async stopSession(id?: string | null): Promise<MeetingStopResult> {
      const session = id ? sessions.get(id) : sessions.values().next().value;
      return session ? stop(session) : STALE_SESSION;
    },
  };
}
