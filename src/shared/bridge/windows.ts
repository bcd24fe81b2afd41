import type { IpcResult } from '../ipcResult.ts';
import type { HorizontalDirection } from '../windows/pillPosition.ts';
import type { PillSizeKey } from '../windows/windowSizes.ts';
import { push, request, send, signal } from './member.ts';
import type {
  AgentDictationPillState,
  DragResult,
  MainWindowInputRegion,
  ResizeMaskRequest,
  ResizeResult,
  SpokenNotice,
} from './windowRecords.ts';

/** The control panel's own frame, whichever window asks. */
export const controlPanelMembers = {
  windowMinimize: request<() => void>(),
  /** Goes back and forth between maximised and restored. */
  windowMaximize: request<() => void>(),
  windowClose: request<() => void>(),
  windowIsMaximized: request<() => boolean>(),
  snapToMeetingMode: request<() => void>(),
  restoreFromMeetingMode: request<() => void>(),
  startControlPanelDrag: request<() => DragResult>(),
  stopControlPanelDrag: request<() => DragResult>(),
  /** From any window. Without a section, settings that are open already stay where they are. */
  openPanelSettings: request<(section?: string) => void>(),
  onShowSettings: signal(),
  getPendingSettings: request<() => { section?: string } | null>(),
  /** False when it is closed to the tray or minimised. */
  onControlPanelVisibilityChanged: push<boolean>(),
};

/** The dictation pill's window. */
export const pillMembers = {
  hideWindow: request<() => void>(),
  showDictationPanel: request<() => void>(),
  /**
   * What the pill shows beside itself, for those who don't see it; `null` takes the last one back. Answers the number of
   * the button that was pressed, or that the notice was closed.
   */
  tellScreenReader: request<(notice: SpokenNotice | null) => number | 'closed' | null>(),
  isScreenReaderOn: request<() => boolean>(),
  startWindowDrag: request<() => DragResult>(),
  stopWindowDrag: request<() => DragResult>(),
  getMainWindowHorizontalDirection: request<() => HorizontalDirection>(),
  onMainWindowHorizontalDirectionChanged: push<HorizontalDirection>(),
  onMainWindowWillResize: push<ResizeMaskRequest>(),
  /** The service waits for this token before it applies the new bounds, but never long. */
  ackMainWindowResizeMask: send<[token: number]>({ channel: 'main-window-resize-mask-ready' }),
  /** Switches between taking the pointer and letting it through. */
  setMainWindowInteractivity: request<(interactive: boolean) => { success: true }>(),
  /** A `null` region is the whole window; a `null` answer refuses a window that is not the pill's. */
  setMainWindowInputRegion: request<(region: MainWindowInputRegion | null) => boolean | null>(),
  onMainWindowVisibilityChanged: push<boolean>(),
  resizeMainWindow: request<(sizeKey: PillSizeKey) => ResizeResult>(),
  resizeAssistantWindowToContent: request<(surfaceHeight: number) => ResizeResult>(),
  resizeDictationErrorWindowToContent: request<(surfaceHeight: number) => ResizeResult>(),
  /** Without the keys where the user types elsewhere. When it opens for an answer, only the desktop may know that. */
  setAssistantPanelOpen: request<(open: boolean, takesKeys?: boolean, answers?: boolean) => IpcResult>(),
  setAssistantPanelBusy: request<(busy: boolean) => IpcResult>(),
  /** For the meeting notification that asks. */
  setNotificationInteractivity: request<(interactive: boolean) => { success: true }>(),
};

/** The small pill beside the open assistant panel. */
export const agentPillMembers = {
  toggleAgentPanelDictation: request<() => IpcResult>(),
  cancelAgentPanelDictation: request<() => IpcResult>(),
  getAgentDictationPillState: request<() => AgentDictationPillState>(),
  resizeAgentDictationPillToContent: request<(surfaceHeight: number | null) => ResizeResult>(),
  setAgentDictationPillInteractivity: request<(interactive: boolean) => IpcResult>(),
  onAgentDictationPillStateChanged: push<AgentDictationPillState>(),
  onAgentDictationPillAudioLevelChanged: push<number>(),
  showAgentDictationFinalTranscript: send<[text: string]>(),
  onAgentDictationPillFinalTranscript: push<string>(),
};
