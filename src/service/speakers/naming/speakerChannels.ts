import { meetingSpeakerMembers, speakerMembers } from '../../../shared/bridge/speakers.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { Speakers } from '../../storage/speakers/speakers.ts';
import type { MeetingSpeakers } from '../meeting/meetingSpeakers.ts';
import { isConfirmThreshold, type SpeakerSettings } from '../speakerSettings.ts';
import type { SpeakerNaming } from './speakerNaming.ts';

interface SpeakerChannelNeeds {
  speakers: Speakers;
  naming: SpeakerNaming;
  meeting: MeetingSpeakers;
  settings: SpeakerSettings;
}

export function registerSpeakerChannels(
  hub: Hub,
  { speakers, naming, meeting, settings }: SpeakerChannelNeeds,
): void {
  hub.handle(speakerMembers, {
    getSpeakerMappings: (_window, noteId) => speakers.getSpeakerMappings(noteId),
    setSpeakerMapping: (_window, noteId, speakerId, displayName, email, profileId, options) =>
      naming.setSpeakerMapping({ noteId, speakerId, displayName, email, profileId }, options),
    removeSpeakerMapping: (_window, noteId, speakerId) => naming.removeSpeakerMapping(noteId, speakerId),
    takeBackSpeakerMappings: (_window, noteId, speakerIds) =>
      naming.takeBackSpeakerMappings(noteId, speakerIds),
    ruleOutSpeaker: (_window, noteId, speakerIds, profileId) =>
      naming.ruleOutSpeaker(noteId, speakerIds, profileId),
    speakerCorrectionUndo: (_window, correction) => naming.undoSpeakerCorrection(correction?.id),
    getSpeakerProfiles: () => speakers.getSpeakerProfiles(),
    attachSpeakerEmail: (_window, profileId, email) => naming.attachSpeakerEmail(profileId, email),
    saveNoteSpeakerEmbeddings: (_window, noteId, embeddings) =>
      naming.saveNoteSpeakerEmbeddings(noteId, embeddings),
  });
  hub.handle(meetingSpeakerMembers, {
    setSpeakerMatchThreshold(_window, value) {
      if (!isConfirmThreshold(Number(value))) return { success: false, error: 'Threshold out of range' };
      settings.speakerConfirmThreshold = Number(value);
      return { success: true };
    },
    setSpeakerDiarizationEnabled(_window, enabled) {
      settings.diarizationEnabled = enabled !== false;
      return { success: true };
    },
    setMeetingSessionSpeakerConfig(_window, config) {
      meeting.configure(config ?? {});
      return { success: true };
    },
  });
}
