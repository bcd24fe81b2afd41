import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { type Desktop, type DesktopSession, firstLine, openSession, untilReady } from './desktopSession.ts';

export interface VirtualDesktopOptions {
  width?: number;
  height?: number;
  /** Without one, windows cannot be see-through. */
  compositor?: boolean;
  /** One that composites too wants no `compositor` beside it. */
  windowManager?: string;
  /** A loudspeaker `vspeaker` and a microphone `vmic` that hears what `speak` plays. */
  sound?: boolean;
}

/** X11 with a plain window manager. */
export interface VirtualDesktop extends Desktop {
  /** Waits until a window can be seen whose title or class holds this text. Answers its number. */
  window(name: string): Promise<string>;
  /** Ends the sound server, and settles when another one has the same devices. */
  restartSound(): Promise<void>;
}

export async function startVirtualDesktop(options: VirtualDesktopOptions = {}): Promise<VirtualDesktop> {
  const { width = 1600, height = 900, compositor = true, windowManager = 'openbox', sound = false } = options;
  const session = await openSession({ XDG_SESSION_TYPE: 'x11' });
  const { env, home, run, start } = session;
  const runtime = join(home, 'run');
  await hidePortals(join(home, '.local/share/dbus-1/services'));
  let soundServer: ChildProcess | undefined;
  const openSound = async () => {
    soundServer = startSound(start, runtime);
    await untilReady('microphone', async () =>
      (await run('pactl', ['list', 'short', 'sources'])).includes('vmic\t'),
    );
    await run('pactl', ['set-default-source', 'vmic']);
    await run('pactl', ['set-default-sink', 'vspeaker']);
  };

  try {
    const server = start('Xvfb', [
      ...['-displayfd', '3', '-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset'],
    ]);
    env.DISPLAY = `:${await firstLine(server.stdio[3] as Readable)}`;
    start('dbus-daemon', ['--session', '--nofork', `--address=${env.DBUS_SESSION_BUS_ADDRESS}`]);
    start(windowManager);
    if (compositor) start('picom', ['--backend', 'xrender', '--config', '/dev/null']);
    await Promise.all([
      untilReady('window manager', async () =>
        (await run('xprop', ['-root', '_NET_SUPPORTING_WM_CHECK'])).includes('window id'),
      ),
      untilReady('session bus', async () => (await readdir(runtime)).includes('bus')),
      compositor && untilReady('compositor', () => hasCompositor(run)),
      sound && openSound(),
    ]);
    await run('hsetroot', ['-solid', '#3060a0']);
  } catch (failure) {
    await session.stop();
    throw failure;
  }

  return {
    ...session,
    key: async (name) => void (await run('xdotool', ['key', name])),
    async window(name) {
      let found: string[] = [];
      await untilReady(`window "${name}"`, async () => {
        found = (await run('xdotool', ['search', '--onlyvisible', name])).trim().split('\n');
        return true;
      });
      return found[0] ?? '';
    },
    screenshot: async (path) => void (await run('import', ['-window', 'root', `png24:${path}`])),
    async restartSound() {
      if (soundServer?.kill()) await once(soundServer, 'exit');
      await openSound();
    },
  };
}

/** Some machines have them, others do not, and their file system outlives the desktop. A test starts what it needs. */
async function hidePortals(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (const name of ['org.freedesktop.portal.Desktop', 'org.freedesktop.portal.Documents']) {
    await writeFile(join(folder, `${name}.service`), `[D-BUS Service]\nName=${name}\nExec=/bin/false\n`);
  }
}

function startSound(start: DesktopSession['start'], runtime: string): ChildProcess {
  const modules = [
    `module-native-protocol-unix auth-anonymous=1 socket=${join(runtime, 'pulse/native')}`,
    // Else an idle sink works two seconds ahead, and a recording that has just begun misses what is played in them.
    'module-null-sink sink_name=vspeaker norewinds=1',
    'module-null-sink sink_name=vmicpipe norewinds=1',
    'module-remap-source master=vmicpipe.monitor source_name=vmic source_properties=device.description=VirtualMic',
  ];
  return start('pulseaudio', [
    '--daemonize=no',
    '--exit-idle-time=-1',
    '-n',
    ...modules.flatMap((module) => ['-L', module]),
  ]);
}

async function hasCompositor(run: DesktopSession['run']): Promise<boolean> {
  // picom owns a window by its own name as soon as it paints
  return (await run('xwininfo', ['-root', '-tree'])).includes('"picom"');
}
