import { bridge } from '../bridge/index.ts';

const FILE_MANAGERS = { darwin: 'Finder', win32: 'Explorer', linux: 'Files' };

export const fileManagerName = (): string => FILE_MANAGERS[bridge.getPlatform()];
