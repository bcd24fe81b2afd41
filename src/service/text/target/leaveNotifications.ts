import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { RemoteKeyboard } from '../remoteKeyboard/remoteKeyboard.ts';
import { findAccessibleProgram } from './accessibleProgram.ts';
import { processName } from './processName.ts';

interface LeaveNeeds {
  programs: Pick<OutsidePrograms, 'run' | 'helper'>;
  keyboard: Pick<RemoteKeyboard, 'permission' | 'press'>;
}

/**
 * GNOME's list of notifications stays open when one of them is answered by keys, and no program gets any key until it is
 * closed.
 */
export async function leaveNotifications({ programs, keyboard }: LeaveNeeds): Promise<void> {
  if ((await keyboard.permission()) !== 'granted') return;
  const inFront = await findAccessibleProgram(programs);
  // Nobody is in front when the list has lost its focus together with the answered one
  const name = inFront && (await processName(inFront));
  if (name === null || name === 'gnome-shell') await keyboard.press('escape');
}
