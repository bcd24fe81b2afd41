/*
 * Carries messages between windows and the service's handlers. Areas register their handlers
 * through handle, which files them by channel in one map. A message from an attached window is
 * looked up there and run, and its answer or failure goes back under the same id. Pushes go the
 * other way, without being asked for. A handler's outcome is also searched for storage trouble,
 * which the asking window hears of separately.
 */
import { channelOf } from '../../../shared/bridge/channel.ts';
import { type BridgeTable, bridgeTable } from '../../../shared/bridge/index.ts';
import type { Handlers, Member, MemberTable, PushPayloads } from '../../../shared/bridge/member.ts';
import { approvalChannel, type PageMessage, parkedFilesGlobal } from '../../../shared/bridge/port.ts';
import { failureOf } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { storageTroubleOf } from '../../../shared/storage/storageTrouble.ts';
import type { Shell, ShellWindow } from '../../../shell/index.ts';
import type { AudioPaths } from './audioPaths.ts';
import type { Hub, Push } from './hub.ts';
import { listen, post } from './windowPort.ts';

type Handler = (from: ShellWindow, ...values: unknown[]) => unknown;
type PushName = keyof PushPayloads<BridgeTable>;

interface Needs {
  logger: Logger;
  shell: Pick<Shell, 'windows' | 'on'>;
  audioPaths: Pick<AudioPaths, 'approveAudioPath'>;
  databasePath: string;
}

/**
 * Turns a packed record back into positional arguments, in the order of the fields: with fields a
 * and b, a record of b 2 and a 1 gives 1, 2. Object() turns a missing record into an empty one, so
 * each argument is then undefined instead of the call failing.
 */
function unpacked(values: unknown[], fields: readonly string[] | undefined): unknown[] {
  if (!fields) return values;
  const record = Object(values[0]) as Record<string, unknown>;
  return fields.map((field) => record[field]);
}

/** Binds every channel to the code that serves it. */
export class IPCHandlers implements Hub {
  readonly push: Push = {
    // The windows are read at each call, so those opened later are reached too.
    broadcastToWindows: (name, ...values) => this.#push(this.#needs.shell.windows, name, values),
    to: (window, name, ...values) => this.#push(window ? [window] : [], name, values),
  };
  readonly #needs: Needs;
  readonly #handlers = new Map<string, Handler>();
  #openRequests = 0;

  constructor(needs: Needs) {
    this.#needs = needs;
    // Stands before the first window is attached, so that its messages find this handler. A table
    // that claims the same channel later fails as a duplicate.
    this.#handlers.set(approvalChannel, (from, key) => this.#approveFile(from, key));
    for (const window of needs.shell.windows) this.#attach(window);
    // Windows that are already open send no such event, hence the loop before it.
    needs.shell.on('opened', (window) => this.#attach(window));
  }

  handle<Table extends MemberTable>(table: Table, handlers: Handlers<Table, ShellWindow>): void {
    for (const [name, handler] of Object.entries(handlers) as Array<[string, Handler]>) {
      const member = table[name] as Member;
      const channel = channelOf(name, member);
      if (channel === null) throw new Error(`${name} is answered in the window`);
      // A second handler would silently replace the first. Members registered before the throw
      // stay registered.
      if (this.#handlers.has(channel)) throw new Error(`${channel} has a handler already`);
      const fields = member.kind === 'local' ? undefined : member.pack;
      this.#handlers.set(channel, (from, ...values) => handler(from, ...unpacked(values, fields)));
    }
  }

  /** Whether a window waits for an answer. */
  get isAsked(): boolean {
    return this.#openRequests > 0;
  }

  /** The members that would fail, or be lost, if a window used them now. */
  unhandled(): string[] {
    return Object.entries<Member>(bridgeTable)
      .filter(([, member]) => member.kind === 'request' || member.kind === 'send')
      .filter(([name, member]) => !this.#handlers.has(channelOf(name, member) ?? ''))
      .map(([name]) => name);
  }

  #attach(window: ShellWindow): void {
    const { logger } = this.#needs;
    listen(
      window,
      (message) => void this.#answer(window, message),
      (reason) => logger.error('A window sent something unreadable:', reason),
    );
  }

  async #answer(from: ShellWindow, { channel, values, id }: PageMessage): Promise<void> {
    // Only a message with an id expects an answer. The count rises before the try and falls in
    // finally, so a missing handler or a failing one can't leave isAsked true.
    if (id !== undefined) this.#openRequests += 1;
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`Nothing handles ${channel}`);
      const answer = await handler(from, ...values);
      // Trouble can also sit in an answer that a handler returned normally, so both outcomes are
      // searched.
      this.#tellOfTrouble(from, answer);
      if (id !== undefined) post([from], { id, answer });
    } catch (error) {
      const failure = failureOf(error);
      this.#needs.logger.debug('A handler failed', { channel, failure: failure.message }, 'bridge');
      this.#tellOfTrouble(from, error);
      if (id !== undefined) post([from], { id, failure });
    } finally {
      if (id !== undefined) this.#openRequests -= 1;
    }
  }

  /** Most callers have no words for a full disk, and the user would believe that all is stored. */
  #tellOfTrouble(from: ShellWindow, outcome: unknown): void {
    const { databasePath } = this.#needs;
    const trouble = storageTroubleOf(outcome);
    if (trouble) this.push.to(from, 'onStorageTrouble', { trouble, databasePath });
  }

  #push(windows: readonly ShellWindow[], name: PushName, values: unknown[]): void {
    // A member without a channel has nothing to be posted on, so its push ends here.
    const channel = channelOf(name, bridgeTable[name]);
    if (channel !== null) post(windows, { channel, values });
  }

  /** The browser says where the file lies that the page shows, so a page cannot have any other path approved. */
  async #approveFile(from: ShellWindow, key: unknown): Promise<string> {
    // The key becomes a quoted text inside the expression, so 7 is looked up as "7" and quotes in
    // a key can't end the text early.
    const path = await from.filePath(`${parkedFilesGlobal}.get(${JSON.stringify(String(key))})`);
    this.#needs.audioPaths.approveAudioPath(path);
    return path;
  }
}
