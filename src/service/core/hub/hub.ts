import type { BridgeTable } from '../../../shared/bridge/index.ts';
import type { Handlers, MemberTable, PushPayloads } from '../../../shared/bridge/member.ts';
import type { ShellWindow } from '../../../shell/index.ts';

type Pushes = PushPayloads<BridgeTable>;

/** How the service speaks to windows without being asked. Managers take just this. */
export interface Push {
  broadcastToWindows<Name extends keyof Pushes>(name: Name, ...payload: Pushes[Name]): void;
  /** Does nothing once that window is gone. */
  to<Name extends keyof Pushes>(window: ShellWindow | null, name: Name, ...payload: Pushes[Name]): void;
}

/** Answers what windows ask. Each area hands in one handler a member of its family. */
export interface Hub {
  readonly push: Push;
  handle<Table extends MemberTable>(table: Table, handlers: Handlers<Table, ShellWindow>): void;
}
