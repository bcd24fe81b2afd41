/*
 * Connects the windows' calls about sherpa models to the manager that runs the server and to its
 * model store. Most calls are passed on as they are. Transcription adds logging and turns errors
 * into answers, and a download reports its progress to the control panel. Starting and stopping
 * the server also updates the start-up choice, so that the next start follows what last worked.
 */
import { parakeetMembers } from '../../../shared/bridge/localSpeech.ts';
import { getModelType } from '../../../shared/speech/parakeetModelInfo.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { downloadModel, type ModelDownloadNeeds } from '../modelDownloads.ts';
import { transcriptionFailure } from '../transcriptionFailure.ts';
import { whenLoaded } from '../whenLoaded.ts';
import type { ParakeetManager } from './parakeetManager.ts';

/**
 * Both values belong together: they are set after a successful start and both null after a stop.
 */
interface StartupChoice {
  LOCAL_TRANSCRIPTION_PROVIDER: string | null;
  PARAKEET_MODEL: string | null;
}

export interface ParakeetChannelNeeds extends ModelDownloadNeeds {
  parakeet: ParakeetManager;
  /** What the next start makes ready. */
  environment: { syncStartupEnv(choice: StartupChoice): void };
  controlPanel(): ShellWindow | null;
}

/** The sherpa models for the windows. */
export function registerParakeetChannels(hub: Hub, needs: ParakeetChannelNeeds): void {
  const { parakeet, environment, downloads, controlPanel, logger } = needs;
  const { models } = parakeet;

  hub.handle(parakeetMembers, {
    transcribeLocalParakeet: async (_window, audio, { model, language } = {}) => {
      logger.debug('transcribe-local-parakeet called', { bytes: audio?.byteLength, model, language }, 'stt');
      try {
        const result = await parakeet.transcribeLocalParakeet(audio, { model, language });
        // Takes the text out, so the log tells just whether there was one. The default '' covers
        // results that carry no text, such as failures.
        const { text, ...facts } = { text: '', ...result };
        logger.debug('Parakeet result', { ...facts, hasText: text !== '' }, 'stt');
        return result;
      } catch (failure) {
        logger.error('Local Parakeet transcription error', failure);
        // The window gets a failure as an answer. The download status goes along as a second
        // source for it.
        return transcriptionFailure(failure as Error, downloads);
      }
    },
    checkParakeetInstallation: () => parakeet.checkInstallation(),
    downloadParakeetModel: (_window, model) =>
      downloadModel(
        {
          engine: 'parakeet',
          model,
          run: (onProgress) => parakeet.downloadParakeetModel(model, onProgress),
          // The panel is looked up at each event, so one that opens during a download gets the
          // events from then on.
          tell: (event) =>
            whenLoaded(controlPanel(), (panel) => hub.push.to(panel, 'onParakeetDownloadProgress', event)),
        },
        needs,
      ),
    cancelParakeetDownload: () => models.cancelDownload(),
    checkParakeetModelStatus: (_window, model) => models.checkModelStatus(model),
    listParakeetModels: () => models.listModels(),
    deleteParakeetModel: (_window, model) => models.deleteModel(model),
    deleteAllParakeetModels: () => models.deleteAllModels(),
    getParakeetDiagnostics: () => parakeet.getDiagnostics(),
    parakeetServerStart: async (_window, model) => {
      // A server for another language than the next dictation's would have to start again.
      const start = await parakeet.startServer(model, process.env.DICTATION_LANGUAGE);
      // A model that cannot start would fail at every later start too.
      if (start.success) {
        // Two providers share this server. A model of the type cohere-transcribe is saved under
        // cohere, any other under nvidia.
        environment.syncStartupEnv({
          LOCAL_TRANSCRIPTION_PROVIDER: getModelType(model) === 'cohere-transcribe' ? 'cohere' : 'nvidia',
          PARAKEET_MODEL: model,
        });
      }
      // Passed on unchanged, so that the window also learns the reason of a failed start.
      return start;
    },
    parakeetServerStop: async () => {
      // The server is stopped first, so if that throws, the saved choice stays as it was.
      await parakeet.stopServer();
      environment.syncStartupEnv({ LOCAL_TRANSCRIPTION_PROVIDER: null, PARAKEET_MODEL: null });
    },
    parakeetServerStatus: () => parakeet.getServerStatus(),
  });
}
