import { type MediaControl, type MediaNeeds, runMediaCommand } from './mediaCommand.ts';

const BUS_MS = 2000;
/** Together they are as long as the music may go on in a dictation. */
const PLAYERCTL_MS = { status: 1000, command: 2000 } as const;
const PLAYER = '/org/mpris/MediaPlayer2';
const PLAYER_INTERFACE = 'org.mpris.MediaPlayer2.Player';
const LIST_PLAYERS = [
  '--dest=org.freedesktop.DBus',
  '--type=method_call',
  '--print-reply',
  '/org/freedesktop/DBus',
  'org.freedesktop.DBus.ListNames',
];
const READ_STATUS = [
  PLAYER,
  'org.freedesktop.DBus.Properties.Get',
  `string:${PLAYER_INTERFACE}`,
  'string:PlaybackStatus',
];

/** Speaks to every player on the session bus, and to `playerctl` where that leads nowhere. */
export class LinuxMedia implements MediaControl {
  readonly #needs: MediaNeeds;
  /** The players by their names on the bus. */
  #paused: readonly string[] | 'playerctl' = [];

  constructor(needs: MediaNeeds) {
    this.#needs = needs;
  }

  async pause(): Promise<boolean> {
    this.#paused = [];
    const players = await this.#listPlayers();
    const states = await Promise.all(players.map((player) => this.#statusOf(player)));
    const playing = players.filter((_, index) => states[index] === 'Playing');
    const paused = await this.#tell(playing, 'Pause', 'Media paused via MPRIS');
    if (paused.length > 0) {
      this.#paused = paused;
      return true;
    }
    // Also a paused player obeys `playerctl`, and would be started by the resume
    const restsAlready = players.length > 0 && playing.length === 0;
    if (restsAlready || !(await this.#pauseWithPlayerctl())) return false;
    this.#paused = 'playerctl';
    return true;
  }

  async resume(): Promise<boolean> {
    const paused = this.#paused;
    this.#paused = [];
    if (paused === 'playerctl') return this.#playerctl('play', 'Media resumed via playerctl');
    return (await this.#tell(paused, 'Play', 'Media resumed via MPRIS')).length > 0;
  }

  async toggle(): Promise<boolean> {
    const players = await this.#listPlayers();
    if ((await this.#tell(players, 'PlayPause', 'Media toggled via MPRIS')).length > 0) return true;
    const { programs, logger } = this.#needs;
    const helper = programs.helper('linux-fast-paste');
    if (helper && (await this.#succeeds(helper, ['--media-play-pause']))) {
      logger.debug('Media toggled via linux-fast-paste', undefined, 'media');
      return true;
    }
    if (await this.#playerctl('play-pause', 'Media toggled via playerctl')) return true;
    logger.warn('No media control method available on Linux', undefined, 'media');
    return false;
  }

  async #listPlayers(): Promise<string[]> {
    const names = (await this.#askBus(LIST_PLAYERS)).matchAll(
      /string "(org\.mpris\.MediaPlayer2\.[\w.-]+)"/g,
    );
    return Array.from(names, ([, name = '']) => name);
  }

  async #statusOf(player: string): Promise<string | undefined> {
    const answer = await this.#askBus(['--print-reply', `--dest=${player}`, ...READ_STATUS]);
    return /string "([A-Za-z]+)"/.exec(answer)?.[1];
  }

  async #askBus(args: readonly string[]): Promise<string> {
    const outcome = await runMediaCommand(this.#needs, 'dbus-send', ['--session', ...args], {
      timeoutMs: BUS_MS,
    });
    return outcome.code === 0 ? outcome.stdout : '';
  }

  /** Those that obeyed. Without asking for the reply, every call would seem to succeed. */
  async #tell(players: readonly string[], method: string, success: string): Promise<string[]> {
    const obeyed: string[] = [];
    for (const player of players) {
      const call = ['--type=method_call', '--print-reply', `--dest=${player}`, PLAYER];
      const args = ['--session', ...call, `${PLAYER_INTERFACE}.${method}`];
      if (!(await this.#succeeds('dbus-send', args, BUS_MS))) continue;
      obeyed.push(player);
      this.#needs.logger.debug(success, { player }, 'media');
    }
    return obeyed;
  }

  async #pauseWithPlayerctl(): Promise<boolean> {
    const { stdout } = await runMediaCommand(this.#needs, 'playerctl', ['status'], {
      timeoutMs: PLAYERCTL_MS.status,
    });
    const restsAlready = ['Paused', 'Stopped'].includes(stdout.trim());
    return !restsAlready && this.#playerctl('pause', 'Media paused via playerctl');
  }

  async #playerctl(command: string, success: string): Promise<boolean> {
    const obeyed = await this.#succeeds('playerctl', [command], PLAYERCTL_MS.command);
    if (obeyed) this.#needs.logger.debug(success, undefined, 'media');
    return obeyed;
  }

  async #succeeds(program: string, args: readonly string[], timeoutMs?: number): Promise<boolean> {
    // What it leaves in the background could hold its output open
    const options = { readsOutput: false, ...(timeoutMs !== undefined && { timeoutMs }) };
    return (await runMediaCommand(this.#needs, program, args, options)).code === 0;
  }
}
