import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StandInCloud } from '../../../../tests/servers/cloud/standInCloud.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { createAccount } from '../../account/createAccount.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { translate } from '../../core/i18nMain.ts';
import { MemoryKeychain, memorySecrets } from '../../core/secrets/testing/memorySecrets.ts';
import { DatabaseManager } from '../../storage/databaseManager.ts';
import { createNotes } from '../../storage/notes/createNotes.ts';
import type { NoteChanges } from '../../storage/notes/notes.ts';
import { idleNeighbours } from '../../storage/testing/idleNeighbours.ts';
import { createSync } from '../createSync.ts';

const NO_NETWORK = 'https://cloud.invalid';

/** Each look at it moves it on, so that what a test does later is later. */
export class TestClock {
  #now = Date.UTC(2030, 0, 1);

  read(): number {
    this.#now += 7;
    return this.#now;
  }

  pass(milliseconds: number): void {
    this.#now += milliseconds;
  }
}

export interface DeviceOptions {
  /** Without one the database keeps the real time, and writes as safely as ever. */
  clock?: TestClock;
  /** How far its own clock is ahead. */
  skewMs?: number;
  hasKeychain?: boolean;
  runsByItself?: boolean;
}

/** Account, database and sync as the application joins them, without windows. */
export class TestDevice {
  readonly userData = mkdtempSync(join(tmpdir(), 'orvane-sync-'));
  readonly lockedTranscripts = new Set<number>();
  readonly sleeps: number[] = [];
  readonly window = new EventEmitter() as ShellWindow;
  /** What the user picks in the dialog for saving. */
  savesTo: string | null = null;
  /** Stands between this device and the cloud. */
  line: (send: () => Promise<Response>, asked: string) => Promise<Response> = (send) => send();
  readonly #url: string;
  readonly #fetch: typeof fetch;
  readonly #options: DeviceOptions;
  readonly #secrets;
  #running;
  #typedEmail = '';

  /** Takes a cloud in this process, or the address of one. */
  constructor(cloud: StandInCloud | string, options: DeviceOptions = {}) {
    [this.#url, this.#fetch] = typeof cloud === 'string' ? [cloud, fetch] : [NO_NETWORK, cloud.fetch];
    this.#options = options;
    this.#secrets = memorySecrets(new MemoryKeychain(options.hasKeychain));
    this.#running = this.#build();
  }

  get database() {
    return this.#running.database;
  }

  get account() {
    return this.#running.account;
  }

  get pushed() {
    return this.#running.pushed;
  }

  readonly bridge = new Proxy({} as Bridge, {
    get:
      (_target, name: string) =>
      async (...values: unknown[]) =>
        this.#running.callFrom(this.window, name, ...values),
  });

  async signIn(email: string): Promise<this> {
    await this.#running.sync.start();
    this.#typedEmail = email;
    await this.bridge.accountSignIn();
    return this;
  }

  /** Answers the recovery key. */
  async turnSyncOn(): Promise<string> {
    const { recoveryKey = '' } = await this.bridge.syncEnable();
    await this.bridge.syncConfirmRecoverySaved(recoveryKey.slice(-4));
    return recoveryKey;
  }

  /** The user lets in whatever a teammate shares. */
  async sync() {
    const status = await this.bridge.syncNow();
    const invitations = status.shared?.invitations ?? [];
    for (const { spaceId } of invitations) await this.bridge.syncOpenSharedFolder(spaceId);
    return invitations.length > 0 ? this.bridge.syncNow() : status;
  }

  /** Nothing of it runs on, and all that was only in memory is gone. */
  async halt(): Promise<void> {
    const { sync, account, database } = this.#running;
    const stopped = Promise.all([sync.stop(), account.stop()]);
    database.close();
    await stopped;
  }

  async restart(): Promise<void> {
    await this.halt();
    this.#running = this.#build();
    await this.#running.sync.start();
  }

  /** As weeks after its user has turned sync off. */
  async restartLongOff(): Promise<void> {
    await this.restart();
    this.database.sql("UPDATE sync_meta SET value = '2000-01-01' WHERE key = 'offSince'").run();
    await this.restart();
  }

  async remove(): Promise<void> {
    await this.halt();
    rmSync(this.userData, { recursive: true, force: true });
  }

  write(title: string, content = '', folder?: string): number {
    const folderId = folder ? this.folderId(folder) : null;
    return this.database.notes.saveNote(title, content, 'personal', null, null, folderId).note.id;
  }

  /** The oldest note of this title. */
  note(title: string): NoteItem {
    const note = this.database.sql<NoteItem>('SELECT * FROM notes WHERE title = ? ORDER BY id').get(title);
    if (!note) throw new Error(`There is no note "${title}"`);
    return note;
  }

  edit(title: string, changes: NoteChanges): void {
    this.database.notes.updateNote(this.note(title).id, changes, { origin: 'typing' });
  }

  move(title: string, folder: string): void {
    this.edit(title, { folder_id: this.folderId(folder) });
  }

  /** Makes it where there is none. */
  folderId(name: string): number {
    const { containers } = this.database;
    const folder = containers.findLiveFolder(name, containers.getPrivateSpaceId());
    return (folder ?? containers.createFolder(name).folder)?.id ?? 0;
  }

  /** Those that the user made. */
  folders(): string[] {
    const folders = this.database.containers.getFolders().filter((folder) => !folder.is_default);
    return folders.map(({ name }) => name).sort();
  }

  /** Each as `Folder/Title: content`, in brackets where it lies in Recently deleted. */
  notes(): string[] {
    return this.database
      .sql<string>(`
        SELECT printf(iif(n.deleted_at IS NULL, '%s/%s: %s', '(%s/%s: %s)'), f.name, n.title, n.content)
        FROM notes n LEFT JOIN folders f ON f.id = n.folder_id ORDER BY n.deleted_at IS NOT NULL, 1`)
      .pluck()
      .all();
  }

  /** Whether its database has the words anywhere. */
  holds(words: string): boolean {
    return this.database.db?.serialize().includes(words) === true;
  }

  async #playBrowser(url: string): Promise<void> {
    const { headers } = await this.#fetch(`${url}&email=${this.#typedEmail}`, { redirect: 'manual' });
    await fetch(headers.get('location') ?? '');
  }

  #openDatabase(): DatabaseManager {
    const database = new DatabaseManager({ userData: this.userData, logger });
    const { clock, skewMs = 0 } = this.#options;
    if (!clock) return database;
    const now = () => clock.read() + skewMs;
    database.db?.pragma('synchronous = OFF');
    database.db?.function('julianday', (_now) => (now() + 0.5) / 86_400_000 + 2440587.5);
    database.db?.function('current_timestamp', () =>
      new Date(now()).toISOString().slice(0, 19).replace('T', ' '),
    );
    return database;
  }

  #build() {
    const { runsByItself = false } = this.#options;
    const { hub, callFrom, pushed } = fakeHub();
    const database = this.#openDatabase();
    const common = {
      userData: this.userData,
      secrets: this.#secrets,
      hub,
      database,
      translate,
      logger,
    };
    const account = createAccount({
      ...common,
      config: { apiBaseUrl: this.#url, authBaseUrl: this.#url },
      version: '1.0.0',
      platform: 'linux',
      openExternalUrl: (url) => this.#playBrowser(url),
      fetch: (address, options) =>
        this.line(() => this.#fetch(address, options), `${options?.method} ${address}`),
    });
    const canDeleteFolder = (id: number): boolean => sync.canDeleteFolder(id);
    const sync = createSync({
      ...common,
      account,
      effects: createNotes({ ...common, neighbours: { ...idleNeighbours, canDeleteFolder } }).effects,
      labels: idleNeighbours.labels,
      meetings: { notePulled: () => undefined },
      isTranscriptLocked: (id) => this.lockedTranscripts.has(id),
      dialogs: { save: async () => this.savesTo },
      sleep: async (milliseconds) => void this.sleeps.push(milliseconds),
      runsByItself,
    });
    return { database, account, sync, callFrom, pushed };
  }
}
