import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { MessageBox, OpenDialog, SaveDialog } from '../index.ts';
import { filePatterns } from './filePatterns.ts';

const CHOSEN = 0;

/** Shows one of zenity's dialogs. Rejects where the program is missing. */
async function ask(args: string[], parent: number | undefined): Promise<{ chosen: boolean; output: string }> {
  const program = spawn('zenity', [...args, ...(parent ? ['--modal', `--attach=${parent}`] : [])], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [output, [code]] = await Promise.all([text(program.stdout), once(program, 'exit')]);
  return { chosen: code === CHOSEN, output: output.replace(/\n$/, '') };
}

export async function openWithZenity(dialog: OpenDialog, parent?: number): Promise<string[] | null> {
  const { chosen, output } = await ask(
    [
      ...fileArguments(dialog),
      ...(dialog.folder ? ['--directory'] : []),
      ...(dialog.multiple ? ['--multiple', '--separator=\n'] : []),
    ],
    parent,
  );
  return chosen ? output.split('\n') : null;
}

export async function saveWithZenity(dialog: SaveDialog, parent?: number): Promise<string | null> {
  const { chosen, output } = await ask([...fileArguments(dialog), '--save', '--confirm-overwrite'], parent);
  return chosen ? output : null;
}

function fileArguments({ title = PRODUCT_NAME, startAt, filters = [] }: OpenDialog | SaveDialog): string[] {
  return [
    '--file-selection',
    `--title=${title}`,
    ...(startAt ? [`--filename=${startAt}`] : []),
    ...filters.map(
      ({ name, extensions }) => `--file-filter=${name} | ${extensions.flatMap(filePatterns).join(' ')}`,
    ),
  ];
}

/** Answers the index of the chosen button. */
export async function messageWithZenity(box: MessageBox, parent?: number): Promise<number> {
  const { buttons = ['OK'], defaultButton = 0, kind = 'info' } = box;
  const cancelButton = box.cancelButton ?? (buttons.length > 1 ? buttons.length - 1 : 0);
  const common = [
    `--title=${box.title ?? PRODUCT_NAME}`,
    `--text=${[box.message, box.detail].filter(Boolean).join('\n\n')}`,
    '--no-markup',
    '--width=420',
    `--ok-label=${buttons[defaultButton] ?? 'OK'}`,
  ];
  if (buttons.length < 2) {
    await ask([kind === 'question' ? '--info' : `--${kind}`, ...common], parent);
    return 0;
  }
  const others = buttons.filter((_, index) => index !== defaultButton && index !== cancelButton);
  const { chosen, output } = await ask(
    [
      '--question',
      ...common,
      `--cancel-label=${buttons[cancelButton]}`,
      ...others.map((label) => `--extra-button=${label}`),
    ],
    parent,
  );
  if (chosen) return defaultButton;
  return output ? buttons.indexOf(output) : cancelButton;
}
