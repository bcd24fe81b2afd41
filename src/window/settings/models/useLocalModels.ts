/*
 * Reads the language models from the bridge and keeps the list, its loading state, the last error
 * and the newest download event per model in React state. Downloading and deleting go through one
 * wrapper that reloads the list once the call has resolved. Progress arrives separately, through a
 * subscription that lasts as long as the component is mounted.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import type {
  LocalLLMDownloadProgressEvent,
  LocalLLMModelStatus,
} from '../../../shared/bridge/reasoningRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';

/** By the first word of their ids. */
function groupByProvider(models: readonly LocalLLMModelStatus[]) {
  const groups: Record<string, LocalLLMModelStatus[]> = {};
  for (const model of models) {
    // 'gemma-4-e4b-it-qat-q4_0' goes under 'gemma' and 'qwen3.5-4b-q4_k_m' under 'qwen3.5'; an id
    // that is empty or starts with a hyphen goes under 'other'.
    const provider = model.id.split('-', 1)[0] || 'other';
    groups[provider] = [...(groups[provider] ?? []), model];
  }
  return groups;
}

const isRuntimeAvailable = () => bridge.modelCheckRuntime().catch(() => false as const);

/** The language models of this machine, with what runs. */
export function useLocalModels() {
  const [models, setModels] = useState<readonly LocalLLMModelStatus[]>([]);
  const [isLoading, setIsLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [progress, setProgress] = useState<ReadonlyMap<string, LocalLLMDownloadProgressEvent>>(new Map());

  const load = useCallback(async () => {
    setIsLoading(true);
    setError(null);
    try {
      setModels(await bridge.modelGetAll());
    } catch (failure) {
      void logger.error('Failed to load models', { error: String(failure) }, 'models');
      setError('Failed to load models');
    }
    setIsLoading(false);
  }, []);

  useEffect(() => {
    void load();
    // The map is copied for each event, since React skips a state that is the same object. The
    // returned function serves as the effect's cleanup.
    return bridge.onModelDownloadProgress((_event, data) =>
      setProgress((known) => new Map(known).set(data.modelId, data)),
    );
  }, [load]);

  const actions = useMemo(() => {
    const thenLoad =
      (verb: string, act: (modelId: string) => Promise<unknown>) =>
      async (modelId: string): Promise<void> => {
        try {
          await act(modelId);
        } catch (failure) {
          // The failure is stored and also thrown on, so the caller learns of it. The reload is
          // skipped, which would have cleared this message.
          setError(`Failed to ${verb} model: ${(failure as Error).message}`);
          throw failure;
        }
        await load();
      };
    return {
      downloadModel: thenLoad('download', bridge.modelDownload),
      deleteModel: thenLoad('delete', bridge.modelDelete),
    };
  }, [load]);

  return {
    models,
    modelsByProvider: useMemo(() => groupByProvider(models), [models]),
    isLoading,
    error,
    ...actions,
    getModelProgress: (modelId: string) => progress.get(modelId),
    isRuntimeAvailable,
  };
}
