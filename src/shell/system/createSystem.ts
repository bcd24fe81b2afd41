/*
 * Chooses by platform what the shell can ask of the operating system. macOS gets the answers of
 * macSystem, Windows the unguarded ones, and both get login items of their own kind; any other
 * platform gets the unguarded answers alone. Tools, home folder and environment default to those
 * of this process.
 */
import { homedir } from 'node:os';
import type { Environment } from '../../shared/brand.ts';
import type { OperatingSystem } from '../index.ts';
import { macLoginItems } from './macLoginItems.ts';
import { macSystem } from './macSystem.ts';
import { type SystemTools, systemTools } from './systemTools.ts';
import { windowsLoginItems } from './windowsLoginItems.ts';

export interface SystemNeeds {
  platform: NodeJS.Platform;
  applicationId: string;
  /** The process whose windows the user sees. */
  windowsPid: number;
  tools?: SystemTools;
  home?: string;
  env?: Environment;
}

/**
 * Grants everything without running a program. It has no loginItemsOf, so a caller has to reckon
 * with that being undefined.
 */
const UNGUARDED: OperatingSystem = {
  isAccessibilityTrusted: () => true,
  readAccess: () => 'granted',
  askForMicrophone: async () => true,
  setDockIcon: () => undefined,
};

export function createSystem(needs: SystemNeeds): OperatingSystem {
  const {
    platform,
    applicationId,
    windowsPid,
    tools = systemTools,
    home = homedir(),
    env = process.env,
  } = needs;
  const entry = { applicationId, tools, home, env };
  if (platform === 'darwin') {
    return {
      ...macSystem(tools, { applicationId, windowsPid }),
      loginItemsOf: (command) => macLoginItems(entry, command),
    };
  }
  // The spread makes a new object, so the shared UNGUARDED gains no login items.
  if (platform === 'win32') {
    return { ...UNGUARDED, loginItemsOf: (command) => windowsLoginItems(entry, command) };
  }
  return UNGUARDED;
}
