import { findSwayWindow } from '../../target/swayWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { WlrootsKeys } from './wlrootsKeys.ts';

/** It tells which window is in front, a native one too. */
export class SwayKeys extends WlrootsKeys {
  override async findTarget(): Promise<LinuxPasteTarget> {
    const window = await findSwayWindow(this.programs);
    return { ...describeTarget(window, { isWayland: true }), isNobody: window.isNobody === true };
  }
}
