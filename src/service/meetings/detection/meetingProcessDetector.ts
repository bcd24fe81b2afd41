import { EventEmitter } from 'node:events';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { GetProcessList } from './processList.ts';

const POLL_INTERVAL_MS = 30_000;

interface MeetingApp extends Partial<Record<Platform, string>> {
  appName: string;
  bundleIds: readonly string[];
}

/** For each platform the name of its process; on a Mac a part of that name. */
const MEETING_APPS: readonly MeetingApp[] = [
  { appName: 'Zoom', bundleIds: ['us.zoom.xos'], darwin: 'zoom.us', win32: 'cpthost.exe', linux: 'zoom' },
  {
    appName: 'Microsoft Teams',
    bundleIds: ['com.microsoft.teams', 'com.microsoft.teams2'],
    darwin: 'microsoft teams',
    win32: 'ms-teams_modulehost.exe',
    linux: 'teams',
  },
  {
    appName: 'Webex',
    bundleIds: ['com.cisco.webexmeetingsapp'],
    darwin: 'webex',
    win32: 'webexmeetingsapp.exe',
  },
  { appName: 'FaceTime', bundleIds: ['com.apple.FaceTime'], darwin: 'facetime' },
];

export const runningMeetingApps = (names: readonly string[], platform: Platform): MeetingApp[] =>
  MEETING_APPS.filter(
    ({ [platform]: own }) =>
      own && names.some((name) => (platform === 'darwin' ? name.includes(own) : name === own)),
  );

export interface ProcessDetectorNeeds {
  platform: Platform;
  getProcessList: GetProcessList;
  /** Where the system itself tells of applications that start and end. Answers how to stop listening. */
  followApplications?(listener: (bundleId: string, isRunning: boolean) => void): () => void;
  logger: Logger;
}

/** Knows which meeting applications run. That alone is no meeting: some of them idle all day. */
export class MeetingProcessDetector extends EventEmitter<{
  'meeting-process-detected': [];
  'meeting-process-ended': [];
}> {
  readonly #needs: ProcessDetectorNeeds;
  readonly #running = new Set<MeetingApp>();
  #stopWatching: (() => void) | null = null;

  constructor(needs: ProcessDetectorNeeds) {
    super();
    this.#needs = needs;
  }

  get isAnyRunning(): boolean {
    return this.#running.size > 0;
  }

  start(): void {
    if (this.#stopWatching) return;
    this.#stopWatching =
      this.#needs.followApplications?.((id, isRunning) => this.#hear(id, isRunning)) ?? this.#keepPolling();
    this.#needs.logger.info('Process detector started', { platform: this.#needs.platform }, 'meeting');
    void this.#poll();
  }

  stop(): void {
    if (this.#stopWatching) this.#needs.logger.info('Stopped meeting process detector', undefined, 'meeting');
    this.#stopWatching?.();
    this.#stopWatching = null;
    this.#running.clear();
  }

  #keepPolling(): () => void {
    const timer = setInterval(() => void this.#poll(), POLL_INTERVAL_MS);
    return () => clearInterval(timer);
  }

  #hear(bundleId: string, isRunning: boolean): void {
    const app = MEETING_APPS.find(({ bundleIds }) => bundleIds.includes(bundleId));
    if (app) this.#update(app, isRunning);
  }

  async #poll(): Promise<void> {
    const names = await this.#needs.getProcessList();
    // A listing that failed would end every application, and with them a recording in the middle of its call
    if (!this.#stopWatching || names.length === 0) return;
    const running = runningMeetingApps(names, this.#needs.platform);
    for (const app of MEETING_APPS) this.#update(app, running.includes(app));
  }

  #update(app: MeetingApp, isRunning: boolean): void {
    if (isRunning === this.#running.has(app)) return;
    if (isRunning) this.#running.add(app);
    else this.#running.delete(app);
    const message = isRunning ? 'Meeting process detected' : 'Meeting process ended';
    this.#needs.logger.info(message, { appName: app.appName }, 'meeting');
    this.emit(isRunning ? 'meeting-process-detected' : 'meeting-process-ended');
  }
}
