import type { TypingPermission } from '../../../shared/bridge/textInsertion.ts';
import type { LentKeyboard } from '../remoteKeyboard/remoteKeyboard.ts';

/** The keyboard of a desktop whose user has agreed, or agrees when he is asked. */
export class FakeKeyboard implements LentKeyboard {
  state: TypingPermission = 'granted';
  readonly pressed: string[] = [];

  permission = async () => this.state;
  press = async (chord: string) => {
    this.state = 'granted';
    this.pressed.push(chord);
  };
}
