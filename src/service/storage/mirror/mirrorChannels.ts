/*
 * Lets windows steer the mirror and show its files, by tying hub members to the mirror and the
 * shell. Most calls run through `attempt`, which turns an outcome or an error into an `IpcResult`,
 * so a failure reaches the window as an answer. Changing the path and rebuilding are refused while
 * the mirror is off; finding and showing files still work then.
 */
import { importMembers } from '../../../shared/bridge/imports.ts';
import { only } from '../../../shared/bridge/member.ts';
import { noteFileMembers } from '../../../shared/bridge/notes.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Shell } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import type { MarkdownMirror } from './markdownMirror.ts';

interface MirrorChannelNeeds {
  mirror: MarkdownMirror;
  shell: Pick<Shell, 'dialogs' | 'openPath' | 'revealPath'>;
  logger: Logger;
}

/**
 * Answered before `attempt` is reached, so a refusal is not logged as an error.
 */
const NOT_ENABLED = { success: false, error: 'Note files not enabled' };

export function registerMirrorChannels(hub: Hub, { mirror, shell, logger }: MirrorChannelNeeds): void {
  const attempt = async (failure: string, task: () => Promise<unknown>): Promise<IpcResult> => {
    try {
      // Only a plain false is a failure. Tasks that answer nothing, such as `disable` and `open`,
      // count as done.
      return { success: (await task()) !== false };
    } catch (error) {
      logger.error(failure, error);
      return toIpcFailure(error);
    }
  };

  hub.handle(noteFileMembers, {
    noteFilesSetEnabled: (_window, enabled, path, options) =>
      attempt('Failed to set note-files enabled', async () => {
        if (!enabled) return mirror.disable();
        // Has to come first: it creates the table into which `rebuild` puts the notes.
        mirror.enable();
        const chosen = path || mirror.defaultPath;
        return options?.skipRebuild ? mirror.open(chosen) : mirror.rebuild(chosen);
      }),
    noteFilesSetPath: (_window, path) =>
      mirror.enabled
        ? attempt('Failed to set note-files path', () => mirror.rebuild(path || mirror.defaultPath))
        : NOT_ENABLED,
    noteFilesRebuild: () =>
      mirror.enabled ? attempt('Failed to rebuild note files', () => mirror.rebuild()) : NOT_ENABLED,
    noteFilesGetDefaultPath: () => mirror.defaultPath,
    noteFilesFindMissing: () => mirror.findMissing(),
    noteFilesPickFolder: async (window) => {
      // A dialog that fails looks to the window like one that was canceled.
      const picked = await shell.dialogs.open({ folder: true }, window).catch((error) => {
        logger.error('Failed to pick folder', error);
        return null;
      });
      return picked?.[0] ? { canceled: false, path: picked[0] } : { canceled: true };
    },
    showNoteFile: (_window, noteId) =>
      attempt('Failed to show note file', async () => {
        const path = await mirror.findNote(noteId);
        // Without a file the shell is not called, and the false becomes `success: false`.
        return path !== null && (await shell.revealPath(path));
      }),
  });
  hub.handle(only(importMembers, 'showFolderInExplorer'), {
    showFolderInExplorer: (_window, folderName) =>
      attempt('Failed to show folder', async () => {
        const path = await mirror.findDirectory(folderName);
        return path !== null && (await shell.openPath(path));
      }),
  });
}
