import type { MicOwnership } from '../microphone/audioActivityDetector.ts';
import type { CurrentUse } from '../microphone/callUses.ts';
import type { MicrophoneHold } from '../recordedCall.ts';

/** Numbers stand for the programs that hold it; their decimals for what a program holds it for. */
export type Hold = MicOwnership | number[];

/** Answers what is known of a microphone that is held so from that second on. */
export function playMicrophone(): (hold: Hold, second: number) => MicrophoneHold {
  let uses: CurrentUse[] = [];
  return (hold, second) => {
    const ids = Array.isArray(hold) ? hold : hold === 'held' ? [7] : [];
    const begun = (id: number) => ({ id, program: Math.floor(id), since: second * 1000 });
    uses = ids.map((id) => uses.find((use) => use.id === id) ?? begun(id));
    return { ownership: Array.isArray(hold) ? 'held' : hold, uses };
  };
}
