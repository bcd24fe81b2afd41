/*
 * Connects the language model features to the windows: each hub handler takes a call from a window
 * and passes it to the relay, the screen capture, the notes or the avatar code. One capture object
 * is made at the start and shared by the three screen handlers, so the access status it remembers
 * dates from this call. Avatars get a route instead of a handler, and the digest handler gives
 * windows the key that this route expects.
 */
import { AVATAR_PATH } from '../../shared/avatars.ts';
import { contactMembers } from '../../shared/bridge/calendars.ts';
import { only } from '../../shared/bridge/member.ts';
import { noteNavigationMembers } from '../../shared/bridge/notes.ts';
import { reasoningMembers } from '../../shared/bridge/reasoning.ts';
import { screenContextMembers } from '../../shared/bridge/systemAccess.ts';
import type { LinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Platform } from '../../shared/platform.ts';
import type { PageRequest, PageResponse, Shell } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import type { Providers } from '../providers/createProviders.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import type { TextEditMonitor } from '../text/target/textEditMonitor.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { relayToAnthropic } from './anthropicRelay.ts';
import { avatarDigest, serveAvatar } from './avatars.ts';
import { encodeJpeg } from './encodeJpeg.ts';
import { ScreenContextCapture } from './screenContextCapture.ts';

interface ReasoningNeeds {
  desktop: { platform: Platform; session: Pick<LinuxSessionInfo, 'isWayland'> };
  hub: Hub;
  routes: { add(path: string, serve: (request: PageRequest) => Promise<PageResponse>): void };
  shell: Pick<Shell, 'displays' | 'system'>;
  providers: Pick<Providers, 'keys' | 'fetch'>;
  target: Pick<TextEditMonitor, 'lastTargetPid' | 'getTargetWindowBounds'>;
  database: Pick<DatabaseManager, 'notes'>;
  windows: Pick<WindowManager, 'controlPanel'>;
  openScreenRecordingSettings(): Promise<unknown>;
  logger: Logger;
}

/** The few things that a window cannot do by itself when it works with a language model. */
export function createReasoning(needs: ReasoningNeeds): void {
  const { desktop, hub, shell, target, database, windows, logger } = needs;
  const screen = new ScreenContextCapture({
    platform: desktop.platform,
    isWayland: desktop.session.isWayland,
    displays: shell.displays,
    // Asked anew on each call, because the capture compares the present status with the one at
    // launch.
    readMacAccess: () => shell.system.readAccess('screen'),
    encodeJpeg,
    logger,
  });

  hub.handle(only(reasoningMembers, 'processAnthropicReasoning'), {
    // The window and the agent name are not passed on, and a missing config becomes an empty one.
    processAnthropicReasoning: (_window, text, model, _agentName, config = {}) =>
      relayToAnthropic({ text, model, config }, needs),
  });
  hub.handle(
    only(
      screenContextMembers,
      'captureScreenContext',
      'checkScreenRecordingAccess',
      'requestScreenRecordingAccess',
    ),
    {
      // If the bounds cannot be found, null makes the capture choose the display nearest to the
      // pointer instead of failing.
      captureScreenContext: async () =>
        screen.captureActiveDisplay(
          await target.getTargetWindowBounds(target.lastTargetPid).catch(() => null),
        ),
      checkScreenRecordingAccess: () => screen.getAccessResult(),
      async requestScreenRecordingAccess() {
        // This is true only on macOS, and only when access is still missing after a trial capture.
        // The result is read after the settings call, not before.
        if (await screen.requestAccess()) await needs.openScreenRecordingSettings();
        return screen.getAccessResult();
      },
    },
  );
  hub.handle(only(noteNavigationMembers, 'agentOpenNote'), {
    async agentOpenNote(_window, noteId) {
      try {
        // Without a note or a folder this is null, and the navigation is queued all the same.
        const folderId = database.notes.getNote(noteId)?.folder_id ?? null;
        await windows.controlPanel.queueNoteNavigation({ noteId, folderId });
        return { success: true };
      } catch (error) {
        logger.error('Failed to open note from agent:', error);
        return { success: false, error: messageOf(error) };
      }
    },
  });
  // Passes on the request alone, so serveAvatar keeps its default fetch.
  needs.routes.add(AVATAR_PATH, (request) => serveAvatar(request));
  hub.handle(only(contactMembers, 'getMD5Hash'), {
    getMD5Hash: (_window, email) => avatarDigest(String(email)),
  });
}
