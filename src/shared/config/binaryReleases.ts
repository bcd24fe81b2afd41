/** The one release of a helper program that this version of the application runs. */
export interface BinaryRelease {
  readonly tag: string;
  /** SHA-256 of each file. One without it is never fetched. */
  readonly assets: Readonly<Record<string, string>>;
}
export interface BinaryReleases {
  readonly components: Readonly<Record<string, BinaryRelease>>;
}

const NOT_PUBLISHED = '';

const release = (component: string, version: string, ...machines: string[]) => ({
  [component]: {
    tag: `${component}-${version}`,
    assets: Object.fromEntries(machines.map((machine) => [`${component}-${machine}`, NOT_PUBLISHED])),
  },
});

const EVERY_DESKTOP = ['darwin-arm64.tar.gz', 'darwin-x64.tar.gz', 'linux-x64.tar.gz', 'win32-x64.zip'];

/** Helper programs by component, for the host that `ORVANE_DOWNLOAD_URL` names. None is published yet. */
export const binaryReleases: BinaryReleases = {
  components: {
    // All builds of the server share one tag, so it changes with all their digests.
    'whisper-cpp': {
      tag: '0.0.10',
      assets: {
        'whisper-server-darwin-arm64.zip': NOT_PUBLISHED,
        'whisper-server-darwin-x64.zip': NOT_PUBLISHED,
        'whisper-server-linux-x64-cpu.zip': NOT_PUBLISHED,
        'whisper-server-win32-x64-cpu.zip': NOT_PUBLISHED,
        'whisper-server-linux-x64-cuda.zip': NOT_PUBLISHED,
        'whisper-server-win32-x64-cuda.zip': NOT_PUBLISHED,
        'whisper-server-linux-x64-vulkan.zip': NOT_PUBLISHED,
        'whisper-server-win32-x64-vulkan.zip': NOT_PUBLISHED,
      },
    },
    ...release('windows-key-listener', 'v1.0.0', 'win32-x64.zip'),
    ...release('windows-mic-listener', 'v1.1.0', 'win32-x64.zip'),
    ...release('windows-system-audio-helper', 'v1.1.0', 'win32-x64.zip'),
    ...release('windows-fast-paste', 'v2.0.0', 'win32-x64.zip'),
    ...release('linux-text-monitor', 'v1.0.0', 'linux-x64.tar.gz'),
    ...release('windows-text-monitor', 'v1.0.0', 'win32-x64.zip'),
    ...release('meeting-aec-helper', 'v1.0.0', ...EVERY_DESKTOP),
    ...release('ffmpeg', '8.0.3-lgpl-1', ...EVERY_DESKTOP),
  },
};
