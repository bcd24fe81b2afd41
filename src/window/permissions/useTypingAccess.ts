import type { TypingPermission } from '../../shared/bridge/textInsertion.ts';
import { bridge } from '../bridge/index.ts';
import { useCheckedAccess } from './useCheckedAccess.ts';

const EXPLANATIONS: Record<TypingPermission, string> = {
  unavailable: 'typingPermission.question',
  unasked: 'typingPermission.question',
  refused: 'typingPermission.refused',
  granted: 'typingPermission.granted',
};

/** Whether the desktop lets Orvane type into other programs. Only some desktops ask their user about it. */
export function useTypingAccess() {
  const { access, isChecking, request } = useCheckedAccess(bridge.checkTypingAccess);
  return {
    isKnown: access !== null,
    isChecking,
    isGranted: access?.permission === 'granted',
    /** What to say of it, by its name among the translations. */
    explanation: EXPLANATIONS[access?.permission ?? 'unasked'],
    /** Null where there is nothing to ask. */
    askedBy: (access?.permission !== 'unavailable' && access?.askedBy) || null,
    request: () => request(bridge.requestTypingAccess),
  };
}
