/*
 * Holds the user's choice about telemetry in memory and in a JSON file. The file is read once,
 * when the store is created; after that the copy in memory counts. Every change takes one path:
 * replace the copy, write the file, then tell the listeners with the new and the old value. A
 * failed write or listener is logged and does not undo the choice.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TelemetryConsentPatch } from '../../../shared/bridge/applicationRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';

const FILE_NAME = 'telemetry.json';
const FILE_VERSION = 1;
/**
 * A version 4 UUID in lower case, the form that randomUUID() gives. Anything else in the file is
 * treated as no id.
 */
const INSTALL_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

interface TelemetryConsent {
  readonly crashReports: boolean;
  readonly usageStatistics: boolean;
  /** Random, and tells usage events of this installation from those of others. */
  readonly installId: string | null;
}

type ConsentListener = (now: TelemetryConsent, before: TelemetryConsent) => void;

interface ConsentNeeds {
  /** Of the user's data. */
  directory: string;
  logger: Logger;
  /**
   * Makes install ids; randomUUID() is used when it is left out.
   */
  newId?(): string;
}

/** What holds until the user chooses. */
const DEFAULTS: TelemetryConsent = { crashReports: true, usageStatistics: false, installId: null };
/** Of a file that cannot be read: the user may have turned something off in it. */
const NOTHING: TelemetryConsent = { crashReports: false, usageStatistics: false, installId: null };

function readConsent(path: string): TelemetryConsent {
  try {
    const stored: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return NOTHING;
    // A missing crashReports means on, as in the defaults, but any stored value other than true
    // means off.
    const { crashReports = true, usageStatistics, installId } = stored as Record<string, unknown>;
    return {
      crashReports: crashReports === true,
      usageStatistics: usageStatistics === true,
      installId: typeof installId === 'string' && INSTALL_ID.test(installId) ? installId : null,
    };
  } catch (error) {
    // Having no file is the one failure that means the user has not chosen yet. Broken JSON has no
    // such code and so turns everything off.
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? DEFAULTS : NOTHING;
  }
}

/** Keeps what the user lets leave the machine. A change is on disk before anybody hears of it. */
export class TelemetryConsentStore {
  readonly filePath: string;
  readonly #logger: Logger;
  readonly #newId: () => string;
  /**
   * A set, so a listener that is added twice is called once.
   */
  readonly #listeners = new Set<ConsentListener>();
  /**
   * Replaced as a whole and not changed in place, so an object handed out earlier still shows the
   * old choice.
   */
  #consent: TelemetryConsent;

  constructor({ directory, logger, newId = randomUUID }: ConsentNeeds) {
    this.filePath = join(directory, FILE_NAME);
    this.#logger = logger;
    this.#newId = newId;
    this.#consent = readConsent(this.filePath);
  }

  get(): TelemetryConsent {
    return this.#consent;
  }

  set(patch: TelemetryConsentPatch): TelemetryConsent {
    const before = this.#consent;
    // Anything but a boolean, undefined included, keeps the value held so far.
    const wanted = (name: 'crashReports' | 'usageStatistics') =>
      typeof patch[name] === 'boolean' ? patch[name] : before[name];
    const usageStatistics = wanted('usageStatistics');
    // Created when statistics are first turned on and kept when they are turned off. From off with
    // null, turning on gives a new id, and off and on again keeps that id.
    const installId = before.installId ?? (usageStatistics ? this.#newId() : null);
    const next = { crashReports: wanted('crashReports'), usageStatistics, installId };
    const isNew = (Object.keys(next) as Array<keyof TelemetryConsent>).some(
      (key) => next[key] !== before[key],
    );
    // Setting what already holds neither writes the file nor calls a listener.
    if (isNew) this.#change(next);
    return this.#consent;
  }

  resetInstallId(): TelemetryConsent {
    const installId = this.#consent.usageStatistics ? this.#newId() : null;
    // Goes ahead without comparing, so listeners are told even if the id was null and stays null.
    this.#change({ ...this.#consent, installId });
    return this.#consent;
  }

  /** Answers the listener's end. */
  onChange(listener: ConsentListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #change(next: TelemetryConsent): void {
    const before = this.#consent;
    // Must come before the write, which saves this field. If the write then fails, the choice
    // still holds until the program ends.
    this.#consent = next;
    this.#attempt('The telemetry choice will be forgotten at the next start', () => this.#write());
    // Runs over a copy, so a listener that adds or removes listeners does not change the current
    // round.
    for (const listener of [...this.#listeners]) {
      this.#attempt('A listener to the telemetry choice failed', () => listener(next, before));
    }
  }

  #write(): void {
    // Written beside the real file and then renamed over it, so an interrupted write leaves the
    // old file whole. A half-written one would be read as everything off.
    const newer = `${this.filePath}.tmp`;
    mkdirSync(dirname(this.filePath), { recursive: true });
    // The owner alone may read and write it. The mode takes effect when the file is created, and
    // the rename carries it over.
    writeFileSync(newer, JSON.stringify({ version: FILE_VERSION, ...this.#consent }, null, 2), {
      mode: 0o600,
    });
    renameSync(newer, this.filePath);
  }

  /**
   * Each step is run through this by itself, so a failure is logged and the next step still
   * follows.
   */
  #attempt(failure: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#logger.warn(failure, { error: messageOf(error) }, 'telemetry');
    }
  }
}
