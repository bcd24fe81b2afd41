export * from './controls.tsx';
export * from './LinkText.tsx';
export * from './lanes.tsx';
export * from './layout.tsx';
export * from './notes.tsx';
export * from './PermissionRow.tsx';
export * from './RunSteps.tsx';
export * from './SettingsSheet.tsx';
