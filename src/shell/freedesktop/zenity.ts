/*
 * Shows file dialogs and message boxes by running zenity, one process for each dialog. The
 * exported functions turn a request into arguments, `ask` runs the program, and they translate its
 * exit code and printed text back into paths or a button's index.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { MessageBox, OpenDialog, SaveDialog } from '../index.ts';
import { filePatterns } from './filePatterns.ts';

/**
 * The exit code for the OK button; cancelling, closing and extra buttons give others.
 */
const CHOSEN = 0;

export interface DialogPlace {
  /** The window that it belongs to. */
  parent: number | undefined;
  /** Takes it from the screen. */
  end: AbortSignal;
}

/** Shows one of zenity's dialogs. Rejects where the program is missing, and when the dialog is taken away. */
async function ask(
  args: string[],
  { parent, end }: DialogPlace,
): Promise<{ chosen: boolean; output: string }> {
  const program = spawn('zenity', [...args, ...(parent ? ['--modal', `--attach=${parent}`] : [])], {
    stdio: ['ignore', 'pipe', 'ignore'],
    signal: end,
  });
  // Both are awaited together, so that the exit isn't missed while the output is read. A failed
  // start or an abort raises `error`, which makes `once` reject.
  const [output, [code]] = await Promise.all([text(program.stdout), once(program, 'exit')]);
  return { chosen: code === CHOSEN, output: output.replace(/\n$/, '') };
}

export async function openWithZenity(dialog: OpenDialog, place: DialogPlace): Promise<string[] | null> {
  // Paths are separated by line breaks, to match the split below.
  const { chosen, output } = await ask(
    [
      ...fileArguments(dialog),
      ...(dialog.folder ? ['--directory'] : []),
      ...(dialog.multiple ? ['--multiple', '--separator=\n'] : []),
    ],
    place,
  );
  return chosen ? output.split('\n') : null;
}

export async function saveWithZenity(dialog: SaveDialog, place: DialogPlace): Promise<string | null> {
  const { chosen, output } = await ask([...fileArguments(dialog), '--save', '--confirm-overwrite'], place);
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
export async function messageWithZenity(box: MessageBox, place: DialogPlace): Promise<number> {
  const { buttons = ['OK'], defaultButton = 0, kind = 'info' } = box;
  // Without a stated cancel button the last one serves: index 2 of three.
  const cancelButton = box.cancelButton ?? (buttons.length > 1 ? buttons.length - 1 : 0);
  const common = [
    `--title=${box.title ?? PRODUCT_NAME}`,
    `--text=${[box.message, box.detail].filter(Boolean).join('\n\n')}`,
    '--no-markup',
    '--width=420',
    `--ok-label=${buttons[defaultButton] ?? 'OK'}`,
  ];
  // With one button there is nothing to choose, so closing the box answers 0 too. A question is
  // shown as plain information here, since zenity's question has two buttons.
  if (buttons.length < 2) {
    await ask([kind === 'question' ? '--info' : `--${kind}`, ...common], place);
    return 0;
  }
  // For Save, Discard and Cancel with default 0, cancel is 2 and only Discard becomes an extra
  // button.
  const others = buttons.filter((_, index) => index !== defaultButton && index !== cancelButton);
  const { chosen, output } = await ask(
    [
      '--question',
      ...common,
      `--cancel-label=${buttons[cancelButton]}`,
      ...others.map((label) => `--extra-button=${label}`),
    ],
    place,
  );
  if (chosen) return defaultButton;
  // An extra button prints its label, so "Discard" is found at index 1. No output means cancelled
  // or closed.
  return output ? buttons.indexOf(output) : cancelButton;
}
