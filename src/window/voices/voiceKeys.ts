export interface VoicesKeyPress {
  key: string;
  metaKey?: boolean;
  ctrlKey?: boolean;
  altKey?: boolean;
  /** It was pressed in a text field. */
  inText?: boolean;
  /** On a button, a link, a tick box, an option or a menu item. */
  onControl?: boolean;
  /** In the name picker, a dialog or a menu. */
  inPopover?: boolean;
}

type VoicesCommand =
  { type: 'confirm' } | { type: 'play'; index: number } | { type: 'stop' } | { type: 'move'; delta: number };

/** A command, and the places where its key means something else. */
type Binding = readonly [VoicesCommand, ...Array<'inText' | 'onControl'>];

const SPACE: Binding = [{ type: 'play', index: 0 }, 'inText', 'onControl'];
const NEXT: Binding = [{ type: 'move', delta: 1 }, 'inText'];
const PREVIOUS: Binding = [{ type: 'move', delta: -1 }, 'inText'];

const BINDINGS = new Map<string, Binding>([
  ['Enter', [{ type: 'confirm' }, 'onControl']],
  [' ', SPACE],
  ['Spacebar', SPACE],
  ['1', [{ type: 'play', index: 0 }, 'inText']],
  ['2', [{ type: 'play', index: 1 }, 'inText']],
  ['3', [{ type: 'play', index: 2 }, 'inText']],
  ['Escape', [{ type: 'stop' }]],
  ['ArrowDown', NEXT],
  ['j', NEXT],
  ['ArrowUp', PREVIOUS],
  ['k', PREVIOUS],
]);

export function commandForKey(press: VoicesKeyPress): VoicesCommand | null {
  const binding = BINDINGS.get(press.key);
  if (!binding || press.metaKey || press.ctrlKey || press.altKey || press.inPopover) return null;
  const [command, ...elsewhere] = binding;
  return elsewhere.some((place) => press[place]) ? null : command;
}
