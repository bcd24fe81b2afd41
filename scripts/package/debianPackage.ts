/*
 * Builds a .deb from a collected application tree. It lays out a folder as the installed system
 * will see it, moving the tree in and adding icons, desktop entry, command link, documents and
 * maintainer scripts. The control file comes after these because it states their size; then modes
 * are set and dpkg-deb packs the folder. The tree is used up on the way, so whatever else needs it
 * has to run before.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { buildApplicationEntry } from '../../src/service/windows/launch/desktopEntry.ts';
import { APPLICATION_ID, PRODUCT_SLUG } from '../../src/shared/brand.ts';

/** Small programs that the application calls, and what its browser looks for only when it runs. */
const PROGRAMS = [
  ...['ffmpeg', 'xclip', 'xdotool', 'zenity', 'xdg-utils', 'pulseaudio-utils', 'procps', 'unzip'],
  ...['ca-certificates', 'libgtk-3-0', 'default-dbus-session-bus | dbus-session-bus'],
];
const RECOMMENDED =
  'playerctl, wl-clipboard, wtype, at-spi2-core, gnome-keyring | kwalletmanager, fonts-noto-color-emoji';
const SUGGESTED = 'fonts-noto-cjk, xsel';
/**
 * The first line is the short summary. Each further line must begin with a space, or dpkg would
 * read it as a new field.
 */
const DESCRIPTION = `speak, and clean text stands in the program you were using
 Hold a key, say what you want to write, let go: the text stands in the program
 in front. A meeting becomes a note with a transcript that says who said what,
 a summary and actions. Speech and language models run on your own machine, or
 with a provider of your choice.`;
/**
 * Has no leading slash because it is joined to the build folder; the desktop entry adds one for
 * the installed path.
 */
const HOME = `usr/lib/${PRODUCT_SLUG}`;
const DOCUMENTS = `usr/share/doc/${PRODUCT_SLUG}`;

export interface DebianPackageNeeds {
  version: string;
  /** What the program brings along; it is moved into the package. */
  tree: string;
  /** Packages of the libraries that it expects. */
  libraries: readonly string[];
  /** Where the finished file goes. */
  folder: string;
}

const ask = (program: string, ...args: string[]) => execFileSync(program, args, { encoding: 'utf8' }).trim();

/** Answers the file. */
export function buildDebianPackage({ version, tree, libraries, folder }: DebianPackageNeeds): string {
  const root = join(folder, 'debian');
  rmSync(root, { recursive: true, force: true });
  // Makes the parent folders and answers the full path, so that callers can write, copy, link or
  // move straight to it.
  const place = (path: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    return join(root, path);
  };
  const put = (path: string, content: string | Uint8Array) => writeFileSync(place(path), content);

  // A rename works only within one file system, so the tree and the folder have to share one.
  renameSync(tree, place(HOME));
  for (const [size, ending] of [
    ['256x256', 'png'],
    ['scalable', 'svg'],
  ])
    cpSync(
      join(root, HOME, `resources/assets/icon.${ending}`),
      place(`usr/share/icons/hicolor/${size}/apps/${PRODUCT_SLUG}.${ending}`),
    );
  const entry = buildApplicationEntry([`/${HOME}/${PRODUCT_SLUG}`], PRODUCT_SLUG);
  put(`usr/share/applications/${APPLICATION_ID}.desktop`, entry);
  // The target counts from usr/bin, so the link holds once installed, though not from the
  // checkout. The launcher resolves it to find its script beside the real file.
  symlinkSync(`../lib/${PRODUCT_SLUG}/resources/cli/${PRODUCT_SLUG}`, place(`usr/bin/${PRODUCT_SLUG}`));

  const maintainer = process.env.ORVANE_MAINTAINER ?? 'Orvane <packages@orvane.invalid>';
  // The changelog format is strict: two spaces stand before each change and between the maintainer
  // and the date, which has to be in the form that date -R prints.
  put(
    `${DOCUMENTS}/changelog.gz`,
    gzipSync(
      `${PRODUCT_SLUG} (${version}) stable; urgency=medium\n\n  * Release ${version}.\n\n -- ${maintainer}  ${ask('date', '-R')}\n`,
      { level: 9 },
    ),
  );
  const own = join(import.meta.dirname, 'debian');
  cpSync(join(own, 'copyright'), place(`${DOCUMENTS}/copyright`));
  cpSync(join(own, 'lintian-overrides'), place(`usr/share/lintian/overrides/${PRODUCT_SLUG}`));
  cpSync(join(own, 'apparmor-profile'), place(`usr/share/${PRODUCT_SLUG}/apparmor-profile`));
  // dpkg runs these itself, so they must be executable whatever modes the checkout has.
  for (const script of ['postinst', 'prerm', 'postrm']) {
    cpSync(join(own, script), place(`DEBIAN/${script}`));
    chmodSync(join(root, 'DEBIAN', script), 0o755);
  }

  const architecture = ask('dpkg', '--print-architecture');
  // The answer looks like "glibc 2.36", of which 2.36 is kept. The package thus asks for at least
  // the C library of the machine that builds it, and libc6 is taken out of the libraries below so
  // that it isn't listed twice.
  const oldestSystem = ask('getconf', 'GNU_LIBC_VERSION').split(' ')[1];
  put(
    'DEBIAN/control',
    `Package: ${PRODUCT_SLUG}
Version: ${version}
Architecture: ${architecture}
Maintainer: ${maintainer}
Installed-Size: ${ask('du', '-sk', root).split('\t')[0]}
Depends: ${[`libc6 (>= ${oldestSystem})`, ...libraries.filter((name) => name !== 'libc6'), ...PROGRAMS].join(', ')}
Recommends: ${RECOMMENDED}
Suggests: ${SUGGESTED}
Section: sound
Priority: optional
Description: ${DESCRIPTION}
`,
  );
  // The capital X gives the right to execute only to folders and to files that somebody may
  // execute already, so plain data stays plain.
  execFileSync('chmod', ['-R', 'u+rwX,go+rX,go-w', root]);
  // Where users may not do so themselves, the browser can lock its pages in only through this one
  chmodSync(join(root, HOME, 'chromium/chrome-sandbox'), 0o4755);
  const file = join(folder, `${PRODUCT_SLUG}_${version}_${architecture}.deb`);
  // Tests want it soon, users small
  const compression = process.env.SERVER_BUILD === 'quick' ? ['-Zzstd', '-z1'] : ['-Zxz'];
  // Files belong to root in the package whoever builds it, which the sandbox's setuid bit needs to
  // have its effect.
  execFileSync('dpkg-deb', ['--root-owner-group', ...compression, '--build', root, file]);
  return file;
}
