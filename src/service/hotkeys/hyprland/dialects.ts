import type { HyprlandHotkey } from './hyprlandHotkey.ts';

/** Tap: the keys are pressed. Down and up: the two ends of a press that other programs see as well. */
export type BindKind = 'tap' | 'down' | 'up';

export interface Bind {
  /** In a configuration file. */
  line: string;
  /** For the running compositor, through `hyprctl`. */
  request: readonly string[];
}

/** The compositor reads one of two configuration languages. */
export interface Dialect {
  config: string;
  binds: string;
  comment: string;
  bind(hotkey: HyprlandHotkey, kind: BindKind, command: string): Bind;
  unbind(hotkey: HyprlandHotkey): readonly string[];
  startsBind: RegExp;
  load(path: string): string;
  startsLoad: RegExp;
}

const KEYWORDS: Record<BindKind, string> = { tap: 'bind', down: 'bindt', up: 'bindrt' };
export const classic: Dialect = {
  config: 'hyprland.conf',
  binds: 'orvane-binds.conf',
  comment: '#',
  bind: ({ bindKey }, kind, command) => {
    const value = `${bindKey}, exec, ${command}`;
    return { line: `${KEYWORDS[kind]} = ${value}`, request: ['keyword', KEYWORDS[kind], value] };
  },
  unbind: ({ bindKey }) => ['keyword', 'unbind', bindKey],
  startsBind: /^bind(?:r?t)?\s*=/,
  load: (path) => `source = ${path}`,
  startsLoad: /^source\s*=/,
};

const FLAGS: Record<BindKind, string> = {
  tap: '',
  down: ', { transparent = true }',
  up: ', { release = true, transparent = true }',
};
export const lua: Dialect = {
  config: 'hyprland.lua',
  binds: 'orvane-binds.lua',
  comment: '--',
  bind: ({ luaKeys }, kind, command) => {
    const run = `hl.dsp.exec_cmd(${JSON.stringify(command)})`;
    const line = `hl.bind(${JSON.stringify(luaKeys)}, ${run}${FLAGS[kind]})`;
    return { line, request: ['eval', line] };
  },
  unbind: ({ luaKeys }) => ['eval', `hl.unbind(${JSON.stringify(luaKeys)})`],
  startsBind: /^hl\.bind\s*\(/,
  load: (path) => `pcall(require, ${JSON.stringify(path)})`,
  startsLoad: /^(?:(?:dofile|require)\s*\(|pcall\s*\(\s*require\s*,)/,
};
