import type { IpcResult } from '../ipcResult.ts';
import type { Platform } from '../platform.ts';
import type { HowHeard } from '../speech/howHeard.ts';
import { request } from './member.ts';

export interface PasteOptions {
  restoreClipboard?: boolean;
  allowClipboardFallback?: boolean;
  /** Whoever corrects a word of a dictation teaches it where the engine has misheard that. */
  heard?: HowHeard | null;
}

export type SelectionCapture =
  /** `markdown`: the same as a note of our own keeps it, and takes its replacement. */
  | { status: 'selected'; sessionId: string; text: string; characterCount: number; markdown?: string }
  /** A text that can't be written anew in its place, only asked about. */
  | { status: 'readable'; text: string; characterCount: number }
  /** Nothing is selected, but the focus takes text. */
  | { status: 'editable'; sessionId: string }
  | {
      status: 'none' | 'unavailable' | 'target_changed' | 'too_large';
      code?: string;
      characterCount?: number;
      maxCharacters?: number;
    };

type TargetPasteFailure =
  | 'invalid_replacement'
  | 'session_expired'
  | 'target_changed'
  | 'paste_failed'
  | 'selection_manager_unavailable';
export type SelectionReplacementFailure = TargetPasteFailure | 'selection_unavailable' | 'selection_changed';

export interface TargetPasteResult<Failure extends string = TargetPasteFailure> {
  success: boolean;
  code?: Failure;
  error?: string;
}

export interface PasteToolsResult {
  platform: Platform;
  available: boolean;
  method: string | null;
  requiresPermission: boolean;
  isWayland?: boolean;
  xwaylandAvailable?: boolean;
  isWlroots?: boolean;
  /** The helper that pastes into terminals correctly is there. */
  terminalAware?: boolean;
  hasNativeBinary?: boolean;
  hasUinput?: boolean;
  hasWtype?: boolean;
  /** Usable outside programs, best first. */
  tools?: string[];
  recommendedInstall?: 'xdotool' | 'wtype';
}

/** Whether the desktop lets the application press keys. `unavailable`: it doesn't ask, or has no way to. */
export type TypingPermission = 'unavailable' | 'unasked' | 'granted' | 'refused';

export interface TypingAccess {
  permission: TypingPermission;
  /** Whose question the user sees. Null where there is none. */
  askedBy: 'gnome' | 'kde' | null;
}

export interface YdotoolStatus {
  isLinux: boolean;
  isWayland: boolean;
  hasYdotool: boolean;
  hasYdotoold: boolean;
  hasWtype: boolean;
  daemonRunning: boolean;
  hasService: boolean;
  hasUinput: boolean;
  hasUdevRule: boolean;
  hasGroup: boolean;
  isNixOS: boolean;
  isKde: boolean;
  isWlroots: boolean;
  hasXclip: boolean;
  hasXsel: boolean;
}

/** Text on its way into the program that the user was in. */
export const textInsertionMembers = {
  /** `pasted` tells whether the text really reached another program. Null where nobody can tell: it stays on the clipboard. */
  pasteText:
    request<
      (
        text: string,
        options?: PasteOptions & { fromStreaming?: boolean },
      ) => { success: true; pasted: boolean | null }
    >(),
  captureSelectedText: request<(options?: { probeEditable?: boolean }) => SelectionCapture>(),
  replaceSelectedText:
    request<
      (
        sessionId: string,
        text: string,
        options?: PasteOptions,
      ) => TargetPasteResult<SelectionReplacementFailure>
    >(),
  pasteAtCapturedTarget:
    request<(sessionId: string, text: string, options?: PasteOptions) => TargetPasteResult>(),
  /** Remembers which program and selection the text will go to, before the pill takes the focus. */
  captureDictationTarget: request<() => { success: boolean; pid: number | null }>(),
  readClipboard: request<() => string>(),
  writeClipboard: request<(text: string) => IpcResult>(),
  checkPasteTools: request<() => PasteToolsResult>(),
  getYdotoolStatus: request<() => YdotoolStatus>(),
  checkTypingAccess: request<() => TypingAccess>(),
  /** Has the desktop ask its user, and answers when he has. */
  requestTypingAccess: request<() => TypingAccess>(),
};
