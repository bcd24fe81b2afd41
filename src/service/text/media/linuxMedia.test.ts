import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { SessionBus } from '../../../shell/freedesktop/sessionBus.ts';
import { outsidePrograms } from '../outsidePrograms.ts';
import { FakePrograms, failed } from '../testing/fakePrograms.ts';
import { MediaPlayer } from './mediaPlayer.ts';

type State = 'Playing' | 'Paused';

/** A program that plays music, as others on the bus see it. */
class Player {
  state: State = 'Paused';
  #bus: SessionBus | undefined;

  async open(name: string): Promise<void> {
    const bus = (await SessionBus.connect()) as SessionBus;
    this.#bus = bus;
    const yes = () => bus.variant('b', true);
    const turn = (next: () => State) => ({
      answers: '',
      run: () => {
        this.state = next();
        return [];
      },
    });
    bus.serve('/org/mpris/MediaPlayer2', {
      interface: 'org.mpris.MediaPlayer2.Player',
      properties: {
        PlaybackStatus: () => bus.variant('s', this.state),
        ...{ CanPause: yes, CanPlay: yes, CanControl: yes },
      },
      methods: {
        Pause: turn(() => 'Paused'),
        Play: turn(() => 'Playing'),
        PlayPause: turn(() => (this.state === 'Playing' ? 'Paused' : 'Playing')),
      },
    });
    await bus.requestName(`org.mpris.MediaPlayer2.${name}`);
  }

  close(): void {
    this.#bus?.stop();
  }
}

let desktop: VirtualDesktop;
const players = [new Player(), new Player(), new Player()];
const states = () => players.map(({ state }) => state);
const aMediaPlayer = (programs = outsidePrograms()) =>
  new MediaPlayer({ platform: 'linux', programs, logger: silentLogger });

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
  await Promise.all(players.map((player, index) => player.open(`test.instance${index}`)));
});
afterAll(async () => {
  for (const player of players) player.close();
  await desktop?.stop();
});
beforeEach(() => {
  for (const [index, player] of players.entries()) player.state = index < 2 ? 'Playing' : 'Paused';
});

it('pauses what plays and starts just that again, also after a short tap', async () => {
  const media = aMediaPlayer();
  expect(await media.pauseMedia()).toBe(true);
  expect(states()).toEqual(['Paused', 'Paused', 'Paused']);
  expect([await media.resumeMedia(), await media.resumeMedia()]).toEqual([true, false]);
  expect(states()).toEqual(['Playing', 'Playing', 'Paused']);
  expect(await Promise.all([media.pauseMedia(), media.resumeMedia()])).toEqual([true, true]);
  expect(states()).toEqual(['Playing', 'Playing', 'Paused']);
});

it('never starts what the user had paused himself', async () => {
  for (const player of players) player.state = 'Paused';
  const media = aMediaPlayer();
  expect([await media.pauseMedia(), await media.resumeMedia()]).toEqual([false, false]);
  // Without the bus's own tool only `playerctl` is left, which pauses paused players with success
  const { run, ...others } = outsidePrograms();
  const withoutBus = aMediaPlayer({
    ...others,
    run: (program, ...rest) => run(program === 'dbus-send' ? 'false' : program, ...rest),
  });
  expect([await withoutBus.pauseMedia(), await withoutBus.resumeMedia()]).toEqual([false, false]);
  expect(states()).toEqual(['Paused', 'Paused', 'Paused']);
});

it('turns to playerctl where the bus names no player', async () => {
  const programs = new FakePrograms({ 'dbus-send': failed, playerctl: {} });
  const media = aMediaPlayer(programs);
  expect([await media.pauseMedia(), await media.resumeMedia(), await media.toggleMedia()]).toEqual([
    true,
    true,
    true,
  ]);
  expect(programs.runs.filter((run) => run.startsWith('playerctl'))).toEqual([
    'playerctl status',
    'playerctl pause',
    'playerctl play',
    'playerctl play-pause',
  ]);
});

it('lets no playerctl that leaves something running hold up a dictation', async () => {
  const { run, ...others } = outsidePrograms();
  const leaving = ['-c', 'sleep 20 & exit 0'];
  const media = aMediaPlayer({
    ...others,
    run: (program, args, options) =>
      program === 'playerctl' ? run('sh', leaving, options) : run('false', args, options),
  });
  const began = Date.now();
  expect([await media.pauseMedia(), await media.resumeMedia()]).toEqual([true, true]);
  expect(Date.now() - began).toBeLessThan(15_000);
});
