import { bridge } from '../bridge/index.ts';
import { i18n } from '../settings/i18n.ts';

const FILE_MANAGERS = {
  darwin: 'notes.fileManager.finder',
  win32: 'notes.fileManager.explorer',
  linux: 'notes.fileManager.files',
};

export const fileManagerName = (): string => i18n.t(FILE_MANAGERS[bridge.getPlatform()]);
