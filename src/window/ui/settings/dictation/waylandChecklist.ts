/*
 * Builds the list of what pasting on Wayland needs, each entry with its state, whether it is
 * required and the steps to get it. The status decides the states, the required flags and which
 * udev steps are shown. Guides are looked up by the same id that names an entry's description, so
 * the two stay paired.
 */
import type { TFunction } from 'i18next';
import type { YdotoolStatus } from '../../../../shared/bridge/textInsertion.ts';
import { getLinuxPasteInstallCommands } from '../../../permissions/linuxPasteTools.ts';

export interface GuideStep {
  title: string;
  desc?: string;
  commands?: ReadonlyArray<{ label?: string; cmd: string }>;
}

/** One thing that pasting on Wayland needs, and how to get it. */
export interface WaylandRequirement {
  label: string;
  ok: boolean;
  required: boolean;
  desc: string;
  /**
   * Set only for the uinput entry, and only while that device is unavailable.
   */
  note?: string;
  steps: readonly GuideStep[];
}

/**
 * Reloading alone affects later device events; the trigger applies the rules to the uinput device
 * that already exists.
 */
const RELOAD_UDEV = 'sudo udevadm control --reload-rules && sudo udevadm trigger /dev/uinput';
/**
 * Written through `sudo tee`, since a plain redirect would open the file without root rights. The
 * single quotes keep the inner double quotes in the rule.
 */
const WRITE_UDEV_RULE = `echo 'KERNEL=="uinput", GROUP="input", MODE="0660", TAG+="uaccess"' | sudo tee /etc/udev/rules.d/70-uinput.rules`;
/**
 * The quoted EOF stops the shell from expanding anything in the text. The target folder has to
 * exist first, which is why the guide creates it one step earlier.
 */
const WRITE_SERVICE = `cat > ~/.config/systemd/user/ydotoold.service << 'EOF'
[Unit]
Description=ydotoold - ydotool daemon
After=graphical-session.target
PartOf=graphical-session.target

[Service]
ExecStart=/usr/bin/ydotoold
Restart=on-failure
RestartSec=1s

[Install]
WantedBy=graphical-session.target
EOF`;

/**
 * Turns bare commands into entries without a label.
 */
const run = (...commands: string[]) => commands.map((cmd) => ({ cmd }));

/**
 * The keys of the returned object are the ids that `item` accepts, so an entry without a guide
 * fails the type check.
 */
function guidesFor({ hasUdevRule }: YdotoolStatus, t: TFunction) {
  const guide = (key: string) => t(`settingsPage.general.waylandPaste.guide.${key}`);
  const step = (key: string, commands?: GuideStep['commands']): GuideStep => ({
    title: guide(`${key}Title`),
    commands,
  });
  // A step that also has a description; its key needs both a `Title` and a `Desc` text, while
  // `step` needs only the first.
  const explained = (key: string, commands?: GuideStep['commands']): GuideStep => ({
    ...step(key, commands),
    desc: guide(`${key}Desc`),
  });
  return {
    wtype: [
      explained('installWtype', getLinuxPasteInstallCommands(t, 'wtype')),
      step('verify', run('which wtype')),
    ],
    ydotool: [
      explained('installYdotool', getLinuxPasteInstallCommands(t, 'ydotool')),
      explained('verify', run('which ydotool')),
    ],
    ydotoold: [
      explained('installYdotoold', [
        { label: 'Ubuntu / Pop!_OS / Debian', cmd: 'sudo apt install ydotoold' },
        { label: 'Fedora', cmd: guide('included') },
        { label: 'Arch Linux', cmd: guide('included') },
      ]),
    ],
    uinput: hasUdevRule
      ? [explained('ruleFound', run(RELOAD_UDEV)), explained('reboot')]
      : [explained('createRule', run(WRITE_UDEV_RULE)), explained('reloadRules', run(RELOAD_UDEV))],
    inputGroup: [step('joinGroup', run('sudo usermod -aG input $USER')), explained('logIn')],
    service: [
      step('serviceFolder', run('mkdir -p ~/.config/systemd/user')),
      explained('serviceFile', run(WRITE_SERVICE)),
      step('enableService', run('systemctl --user daemon-reload && systemctl --user enable ydotoold')),
    ],
    daemon: [
      explained('startDaemon', [
        { cmd: 'systemctl --user enable ydotoold && systemctl --user start ydotoold' },
        { label: guide('archService'), cmd: 'systemctl --user enable --now ydotool.service' },
      ]),
      step('verifyDaemon', [
        { cmd: 'systemctl --user status ydotoold' },
        { label: 'Arch Linux', cmd: 'systemctl --user status ydotool.service' },
      ]),
    ],
    xclip: [
      step(
        'installXclip',
        run('sudo dnf install xclip  # Fedora', 'sudo apt install xclip  # Debian/Ubuntu'),
      ),
    ],
  };
}

/** A wlroots compositor needs wtype alone; every other one needs all that belongs to ydotool. */
export function buildWaylandChecklist(status: YdotoolStatus, t: TFunction): WaylandRequirement[] {
  const text = (key: string) => t(`settingsPage.general.waylandPaste.${key}`);
  const guides = guidesFor(status, t);
  // Unless told otherwise, an entry is required exactly when the compositor is not wlroots. On KDE
  // without wlroots that gives eight entries, seven of them required: all but wtype.
  const item = (
    id: keyof typeof guides,
    label: string,
    ok: boolean,
    required = !status.isWlroots,
  ): WaylandRequirement => ({
    label,
    ok,
    required,
    desc: text(`${id}Desc`),
    steps: guides[id],
  });
  // Tells a missing rule apart from one that is there but has not yet made the device usable.
  const ruleNote = text(status.hasUdevRule ? 'uinputRuleFound' : 'uinputRuleMissing');
  return [
    item('wtype', 'wtype', status.hasWtype, status.isWlroots),
    item('ydotool', 'ydotool', status.hasYdotool),
    item('ydotoold', 'ydotoold', status.hasYdotoold),
    { ...item('uinput', '/dev/uinput', status.hasUinput), note: status.hasUinput ? undefined : ruleNote },
    item('inputGroup', text('inputGroup'), status.hasGroup),
    item('service', text('service'), status.hasService),
    item('daemon', text('daemon'), status.daemonRunning),
    ...(status.isKde ? [item('xclip', 'xclip', status.hasXclip || status.hasXsel, true)] : []),
  ];
}
