import type { Environment } from '../../shared/brand.ts';
import type { Hub } from '../core/hub/hub.ts';
import { proxyFetch } from '../core/network/proxyFetch.ts';
import type { SidecarRegistry } from '../core/processes/sidecarRegistry.ts';
import { registerInferenceChannels } from './inference/inferenceChannels.ts';
import { LocalInference, type LocalInferenceNeeds } from './inference/localInference.ts';
import { watchChats } from './inference/watchChats.ts';
import { type ModelChannelNeeds, registerModelChannels } from './models/modelChannels.ts';
import { ModelManager, type ModelManagerNeeds } from './models/modelManager.ts';
import { LocalEmbeddings, type LocalEmbeddingsNeeds } from './search/localEmbeddings.ts';
import { QdrantManager, type QdrantNeeds } from './search/qdrantManager.ts';
import { VectorIndex } from './search/vectorIndex.ts';
import { findLlamaPrograms } from './server/llamaPrograms.ts';
import { LlamaServerManager, type LlamaServerNeeds } from './server/llamaServer.ts';
import { type ProgramChannelNeeds, registerProgramChannels } from './server/programChannels.ts';

export interface LlmNeeds
  extends ModelManagerNeeds,
    LocalEmbeddingsNeeds,
    QdrantNeeds,
    Omit<LlamaServerNeeds, 'findPrograms'>,
    Omit<ModelChannelNeeds, 'models'>,
    Omit<ProgramChannelNeeds, 'server'>,
    Pick<LocalInferenceNeeds, 'totalMemoryBytes'> {
  hub: Hub;
  sidecars: SidecarRegistry;
}

/** The server holds one model, so the clean-up's, which every dictation needs, goes before the assistant's. */
function modelsToPrewarm(settings: Environment): string[] {
  const cleanup =
    (settings.CLEANUP_PROVIDER || settings.REASONING_PROVIDER) === 'local' &&
    (settings.LOCAL_CLEANUP_MODEL || settings.LOCAL_REASONING_MODEL);
  const agent = settings.DICTATION_AGENT_PROVIDER === 'local' && settings.LOCAL_DICTATION_AGENT_MODEL;
  return [cleanup, agent].flatMap((id) => id || []);
}

/** Builds local language models and search by meaning. No process runs before it is needed. */
export function createLlm(needs: LlmNeeds) {
  const { hub, sidecars, logger } = needs;
  const models = new ModelManager(needs);
  const server = new LlamaServerManager({
    ...needs,
    findPrograms: () => findLlamaPrograms(needs.vulkanPack),
  });
  const inference = new LocalInference({ ...needs, models, server });
  const embeddings = new LocalEmbeddings(needs);
  const vectorServer = new QdrantManager(needs);
  sidecars.register('llama', () => server.shutDown());
  sidecars.register('qdrant', () => vectorServer.stop());
  registerModelChannels(hub, { ...needs, models });
  registerInferenceChannels(hub, { inference, models, server, logger });
  registerProgramChannels(hub, { ...needs, server });
  return {
    models,
    inference,
    /** For the windows' requests to providers, of which the local server is one. */
    fetch: watchChats(inference, proxyFetch),
    vectors: new VectorIndex({ server: vectorServer, embeddings, logger }),
    /** Loads the model that dictation needs, and fetches the one that search needs. */
    async start(): Promise<void> {
      void embeddings.downloadModel();
      for (const id of modelsToPrewarm(process.env)) if (await inference.prewarmServer(id)) return;
    },
    /** Lets go of every file, for good. */
    async shutDown(): Promise<void> {
      embeddings.cancelDownload();
      await Promise.all([server.shutDown(), vectorServer.stop()]);
    },
  };
}
