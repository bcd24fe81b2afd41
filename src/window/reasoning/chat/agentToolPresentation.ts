/** The line that tells which tool the assistant uses turns through these. */
export const AGENT_TOOL_ACTIVITY_VERB_KEYS = [
  'assistant.toolActivity.verbs.invoking',
  'assistant.toolActivity.verbs.calling',
  'assistant.toolActivity.verbs.using',
] as const;
export const AGENT_TOOL_NAME_FALLBACK_KEY = 'assistant.toolActivity.toolFallback';
export const AGENT_TOOL_ACTIVITY_ROTATION_MS = 1400;
/** Outlasts the panel's entrance and one change of the verb. */
const AGENT_TOOL_ACTIVITY_MIN_VISIBLE_MS = 2400;

/** Keeps a tool's name in sight long enough to be read, however quick the tool was. */
export class ToolActivity {
  readonly #show: (toolName: string) => void;
  #startedAt = Number.NEGATIVE_INFINITY;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(show: (toolName: string) => void) {
    this.#show = show;
  }

  begin(toolName: string): void {
    clearTimeout(this.#timer);
    this.#startedAt = performance.now();
    this.#show(toolName);
  }

  release(): void {
    clearTimeout(this.#timer);
    const remaining = this.#startedAt + AGENT_TOOL_ACTIVITY_MIN_VISIBLE_MS - performance.now();
    if (remaining > 0) this.#timer = setTimeout(() => this.clear(), remaining);
    else this.clear();
  }

  clear(): void {
    clearTimeout(this.#timer);
    this.#startedAt = Number.NEGATIVE_INFINITY;
    this.#show('');
  }
}
