import { bridge } from '../bridge/index.ts';
import { useCheckedAccess } from './useCheckedAccess.ts';

/** Whether the desktop lets Orvane type into other programs. Only some desktops ask their user about it. */
export function useTypingAccess() {
  const { access, isChecking, request } = useCheckedAccess(bridge.checkTypingAccess);
  return {
    isKnown: access !== null,
    isChecking,
    isGranted: access?.permission === 'granted',
    isRefused: access?.permission === 'refused',
    /** Null where there is nothing to ask. */
    askedBy: (access?.permission !== 'unavailable' && access?.askedBy) || null,
    request: () => request(bridge.requestTypingAccess),
  };
}
