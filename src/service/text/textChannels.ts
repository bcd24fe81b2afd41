import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { dictionaryMembers } from '../../shared/bridge/dictionary.ts';
import { only } from '../../shared/bridge/member.ts';
import { accessibilityMembers, mediaPlaybackMembers } from '../../shared/bridge/systemAccess.ts';
import { type PasteOptions as PageOptions, textInsertionMembers } from '../../shared/bridge/textInsertion.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import type { TextInsertion } from './createTextInsertion.ts';
import type { LearnedCorrections } from './learning/learnedCorrections.ts';
import type { PasteOptions } from './paste/pasteRequest.ts';
import { type PasteDictationNeeds, pasteDictation } from './requests/pasteDictation.ts';

export interface TextChannelNeeds extends Pick<PasteDictationNeeds, 'windows' | 'isOnboardingDemoActive'> {
  text: TextInsertion;
  corrections: LearnedCorrections;
}

const learningMembers = only(dictionaryMembers, 'setAutoLearnEnabled', 'undoLearnedCorrections');

/** What a page may ask for beside a text for a selection. */
const readOptions = (options: PageOptions | undefined, sendingWindow: ShellWindow): PasteOptions => ({
  restoreClipboard: options?.restoreClipboard !== false,
  allowClipboardFallback: options?.allowClipboardFallback === true,
  sendingWindow,
});

/** Answers the line of texts that have no turn at the clipboard yet. */
export function registerTextChannels(
  hub: Hub,
  { text, corrections, ...windows }: TextChannelNeeds,
): SerialQueue {
  const { clipboard, accessibility, selection, tools, setup, media } = text;
  const line = new SerialQueue();
  hub.handle(textInsertionMembers, {
    pasteText: (sendingWindow, content, options) =>
      pasteDictation({ ...text, line, corrections, ...windows }, content, { ...options, sendingWindow }),
    captureDictationTarget: async () => ({ success: true, pid: await text.captureTarget() }),
    captureSelectedText: (_window, options) =>
      selection.captureSelectedText({ probeEditable: options?.probeEditable === true }),
    replaceSelectedText: (window, sessionId, content, options) =>
      selection.replaceSelectedText(sessionId, content, readOptions(options, window)),
    pasteAtCapturedTarget: (window, sessionId, content, options) =>
      selection.pasteAtCapturedTarget(sessionId, content, readOptions(options, window)),
    readClipboard: () => clipboard.readClipboard(),
    writeClipboard: (sendingWindow, content) => clipboard.writeClipboard(content, sendingWindow),
    checkPasteTools: () => tools.checkPasteTools(),
    getYdotoolStatus: () => setup.getYdotoolStatus(),
    checkTypingAccess: () => text.keyboard.access(),
    requestTypingAccess: () => text.keyboard.request(),
  });
  hub.handle<
    Pick<typeof accessibilityMembers, 'checkAccessibilityPermission' | 'promptAccessibilityPermission'>
  >(accessibilityMembers, {
    checkAccessibilityPermission: (_window, silent) => accessibility.checkAccessibilityPermissions(silent),
    promptAccessibilityPermission: () => accessibility.prompt(),
  });
  hub.handle(mediaPlaybackMembers, {
    pauseMediaPlayback: () => media.pauseMedia(),
    resumeMediaPlayback: () => media.resumeMedia(),
    toggleMediaPlayback: () => media.toggleMedia(),
  });
  hub.handle(learningMembers, {
    setAutoLearnEnabled: (_window, enabled) => corrections.setEnabled(enabled),
    undoLearnedCorrections: (_window, words) => corrections.undo(words),
  });
  return line;
}
