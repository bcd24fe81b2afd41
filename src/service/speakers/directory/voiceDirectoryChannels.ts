/*
 * Connects the windows' requests to the voice directory, which is loaded at the first request that
 * needs it. Payloads are treated as unknown data: fields are checked for type and length before
 * they reach the directory. Except for cancelling, requests run through one wrapper that turns the
 * outcome into a success with fields or a failure with a code. Changes to notes and build progress
 * travel the other way, as pushes to the windows.
 */
import type { VoiceDirectoryResult, VoiceMemberRef } from '../../../shared/bridge/speakerRecords.ts';
import { voiceDirectoryMembers } from '../../../shared/bridge/speakers.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import { announceNotes } from '../announceNotes.ts';
import type { NamingNeeds } from '../naming/namingNeeds.ts';
import type { UndoKind, VoiceDirectory } from './voiceDirectory.ts';
import { refuse, VoiceDirectoryError } from './voiceDirectoryError.ts';

/**
 * Text over its limit counts as missing and is not cut, whereas a member list is cut at its
 * maximum.
 */
const MAX_LENGTH = { clusterId: 200, name: 500, email: 320, speakerId: 100 };
const MAX_MEMBERS = 5000;
const UNDO_KINDS: readonly UndoKind[] = ['apply', 'split', 'skip'];

type ChannelNeeds = Pick<
  NamingNeeds,
  'database' | 'settings' | 'isTranscriptLocked' | 'namesChanged' | 'logger'
>;

/**
 * `Object` turns null and undefined into an empty object, so a payload that is missing altogether
 * reads as a missing field.
 */
function textOf(payload: unknown, field: keyof typeof MAX_LENGTH): string | null {
  const value = Object(payload)[field];
  return typeof value === 'string' && value.length <= MAX_LENGTH[field] ? value : null;
}

const clusterIdOf = (payload: unknown): string => textOf(payload, 'clusterId') ?? refuse('invalid');

/**
 * Entries without a valid note id and speaker id are dropped one by one; anything but a list gives
 * an empty one.
 */
const membersOf = (list: unknown): VoiceMemberRef[] =>
  (Array.isArray(list) ? list.slice(0, MAX_MEMBERS) : []).flatMap((member) => {
    const [noteId, speakerId] = [positiveIdOrNull(member?.noteId), textOf(member, 'speakerId')];
    return noteId !== null && speakerId !== null ? [{ noteId, speakerId }] : [];
  });

async function loadDirectory({ push }: Hub, needs: ChannelNeeds): Promise<VoiceDirectory> {
  const { database, settings, isTranscriptLocked, namesChanged, logger } = needs;
  const { VoiceDirectory } = await import('./voiceDirectory.ts');
  return new VoiceDirectory({
    database,
    // A function, so each fingerprint and build sees the setting as it is at that moment.
    getConfirmAt: () => settings.speakerConfirmThreshold,
    isNoteBusy: isTranscriptLocked,
    onProgress: (progress) => push.broadcastToWindows('onVoiceDirectoryProgress', progress),
    onNotesUpdated(noteIds) {
      announceNotes(database.notes, push, noteIds, (error) =>
        logger.warn('Voice directory note announce failed', { error: messageOf(error) }, 'speaker'),
      );
      for (const noteId of noteIds) namesChanged(noteId);
    },
  });
}

/** Each write answers the cards as they then stand. No failure reaches a window as a rejection. */
export function registerVoiceDirectoryChannels(hub: Hub, needs: ChannelNeeds): void {
  let loading: Promise<VoiceDirectory> | undefined;
  async function answer<Fields>(
    action: string,
    run: (directory: VoiceDirectory) => Fields | Promise<Fields>,
  ): Promise<VoiceDirectoryResult<Fields>> {
    try {
      // Stores the promise, not the directory, so requests that arrive while it loads share one
      // instance and one cache.
      loading ??= loadDirectory(hub, needs);
      return { success: true, ...(await run(await loading)) };
    } catch (error) {
      // Refusals are expected answers and go back with their code, unlogged. Other errors are
      // logged, and the window learns only that it failed.
      if (error instanceof VoiceDirectoryError) return { success: false, error: error.code };
      needs.logger.warn(`Voice directory ${action} failed`, { error: messageOf(error) }, 'speaker');
      return { success: false, error: 'failed' };
    }
  }
  hub.handle(voiceDirectoryMembers, {
    voiceDirectoryBuild: (_window, options) =>
      answer('build', async (directory) => ({
        directory: await directory.build({ force: options?.force === true }),
      })),
    // Doesn't load the directory: if nothing has asked for it yet, no build can be running and the
    // answer is false.
    voiceDirectoryCancel: async () => ({ success: true, cancelled: (await loading)?.cancel() ?? false }),
    voiceDirectorySummary: () =>
      answer('summary', async (directory) => ({ summary: await directory.summary() })),
    // The cluster id is checked first. That refuses a null payload before the fields below are
    // read from it directly.
    voiceDirectoryApply: (_window, naming) =>
      answer('apply', (directory) =>
        directory.apply({
          clusterId: clusterIdOf(naming),
          name: textOf(naming, 'name')?.trim() || refuse('invalid'),
          email: textOf(naming, 'email'),
          profileId: positiveIdOrNull(naming.profileId),
          excludeMembers: membersOf(naming.excludeMembers),
        }),
      ),
    voiceDirectorySplit: (_window, split) =>
      answer('split', (directory) =>
        directory.split({ clusterId: clusterIdOf(split), members: membersOf(split.members) }),
      ),
    voiceDirectorySkip: (_window, skip) =>
      answer('skip', (directory) => directory.skip({ clusterId: clusterIdOf(skip) })),
    // Checking the kind first likewise refuses a missing payload before its id is read.
    voiceDirectoryUndo: (_window, step) =>
      answer('undo', (directory) =>
        directory.undo(
          UNDO_KINDS.find((kind) => kind === step?.kind) ?? refuse('invalid'),
          positiveIdOrNull(step.id) ?? refuse('invalid'),
        ),
      ),
  });
}
