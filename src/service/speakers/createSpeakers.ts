/*
 * Builds the speaker features from their parts and registers their channels on the hub. The
 * diarizer, the embeddings and the voice activity share one set of models; a recording goes
 * through diarization and embeddings, while live audio goes through the identifier. The meeting
 * holds the current note, and that note decides whether naming may touch the live voices. The
 * returned object gives the rest of the service its parts and the start and stop of the whole.
 */
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Hub } from '../core/hub/hub.ts';
import { whenPossible } from '../core/network/downloads/whenPossible.ts';
import type { OnnxWorkerClient } from '../core/onnx/onnxWorkerClient.ts';
import type { SidecarPidFiles } from '../core/processes/sidecarPidFiles.ts';
import type { SidecarRegistry } from '../core/processes/sidecarRegistry.ts';
import {
  type DiarizationChannelNeeds,
  registerDiarizationChannels,
} from './diarization/diarizationChannels.ts';
import { DiarizationManager } from './diarization/diarizationManager.ts';
import { DiarizationModels } from './diarization/diarizationModels.ts';
import type { LiveLine } from './diarization/mergeWithTranscript.ts';
import { registerVoiceDirectoryChannels } from './directory/voiceDirectoryChannels.ts';
import { SpeakerEmbeddings } from './embedding/speakerEmbeddings.ts';
import { type RefreshHelp, runFingerprintRefresh } from './embedding/speakerFingerprintRefresh.ts';
import { LiveSpeakerIdentifier } from './live/liveSpeakerIdentifier.ts';
import { VoiceActivity } from './live/voiceActivity.ts';
import { diarizeRecording, type StoppedRecording } from './meeting/diarizeRecording.ts';
import { firstFreeSpeakerNumber } from './meeting/firstFreeSpeakerNumber.ts';
import { MeetingSpeakers } from './meeting/meetingSpeakers.ts';
import type { MeetingSpeakerConfig } from './meeting/speakerExpectation.ts';
import { AutomaticNaming } from './naming/automaticNaming.ts';
import type { NamingNeeds } from './naming/namingNeeds.ts';
import { registerSpeakerChannels } from './naming/speakerChannels.ts';
import { SpeakerNaming } from './naming/speakerNaming.ts';
import { defaultSpeakerSettings } from './speakerSettings.ts';

interface SpeakersNeeds
  extends Pick<NamingNeeds, 'database' | 'readAudioMeta' | 'isTranscriptLocked' | 'namesChanged' | 'logger'>,
    Pick<DiarizationChannelNeeds, 'audioPaths' | 'uploadCancels'> {
  userData: string;
  hub: Hub;
  onnx: Pick<OnnxWorkerClient, 'request'>;
  pidFiles: SidecarPidFiles;
  sidecars: Pick<SidecarRegistry, 'register'>;
}

export type Speakers = ReturnType<typeof createSpeakers>;

/** Who said it: tells voices apart, remembers them, and lets windows name them. */
export function createSpeakers(needs: SpeakersNeeds) {
  const { database, hub, onnx, pidFiles, logger } = needs;
  // The meeting, the naming, the channels and the check below all hold this same object, so a
  // setting has to be changed in place; a new object would not reach them.
  const settings = defaultSpeakerSettings();
  const common = { ...needs, push: hub.push, settings };

  const models = new DiarizationModels({ logger });
  const diarization = new DiarizationManager({ models, pidFiles, logger });
  needs.sidecars.register('diarization', () => diarization.shutdown());
  const embeddings = new SpeakerEmbeddings({ models, onnx, logger });
  // A function and not a value, so that a model downloaded later is noticed. The method is handed
  // out without its object and has to work that way.
  const embedder = () => (embeddings.isAvailable() ? embeddings.extractEmbeddingFromSamples : null);

  const live = new LiveSpeakerIdentifier({
    voiceActivity: new VoiceActivity(models, logger),
    embeddings,
    // The identifier and the meeting need each other. `meeting` is declared only below, so this
    // may run only after both are built; a call from the constructor would throw.
    firstSpeakerNumber: () => firstFreeSpeakerNumber(database, meeting.noteId, Date.now()),
    logger,
  });
  const meeting: MeetingSpeakers = new MeetingSpeakers({ ...common, live });
  const namingNeeds: NamingNeeds = {
    ...common,
    // Labels such as speaker_0 occur in many notes. Naming one in another note gets null here and
    // leaves the voices of the running meeting alone.
    liveVoicesOf: (noteId) => (noteId === meeting.noteId ? live : null),
  };
  const naming = new AutomaticNaming(namingNeeds);
  const people = new SpeakerNaming(namingNeeds, naming);

  registerDiarizationChannels(hub, { ...needs, diarization });
  registerSpeakerChannels(hub, {
    speakers: database.speakers,
    naming: people,
    meeting,
    settings,
  });
  registerVoiceDirectoryChannels(hub, common);

  return {
    diarization,
    live,
    meeting,
    naming,
    /** What the user does to them. */
    people,
    /** Null while the voice model is missing. */
    embedder,

    // What the meeting chose wins over the general setting: `enabled: false` stays false even when
    // the setting is on. Without a choice the setting decides, and in both cases the diarizer must
    // be available.
    canDiarizeRecording: (config?: MeetingSpeakerConfig | null): boolean =>
      (config?.enabled ?? settings.diarizationEnabled) && diarization.isAvailable(),
    diarizeRecording: <Line extends LiveLine>(recording: StoppedRecording<Line>) =>
      diarizeRecording({ ...common, diarization, embeddings }, recording),

    /** Does nothing while the voice model is missing. */
    async refreshFingerprints(help: RefreshHelp) {
      // Taken once, so the check and the whole run use the same function.
      const embed = embedder();
      return embed ? runFingerprintRefresh({ ...needs, ...help, embed }) : { refreshed: 0, skipped: 0 };
    },

    /** A window changed who was invited to this note. A busy note gets its names when its pass saves it. */
    participantsChanged(note: NoteItem): void {
      // Only the naming waits for the lock; the meeting hears of the change in either case.
      if (!needs.isTranscriptLocked(note.id)) naming.tryAutoLabelOneOnOne(note.id);
      meeting.participantsChanged(note);
    },

    /** Fetches the models that are missing, so that they are there by the first meeting. */
    async start(): Promise<void> {
      // Without the diarizer's program no models are fetched. A failed download is only logged, so
      // it does not make the start fail.
      if (!diarization.getBinaryPath()) return;
      await whenPossible(() => models.downloadModels()).catch((error) => {
        logger.debug('Diarization model auto-download error (non-fatal)', { error: messageOf(error) });
      });
    },
    async stop(): Promise<void> {
      // Ends only what was made here. The ONNX worker came from outside and stays with its owner.
      models.cancelDownload();
      await diarization.shutdown();
    },
  };
}
