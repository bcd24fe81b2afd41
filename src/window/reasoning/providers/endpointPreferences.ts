import { attempt } from '../../../shared/attempt.ts';
import { buildApiUrl, PUBLIC_OPENAI_BASE } from '../../../shared/config/apiEndpoints.ts';
import { fieldsOf, parseJson, recordsOf } from '../../../shared/looseJson.ts';
import type { ProviderContext } from './adapter.ts';

export type EndpointType = 'responses' | 'chat';

const STORAGE_KEY = 'openAiEndpointPreference';
const PROBE_MS = 2000;

/** Which of OpenAI's two interfaces each server speaks. What is learnt holds for all windows and later starts. */
export class EndpointPreferences {
  readonly #context: ProviderContext;
  readonly #probed = new Set<string>();

  constructor(context: ProviderContext) {
    this.#context = context;
  }

  /** In the order to try them. */
  async candidates(baseUrl: string): Promise<EndpointType[]> {
    if (baseUrl === PUBLIC_OPENAI_BASE) return ['responses', 'chat'];
    if (!this.#stored()[baseUrl] && !this.#probed.has(baseUrl)) await this.#detectLlamaServer(baseUrl);
    return this.#stored()[baseUrl] === 'chat' ? ['chat'] : ['responses', 'chat'];
  }

  /** Not for OpenAI itself, which speaks both and answers as a missing page does when a model is gone. */
  remember(baseUrl: string, type: EndpointType): void {
    const stored = this.#stored();
    if (baseUrl === PUBLIC_OPENAI_BASE || stored[baseUrl] === type) return;
    attempt(
      () => this.#context.storage.setItem(STORAGE_KEY, JSON.stringify({ ...stored, [baseUrl]: type })),
      undefined,
    );
  }

  #stored() {
    return fieldsOf(parseJson(this.#context.storage.getItem(STORAGE_KEY) ?? ''));
  }

  /** It answers both, but only its chat completions can switch thinking off. */
  async #detectLlamaServer(baseUrl: string): Promise<void> {
    const list: unknown = await this.#context
      .fetch(buildApiUrl(baseUrl, '/models'), { signal: AbortSignal.timeout(PROBE_MS) })
      .then((response) => response.json())
      .catch(() => null);
    this.#probed.add(baseUrl);
    if (recordsOf(fieldsOf(list).data)[0]?.owned_by !== 'llamacpp') return;
    this.#context.log('LLAMACPP_DETECTED_VIA_MODELS', { baseUrl });
    this.remember(baseUrl, 'chat');
  }
}
