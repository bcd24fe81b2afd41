import { bridge } from './bridge/index.ts';

export const isMac = (): boolean => bridge.getPlatform() === 'darwin';

/** Texts that name the user's machine come in pairs. */
export const forMachine = <Text>(onMac: Text, elsewhere: Text): Text => (isMac() ? onMac : elsewhere);
