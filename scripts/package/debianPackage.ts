import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { buildApplicationEntry } from '../../src/service/windows/autostart/desktopEntry.ts';
import { APPLICATION_ID, PRODUCT_SLUG } from '../../src/shared/brand.ts';

/** Small programs that the application calls. Debian and Ubuntu share these names. */
const PROGRAMS = [
  ...['ffmpeg', 'xclip', 'xdotool', 'zenity', 'xdg-utils', 'pulseaudio-utils', 'procps', 'ca-certificates'],
];
const RECOMMENDED = [
  'playerctl',
  'wl-clipboard',
  'at-spi2-core',
  'gnome-keyring | kwalletmanager',
  'fonts-noto-cjk',
];
const HOME = `/usr/lib/${PRODUCT_SLUG}`;
const SOURCES = join(import.meta.dirname, 'debian');
const DESCRIPTION = `speak, and clean text stands in the program you were using
 Hold a key, say what you want to write, let go: the text stands in the program
 in front. A meeting becomes a note with a transcript that says who said what, a
 summary and actions. Speech and language models run on your own machine, or with
 a provider of your choice.`;

export interface DebianPackageNeeds {
  version: string;
  maintainer: string;
  /** What the program brings along; it is moved into the package. */
  tree: string;
  /** Packages of libraries that it expects. */
  packages: readonly string[];
  /** Where the finished file goes. */
  folder: string;
}

/** Answers the file. */
export function buildDebianPackage({
  version,
  maintainer,
  tree,
  packages,
  folder,
}: DebianPackageNeeds): string {
  const root = join(folder, 'debian');
  rmSync(root, { recursive: true, force: true });
  const put = (path: string, text: string, mode = 0o644) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text, { mode });
  };
  mkdirSync(join(root, 'usr/lib'), { recursive: true });
  renameSync(tree, join(root, HOME));
  for (const [size, file] of [
    ['256x256', 'icon.png'],
    ['scalable', 'icon.svg'],
  ] as const) {
    const icon = join(root, 'usr/share/icons/hicolor', size, 'apps', `${PRODUCT_SLUG}.${file.split('.')[1]}`);
    cpSync(join(root, HOME, 'resources/assets', file), icon);
  }
  put(
    `usr/share/applications/${APPLICATION_ID}.desktop`,
    buildApplicationEntry([`${HOME}/${PRODUCT_SLUG}`], PRODUCT_SLUG),
  );
  put(`usr/share/${PRODUCT_SLUG}/apparmor-profile`, readFileSync(join(SOURCES, 'apparmor-profile'), 'utf8'));
  mkdirSync(join(root, 'usr/bin'));
  symlinkSync(`../lib/${PRODUCT_SLUG}/resources/cli/${PRODUCT_SLUG}`, join(root, 'usr/bin', PRODUCT_SLUG));
  const architecture = execFileSync('dpkg', ['--print-architecture'], { encoding: 'utf8' }).trim();
  const size = execFileSync('du', ['-sk', root], { encoding: 'utf8' }).split('\t')[0];
  const fields = {
    Package: PRODUCT_SLUG,
    Version: version,
    Architecture: architecture,
    Maintainer: maintainer,
    'Installed-Size': size,
    Depends: [...packages, ...PROGRAMS].join(', '),
    Recommends: RECOMMENDED.join(', '),
    Section: 'sound',
    Priority: 'optional',
    Description: DESCRIPTION,
  };
  put(
    'DEBIAN/control',
    Object.entries(fields)
      .map(([name, value]) => `${name}: ${value}\n`)
      .join(''),
  );
  for (const script of ['postinst', 'prerm', 'postrm'])
    put(`DEBIAN/${script}`, readFileSync(join(SOURCES, script), 'utf8'), 0o755);
  const file = join(folder, `${PRODUCT_SLUG}_${version}_${architecture}.deb`);
  execFileSync('chmod', ['-R', 'u+rwX,go+rX,go-w', root]);
  chmodSync(join(root, HOME, 'chromium/chrome-sandbox'), 0o4755);
  execFileSync('dpkg-deb', ['--root-owner-group', '-Zxz', '--build', root, file]);
  return file;
}
