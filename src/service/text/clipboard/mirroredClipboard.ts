import { type ClipboardVisitor, untilAtRest } from '../../../shell/index.ts';
import { type PasteTarget, processOf } from '../target/pasteTarget.ts';
import { ShellClipboard } from './shellClipboard.ts';

/** Where the desktop hands what X11 programs copy to native ones. */
export class MirroredClipboard extends ShellClipboard {
  /** It offers what it keeps itself. */
  override async isAbandoned(): Promise<false> {
    return false;
  }

  /** No native program can be asked whether it is busy, but it can be seen at work. */
  override async untilAnswered(target: PasteTarget, limitMs: number): Promise<void> {
    const program = processOf(target);
    if (program === null) await super.untilAnswered(target, limitMs);
    else await untilAtRest(program, limitMs);
  }

  protected override async isFrom(
    target: PasteTarget | null,
    visitor: ClipboardVisitor,
  ): Promise<boolean | null> {
    return visitor.isDesktop || super.isFrom(target, visitor);
  }
}
