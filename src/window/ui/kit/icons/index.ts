export * from './actions.tsx';
export type { Icon, IconProps } from './createIcon.tsx';
export { createIcon } from './createIcon.tsx';
export * from './places.tsx';
export * from './signs.tsx';
export * from './status.tsx';
export * from './things.tsx';
