import { PieceJoiner } from '../../src/shared/bridge/pieces.ts';
import { toServiceEvent } from '../../src/shared/bridge/port.ts';

/** A page sends a long recording in pieces, and whoever plays the service expects it whole. Answers what ends it. */
export function joinMessages(): () => void {
  const pieces = new PieceJoiner();
  const join = (event: Event) => {
    const { detail } = event as CustomEvent<string>;
    const whole = pieces.add(detail);
    if (whole === detail) return;
    event.stopImmediatePropagation();
    if (whole !== null) document.dispatchEvent(new CustomEvent(toServiceEvent, { detail: whole }));
  };
  document.addEventListener(toServiceEvent, join);
  return () => document.removeEventListener(toServiceEvent, join);
}
