/*
 * Connects the windows' requests for local reasoning and for the llama server to the objects that
 * do the work. Most failures are turned into a result by `toModelFailure`, so a window gets an
 * answer to read instead of a rejected call. Streamed requests also share a map from request id to
 * abort controller, through which a separate stop request reaches a running answer.
 */
import { isAbortError } from '../../../shared/async/abortError.ts';
import { only } from '../../../shared/bridge/member.ts';
import { llamaServerMembers, localModelMembers, reasoningMembers } from '../../../shared/bridge/reasoning.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toModelFailure } from '../modelError.ts';
import type { ModelManager } from '../models/modelManager.ts';
import type { LlamaServerManager } from '../server/llamaServer.ts';
import type { LocalInference } from './localInference.ts';
import { LocalReasoningService } from './localReasoningService.ts';

interface InferenceChannelNeeds {
  inference: LocalInference;
  models: ModelManager;
  server: LlamaServerManager;
  logger: Logger;
}

/**
 * Picks by name the members that are handled here.
 */
const members = {
  ...only(localModelMembers, 'modelCheckRuntime'),
  ...only(llamaServerMembers, 'llamaServerStart', 'llamaServerStop', 'llamaServerStatus', 'llamaGpuReset'),
  ...only(
    reasoningMembers,
    'processLocalReasoning',
    'processLocalReasoningStream',
    'abortLocalReasoningStream',
    'readAheadLocalReasoning',
    'checkLocalReasoningAvailable',
  ),
};

const succeeded = () => ({ success: true });

/** Requests to a local model, and the server that runs them. */
export function registerInferenceChannels(hub: Hub, needs: InferenceChannelNeeds): void {
  const { inference, server } = needs;
  const reasoning = new LocalReasoningService(needs);
  // An entry lives as long as its stream. The stop handler sees nothing but the id, so this map is
  // its only way to the signal.
  const streams = new Map<string, AbortController>();

  hub.handle(members, {
    processLocalReasoning: (_window, text, modelId, _agentName, config) =>
      reasoning
        .processText(text, modelId, config ?? {})
        .then((text) => ({ success: true, text }), toModelFailure),
    processLocalReasoningStream: async (window, requestId, text, modelId, _agentName, config) => {
      const stopping = new AbortController();
      // A second request under this id is refused as busy, and must not take the Stop from the first.
      if (!streams.has(requestId)) streams.set(requestId, stopping);
      // Each piece goes only to the window that asked, with its request id so that the window can
      // tell its streams apart.
      const onDelta = (text: string) =>
        hub.push.to(window, 'onLocalReasoningStreamChunk', { requestId, text });
      try {
        const streaming = { onDelta, signal: stopping.signal };
        // The full text is returned as well at the end, besides the pieces already pushed.
        return { success: true, text: await reasoning.processText(text, modelId, config ?? {}, streaming) };
      } catch (failure) {
        // `aborted` lets the window tell an answer that was stopped from one that failed.
        return { ...toModelFailure(failure), aborted: isAbortError(failure) };
      } finally {
        // Runs after success, failure and abort alike. The comparison matters for a refused second
        // request: it ends at once, and without the check it would remove the first one's
        // controller and leave that stream beyond stopping.
        if (streams.get(requestId) === stopping) streams.delete(requestId);
      }
    },
    // An id that is unknown or already finished does nothing.
    abortLocalReasoningStream: (_window, requestId) => streams.get(requestId)?.abort(),
    readAheadLocalReasoning: (_window, modelId, begin) => reasoning.readAhead(modelId, begin),
    checkLocalReasoningAvailable: () => reasoning.isAvailable(),
    modelCheckRuntime: () => {
      try {
        // Called for its throw: returning at all means that the runtime is there.
        inference.ensureLlamaCpp();
        return { available: true };
      } catch (failure) {
        // The failure's `success` is passed on under the name `available`, and the remaining
        // fields give the reason.
        const { success: available, ...reason } = toModelFailure(failure);
        return { available, ...reason };
      }
    },
    // Answers with the port once the server has started.
    llamaServerStart: (_window, modelId) =>
      inference.startServer(modelId).then((port) => ({ success: true, port }), toModelFailure),
    // One job has left the local model; another may be in the middle of an answer
    llamaServerStop: () => inference.stopServerUnlessInUse().then(succeeded, toModelFailure),
    llamaServerStatus: () => server.getStatus(),
    llamaGpuReset: () => inference.restartServer().then(succeeded, toModelFailure),
  });
}
