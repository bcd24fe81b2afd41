import { dictionaryMembers } from '../../shared/bridge/dictionary.ts';
import { only } from '../../shared/bridge/member.ts';
import { accessibilityMembers, mediaPlaybackMembers } from '../../shared/bridge/systemAccess.ts';
import { textInsertionMembers } from '../../shared/bridge/textInsertion.ts';
import type { Hub } from '../main/hub.ts';
import type { TextInsertion } from './createTextInsertion.ts';
import type { LearnedCorrections } from './learning/learnedCorrections.ts';
import { type PasteDictationNeeds, pasteDictation } from './requests/pasteDictation.ts';

export interface TextChannelNeeds
  extends Pick<PasteDictationNeeds, 'pill' | 'windows' | 'isOnboardingDemoActive'> {
  text: TextInsertion;
  corrections: LearnedCorrections;
}

const learningMembers = only(dictionaryMembers, 'setAutoLearnEnabled', 'undoLearnedCorrections');

const unavailable = { success: false, code: 'selection_manager_unavailable' } as const;

export function registerTextChannels(hub: Hub, { text, corrections, ...windows }: TextChannelNeeds): void {
  const { clipboard, accessibility, tools, setup, media } = text;
  hub.handle(textInsertionMembers, {
    pasteText: (sendingWindow, content, options) =>
      pasteDictation({ ...text, corrections, ...windows }, content, { ...options, sendingWindow }),
    captureDictationTarget: async () => ({ success: true, pid: await text.captureTarget() }),
    // Selected text cannot be read or replaced yet
    captureSelectedText: () => ({ status: 'unavailable', code: unavailable.code }),
    replaceSelectedText: () => unavailable,
    pasteAtCapturedTarget: () => unavailable,
    readClipboard: () => clipboard.readClipboard(),
    writeClipboard: (sendingWindow, content) => clipboard.writeClipboard(content, sendingWindow),
    checkPasteTools: () => tools.check(),
    getYdotoolStatus: () => setup.getYdotoolStatus(),
  });
  hub.handle<
    Pick<typeof accessibilityMembers, 'checkAccessibilityPermission' | 'promptAccessibilityPermission'>
  >(accessibilityMembers, {
    checkAccessibilityPermission: (_window, silent) => accessibility.check(silent),
    promptAccessibilityPermission: () => accessibility.prompt(),
  });
  hub.handle(mediaPlaybackMembers, {
    pauseMediaPlayback: () => media.pauseMedia(),
    resumeMediaPlayback: () => media.resumeMedia(),
    toggleMediaPlayback: () => media.toggleMedia(),
  });
  hub.handle(learningMembers, {
    setAutoLearnEnabled: (_window, enabled) => corrections.setEnabled(Boolean(enabled)),
    undoLearnedCorrections: (_window, words) => corrections.undo(words),
  });
}
