import type { TypingPermission } from '../../../shared/bridge/textInsertion.ts';
import type { LentKeyboard } from '../remoteKeyboard/remoteKeyboard.ts';

/** The keyboard of a desktop whose user has agreed, or agrees when he is asked. */
export class FakeKeyboard implements LentKeyboard {
  state: TypingPermission = 'granted';
  remembers = true;
  readonly pressed: string[] = [];

  permission = async () => this.state;
  isRemembered = async () => this.remembers;
  press = async (chord: string) => {
    this.state = 'granted';
    this.pressed.push(chord);
    return 'insert' as const;
  };
}
