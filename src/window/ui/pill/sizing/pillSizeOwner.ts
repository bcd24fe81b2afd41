import { delay } from '../../../../shared/async/delay.ts';
import type { PillSizeKey } from '../../../../shared/windows/windowSizes.ts';
import { createPillVisibilityHandoff } from './pillVisibilityHandoff.ts';
import { resolveMainWindowSizeKey, SIZE_RANK } from './windowSizeKey.ts';

export interface SizeOwnerFacts {
  dictationErrorActionCount: number;
  toastCount: number;
  isCommandMenuOpen: boolean;
  isCompactPill: boolean;
  isDictationActive: boolean;
  /** The assistant or the live transcript is open or still on screen: it sizes the window itself. */
  panelOwnsWindow: boolean;
}

interface SizeOwnerNeeds {
  requestMainWindowSize(sizeKey: PillSizeKey): Promise<unknown>;
  hideWindow(): Promise<unknown>;
  autoHides(): boolean;
  onDictationErrorHandoff(active: boolean): void;
  onPanelReturn(active: boolean): void;
}

/** A state that comes back sooner costs no resize at all. */
const SHRINK_DELAY_MS = 340;
/** The pill fades out in 150 ms; the rest is a couple of frames. These two change together. */
export const PILL_FADE_MS = 150;
const PANEL_RETURN_FADE_MS = 180;

const isErrorSize = (sizeKey: PillSizeKey | null) => sizeKey?.startsWith('DICTATION_ERROR') ?? false;

/** The only one that sizes the window of the pill, as long as no panel is open. */
export class PillSizeOwner {
  readonly #needs: SizeOwnerNeeds;
  readonly #errorHandoff;
  readonly #panelReturn;
  #facts: SizeOwnerFacts | null = null;
  #lastTarget: PillSizeKey | null = null;
  #isReservedByPanel = false;
  #shrink: ReturnType<typeof setTimeout> | undefined;

  constructor(needs: SizeOwnerNeeds) {
    this.#needs = needs;
    this.#errorHandoff = createPillVisibilityHandoff({
      onSuppressedChange: needs.onDictationErrorHandoff,
      hideWindow: needs.hideWindow,
      // The card also goes because the next dictation has begun, and that one must be seen
      shouldAutoHide: () => needs.autoHides() && !this.#facts?.isDictationActive,
    });
    this.#panelReturn = createPillVisibilityHandoff({ onSuppressedChange: needs.onPanelReturn });
  }

  /** Called with every change of the pill; it acts only when the wanted size changes. */
  follow(facts: SizeOwnerFacts): void {
    const errorsBefore = this.#facts?.dictationErrorActionCount ?? 0;
    this.#facts = facts;
    if (facts.dictationErrorActionCount > errorsBefore) this.#errorHandoff.suppress();
    if (facts.panelOwnsWindow) this.#yieldToPanel(errorsBefore);
    else this.#resizeTo(facts);
  }

  dispose(): void {
    clearTimeout(this.#shrink);
    this.#errorHandoff.dispose();
    this.#panelReturn.dispose();
  }

  /** The panel holds the pill, which therefore has to be seen; its window stands already. */
  #yieldToPanel(errorsBefore: number): void {
    const takesOver = !this.#isReservedByPanel;
    const errorIsGone = !this.#facts?.dictationErrorActionCount && (takesOver || errorsBefore > 0);
    this.#isReservedByPanel = true;
    clearTimeout(this.#shrink);
    for (const [handoff, isDue] of [
      [this.#panelReturn, takesOver],
      [this.#errorHandoff, errorIsGone],
    ] as const) {
      if (isDue && handoff.suppressed) void handoff.releaseAfter(async () => undefined);
    }
  }

  #resizeTo(facts: SizeOwnerFacts): void {
    const comesFromPanel = this.#isReservedByPanel;
    this.#isReservedByPanel = false;
    const before = this.#lastTarget;
    const target = resolveMainWindowSizeKey({
      panelOpen: false,
      menuOpen: facts.isCommandMenuOpen,
      toastCount: facts.toastCount,
      compactPill: facts.isCompactPill,
      dictationErrorActionCount: facts.dictationErrorActionCount,
    });
    this.#lastTarget = target;
    if (target === before && !comesFromPanel) return;

    clearTimeout(this.#shrink);
    if (isErrorSize(target)) this.#request(target);
    else if (isErrorSize(before)) void this.#errorHandoff.releaseAfter(() => this.#reachLastTarget());
    else if (comesFromPanel) void this.#returnFromPanel();
    else if (!before || SIZE_RANK[target] >= SIZE_RANK[before]) this.#request(target);
    else this.#shrink = setTimeout(() => this.#request(target), SHRINK_DELAY_MS);
  }

  async #returnFromPanel(): Promise<void> {
    this.#panelReturn.suppress();
    await delay(PANEL_RETURN_FADE_MS);
    if (!this.#isReservedByPanel) await this.#panelReturn.releaseAfter(() => this.#reachLastTarget());
  }

  /** A menu or a toast can change the wanted size while the window is still on its way. */
  async #reachLastTarget(): Promise<void> {
    let reached: PillSizeKey | null = null;
    while (this.#lastTarget && this.#lastTarget !== reached) {
      reached = this.#lastTarget;
      await this.#needs.requestMainWindowSize(reached);
      if (this.#facts?.dictationErrorActionCount) return;
    }
  }

  #request(sizeKey: PillSizeKey): void {
    this.#needs.requestMainWindowSize(sizeKey).catch(() => undefined);
  }
}
