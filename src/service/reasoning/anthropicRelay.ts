/*
 * Asks Anthropic for one complete reply and turns every outcome into a result record. The stored
 * key is read for each call, the shared helpers build the request and take the text out of the
 * reply, and a single catch gathers the failures, from a missing key to a reply that cannot be
 * used. What the window learns about a refusal by the API is collected on the way to that catch.
 */
import type { AnthropicReasoningResult, ReasoningConfig } from '../../shared/bridge/reasoningRecords.ts';
import { codedError } from '../../shared/codedError.ts';
import type { Logger } from '../../shared/logger.ts';
import { fieldsOf, textOf } from '../../shared/looseJson.ts';
import {
  ANTHROPIC_MESSAGES_URL,
  anthropicApiError,
  anthropicHeaders,
  buildAnthropicMessagesRequest,
} from '../../shared/reasoning/anthropicRequest.ts';
import { extractAnthropicText, finishAnthropicReply } from '../../shared/reasoning/anthropicResponse.ts';
import { failureTextOf } from '../../shared/reasoning/replyErrors.ts';
import type { Providers } from '../providers/createProviders.ts';

interface RelayNeeds {
  providers: { keys: Pick<Providers['keys'], 'read'>; fetch: Providers['fetch'] };
  logger: Logger;
}

interface AnthropicRequest {
  text: string;
  model: string;
  config: ReasoningConfig;
}

/** One whole reply, asked for with the stored key. A failure is an answer too, so that its details reach the window. */
export async function relayToAnthropic(
  { text, model, config }: AnthropicRequest,
  { providers, logger }: RelayNeeds,
): Promise<AnthropicReasoningResult> {
  // Declared outside the `try` so that the catch can see it. It stays empty unless the API itself
  // answered with an error.
  let refusal: Pick<AnthropicReasoningResult, 'status' | 'errorType'> = {};
  try {
    const key = await providers.keys.read('anthropic');
    // Has a code, unlike the missing model below, so that this case can be recognised without
    // reading the text.
    if (!key) throw codedError('Anthropic API key not configured', { code: 'API_KEY_MISSING' });
    if (!model) throw new Error('No model specified for Anthropic API call');
    const response = await providers.fetch(ANTHROPIC_MESSAGES_URL, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...anthropicHeaders(key) },
      body: JSON.stringify(buildAnthropicMessagesRequest(text, model, config)),
    });
    // An error body that cannot be read counts as empty, so the status still gets reported. With a
    // 429, for example, the result carries status 429 beside the message.
    if (!response.ok) {
      const error = anthropicApiError(
        response.status,
        await response.text().catch(() => ''),
        response.statusText,
      );
      refusal = { status: error.status, errorType: error.errorType };
      throw error;
    }
    const reply = await response.json();
    const stopReason = textOf(fieldsOf(reply).stop_reason) || null;
    // Runs inside the `try`, so an error thrown while the text is extracted or finished is
    // answered like a failed request.
    return { success: true, text: finishAnthropicReply(extractAnthropicText(reply), stopReason, config) };
  } catch (failure) {
    const { message, ...translation } = failureTextOf(failure);
    logger.error('Anthropic reasoning error:', message);
    // `refusal` comes last, so the API's own status and error type win over fields of the same
    // name from the translation.
    return { success: false, error: message, ...translation, ...refusal };
  }
}
