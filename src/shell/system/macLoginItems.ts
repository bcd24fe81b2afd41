/*
 * Starts a command at login by means of a property list in the user's LaunchAgents folder. The
 * file is the only state: write creates or removes it, and read compares it with what write would
 * put there now, then asks launchctl whether the user has switched the agent off.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../shared/attempt.ts';
import type { Environment } from '../../shared/brand.ts';
import type { LoginItems } from '../index.ts';
import type { SystemTools } from './systemTools.ts';

interface Entry {
  applicationId: string;
  tools: SystemTools;
  home: string;
  env: Environment;
}

/**
 * Marks that XML would take for its own become numbers: "R&D" turns into "R&#38;D".
 */
const xmlText = (text: string) =>
  `<string>${text.replace(/[&<>]/g, (mark) => `&#${mark.charCodeAt(0)};`)}</string>`;

const launchAgent = (label: string, command: readonly string[]) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key>${xmlText(label)}
<key>ProgramArguments</key><array>${command.map(xmlText).join('')}</array>
<key>RunAtLoad</key><true/>
<key>AbandonProcessGroup</key><true/>
</dict></plist>
`;

/** A launch agent of the user's, which the system lists among the login items. */
export function macLoginItems(
  { applicationId, tools, home, env }: Entry,
  command: readonly string[],
): LoginItems {
  const path = join(home, 'Library', 'LaunchAgents', `${applicationId}.plist`);
  const contentOf = (args: readonly string[]) => launchAgent(applicationId, [...command, ...args]);
  // When launchctl fails, the answer is null and the agent counts as not switched off.
  const isSwitchedOff = () =>
    tools
      .ask('/bin/launchctl', ['print-disabled', `gui/${process.getuid?.()}`])
      ?.includes(`"${applicationId}" => disabled`) === true;
  return {
    read(args) {
      // The whole content must match, so an agent with another path or other arguments counts as
      // not registered. A file that cannot be read gives an empty text, which never matches.
      const registered = attempt(() => readFileSync(path, 'utf8'), '') === contentOf(args);
      // The system names the agent to the program that it starts
      const openedAtLogin = env.XPC_SERVICE_NAME === applicationId;
      return { registered, requiresApproval: registered && isSwitchedOff(), openedAtLogin };
    },
    write(enabled, args) {
      // With force, removing an agent that was never written is no failure.
      if (!enabled) return rmSync(path, { force: true });
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, contentOf(args));
    },
  };
}
