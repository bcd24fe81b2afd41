/*
 * Puts platform, program and download checks in front of a store of local speech models and the
 * server manager that runs them. At startup it clears stale downloads, logs what is present and
 * starts the server for the configured model unless something rules that out. A recording passes
 * the checks, becomes bytes, goes to the server manager for conversion, cutting and decoding, and
 * comes back as a result record. Store and server manager share one set of models, so both judge
 * by the same rules whether a model is downloaded. Some refusals are returned as values and others
 * are thrown, depending on the method.
 */
import type {
  ParakeetCheckResult,
  ParakeetDiagnosticsResult,
  ParakeetModelResult,
  ParakeetServerStatus,
} from '../../../shared/bridge/localSpeechRecords.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { ParakeetModelInfo } from '../../../shared/config/modelRegistry/modelEntries.ts';
import type { Platform } from '../../../shared/platform.ts';
import {
  assertParakeetSupported,
  getParakeetCapability,
  type ParakeetCapability,
} from '../../../shared/speech/parakeetCapability.ts';
import {
  DEFAULT_SHERPA_MODEL,
  getModelRuntime,
  isOnlineParakeetModel,
  isSherpaLocalProvider,
} from '../../../shared/speech/parakeetModelInfo.ts';
import { cleanupStaleDownloads } from '../../core/network/downloads/downloadedFiles.ts';
import type { DownloadHost } from '../../core/network/downloads/downloadManager.ts';
import { applicationFolders, isPackaged } from '../../core/processes/applicationFolders.ts';
import type { ServerStart } from '../../core/processes/sharedServer.ts';
import { getMacOSVersion } from '../../core/processes/systemVersion.ts';
import { toAudioBytes } from '../audio/audioBytes.ts';
import type { LocalTranscriptionResult } from '../localTranscriptionResult.ts';
import { describeProgram } from '../models/modelRecords.ts';
import { type OnModelProgress, SpeechModelStore } from '../models/speechModelStore.ts';
import { engineTrouble, modelMissing, programMissing } from '../transcriptionFailure.ts';
import type { OnlineStreamCallbacks, OnlineTranscriptionStream } from './onlineTranscriptionStream.ts';
import { parakeetLayout } from './parakeetModels.ts';
import { parseParakeetResult } from './parakeetResult.ts';
import { ParakeetServerManager } from './parakeetServerManager.ts';
import { findAnyWsBinary, getWsBinaryPath, type ParakeetWsServerNeeds } from './parakeetWsServer.ts';

export interface ParakeetManagerNeeds extends ParakeetWsServerNeeds, DownloadHost {
  /** In place of the registry's. */
  parakeetRows?: Readonly<Record<string, ParakeetModelInfo>>;
  /** The machine's operating system, unless told. */
  system?: { platform: Platform; version?: string };
}

export interface ParakeetTranscriptionOptions {
  /**
   * Left out or empty, it falls back to the default sherpa model.
   */
  model?: string | undefined;
  language?: string | undefined;
  /**
   * Checked before the audio is converted and again before each decode, so a long recording can
   * stop between segments.
   */
  signal?: AbortSignal | undefined;
}

/**
 * The refusing half of the union, so that code which holds one can read its `code` and `message`
 * without another check.
 */
type Unsupported = Extract<ParakeetCapability, { supported: false }>;

/** The local engine for every model of the sherpa servers: its models, the one server that runs them, and its text. */
export class ParakeetManager {
  readonly models: SpeechModelStore<ParakeetModelInfo>;
  readonly serverManager: ParakeetServerManager;
  readonly #needs: ParakeetManagerNeeds;
  readonly #system: { platform: Platform; version: string | undefined };

  constructor(needs: ParakeetManagerNeeds) {
    this.#needs = needs;
    // The spread comes last, so given fields win one by one: `{ platform: 'linux' }` replaces the
    // platform but keeps the version read from this machine.
    this.#system = {
      platform: process.platform as Platform,
      version: getMacOSVersion(),
      ...needs.system,
    };
    // Has to be built before the server manager, which takes this same store to find model folders
    // and check downloads.
    this.models = new SpeechModelStore(parakeetLayout(needs.parakeetRows), needs);
    this.serverManager = new ParakeetServerManager(needs, this.models);
  }

  /** Makes the server ready that the first dictation will ask for. Never fails. */
  async initializeAtStartup(settings: {
    localTranscriptionProvider: string;
    parakeetModel: string | undefined;
    language: string | undefined;
  }): Promise<void> {
    const { logger } = this.#needs;
    const startedAt = Date.now();
    try {
      // A failure here lands in the catch below and so skips the dependency log and the pre-warm
      // as well.
      await cleanupStaleDownloads(this.models.getModelsDir(), logger);
      this.logDependencyStatus();
      await this.#preWarm(settings);
    } catch (failure) {
      logger.warn('Parakeet initialization error', { error: (failure as Error).message }, 'whisper');
    }
    const facts = { totalMs: Date.now() - startedAt, binaryAvailable: findAnyWsBinary() !== null };
    logger.debug('Parakeet initialization complete', facts, 'whisper');
  }

  logDependencyStatus(): void {
    const { logger } = this.#needs;
    const path = findAnyWsBinary();
    const models = this.models.describeDownloaded();
    logger.info('Parakeet dependency check', { sherpaOnnx: { available: path !== null, path }, models });
    logger.info(`[Parakeet] sherpa-onnx: ${describeProgram(path)}`);
    const names = models.map(({ name }) => name).join(', ');
    logger.info(`[Parakeet] Models: ${names || 'None downloaded'}`);
  }

  checkInstallation(): ParakeetCheckResult {
    const path = findAnyWsBinary();
    const installed = path !== null;
    const unsupported = this.#unsupported();
    // A program that is present still counts as not working on an unsupported system: `installed`
    // may be true while `working` is false.
    if (unsupported) return { installed, working: false, ...unsupported };
    return { installed, working: installed, supported: true, ...(path && { path }) };
  }

  /** Fails only for an id that no model has; every other refusal is an answer. */
  async startServer(id: string, language?: string): Promise<ServerStart & { code?: string }> {
    // Stands outside any catch, so an unknown id rejects the promise, while the refusals below
    // resolve with `success: false`.
    this.models.validateModelName(id);
    const unsupported = this.#unsupported();
    if (unsupported) return { success: false, code: unsupported.code, reason: unsupported.message };
    // The server manager turns its own start failures into a `reason` without a `code`; only the
    // unsupported system above supplies one.
    return this.serverManager.startServer(id, language);
  }

  stopServer(): Promise<void> {
    // Goes straight to the server and ignores the count of running transcriptions and open
    // streams, which `stopServerUnlessInUse` respects.
    return this.serverManager.wsServer.stop();
  }

  stopServerUnlessInUse(): Promise<void> {
    return this.serverManager.stopServerUnlessInUse();
  }

  getServerStatus(): ParakeetServerStatus {
    return this.serverManager.wsServer.getStatus();
  }

  supportsOnlineStreaming(id: string): boolean {
    return isOnlineParakeetModel(id);
  }

  /** Hears speech while it is spoken, with a model that `supportsOnlineStreaming`. Whoever opens a stream ends it. */
  async createOnlineStream(
    id: string,
    callbacks: OnlineStreamCallbacks = {},
  ): Promise<OnlineTranscriptionStream> {
    this.models.validateModelName(id);
    assertParakeetSupported(this.#system);
    // The server manager counts the stream as a user until its `ended` promise settles. A stream
    // that is never ended would therefore keep `stopServerUnlessInUse` from stopping the server.
    return this.serverManager.createOnlineStream(id, callbacks);
  }

  /** Turns audio into text. Takes bytes or Base64 text. */
  async transcribeLocalParakeet(
    audio: unknown,
    options: ParakeetTranscriptionOptions = {},
  ): Promise<LocalTranscriptionResult> {
    const model = options.model || DEFAULT_SHERPA_MODEL;
    assertParakeetSupported(this.#system);
    // The transcription path of the server manager looks only for the model, not for the program,
    // so this check is what gives a missing program its own coded error.
    if (!getWsBinaryPath(getModelRuntime(model))) {
      throw codedError(
        'sherpa-onnx binary not found. Please ensure the app is installed correctly.',
        programMissing('Parakeet'),
      );
    }
    if (!this.models.isModelDownloaded(model)) {
      throw codedError(
        `Parakeet model "${model}" not downloaded. Please download it from Settings.`,
        modelMissing('Parakeet', model),
      );
    }
    const bytes = toAudioBytes(audio);
    this.#logPipeline('processing', { bytes: bytes.length, model });
    // `model` follows the spread so that the default chosen above replaces an undefined or empty
    // `options.model`. The catch covers only the server manager's work, cancellation included; the
    // refusals above keep their own codes.
    const answer = await this.serverManager.transcribe(bytes, { ...options, model }).catch((failure) => {
      throw engineTrouble(failure);
    });
    // `elapsed` is the sum over all segments and retries, not the time waited: two segments
    // decoded side by side in 400 and 500 give 900. Only the length of the text is logged, not
    // what was said.
    this.#logPipeline('completed', { elapsed: answer.elapsed, textLength: answer.text.length });
    // An empty answer is not an error here: it comes back as a result with `success: false`,
    // whereas engine failures have been thrown by now.
    return parseParakeetResult(answer);
  }

  async downloadParakeetModel(id: string, onProgress?: OnModelProgress): Promise<ParakeetModelResult> {
    this.models.validateModelName(id);
    assertParakeetSupported(this.#system);
    // Must be read before the download, since afterwards it could no longer tell a new model from
    // one that was already there.
    const wasThere = this.models.isModelDownloaded(id);
    const result = await this.models.downloadModel(id, onProgress);
    // Not awaited, so the caller gets the download result without waiting for a server to start.
    if (!wasThere) this.#preWarmAfterDownload(id);
    return result;
  }

  async getDiagnostics(): Promise<ParakeetDiagnosticsResult> {
    const path = findAnyWsBinary();
    const { resources } = applicationFolders();
    return {
      platform: process.platform,
      arch: process.arch,
      resourcesPath: resources,
      isPackaged: resources !== null && isPackaged(),
      sherpaOnnx: path ? { available: true, path } : { available: false },
      modelsDir: this.models.getModelsDir(),
      models: await this.models.installedNames(),
    };
  }

  #logPipeline(stage: string, facts: object): void {
    this.#needs.logger.debug(`STT Pipeline - transcribeLocalParakeet - ${stage}`, facts, 'stt');
  }

  #unsupported(): Unsupported | null {
    const capability = getParakeetCapability(this.#system);
    return capability.supported ? null : capability;
  }

  async #preWarm({
    localTranscriptionProvider,
    parakeetModel: model,
    language,
  }: Parameters<ParakeetManager['initializeAtStartup']>[0]): Promise<void> {
    const { logger } = this.#needs;
    const skip = (reason: string) => logger.debug('Skipping parakeet server pre-warm', { reason }, 'whisper');
    const unsupported = this.#unsupported();
    if (unsupported) return skip(unsupported.message);
    if (!isSherpaLocalProvider(localTranscriptionProvider)) return skip('provider not sherpa-based');
    // Has to precede the next two checks, which need a model id to look up its runtime and its
    // files.
    if (!model) return skip('no model selected');
    if (!getWsBinaryPath(getModelRuntime(model))) return skip('server binary not available');
    if (!this.models.isModelDownloaded(model)) return skip('model not downloaded');
    logger.info('Pre-warming parakeet server', { model }, 'whisper');
    const startedAt = Date.now();
    // A failed start resolves with `success: false` instead of rejecting, hence the branch below.
    // Nothing is lost by it, because each transcription asks for the server again.
    const start = await this.serverManager.startServer(model, language);
    if (start.success) {
      const facts = { model, startupMs: Date.now() - startedAt };
      logger.info('Parakeet server pre-warmed successfully', facts, 'whisper');
    } else {
      logger.warn('Parakeet server pre-warm failed (will start on first use)', start, 'whisper');
    }
  }

  /** A server that serves or starts another model, perhaps for a dictation, is left alone. */
  #preWarmAfterDownload(model: string): void {
    const { running, starting } = this.getServerStatus();
    if (running || starting || !getWsBinaryPath(getModelRuntime(model))) return;
    // Needs no catch for a failed start, which arrives as a value. No language is passed, so the
    // model's language is resolved without a setting.
    void this.serverManager.startServer(model).then((start) => {
      if (start.success) return;
      const facts = { model, ...start };
      this.#needs.logger.warn('Post-download server pre-warm failed (non-fatal)', facts, 'whisper');
    });
  }
}
