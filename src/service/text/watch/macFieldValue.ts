import type { OutsidePrograms } from '../outsidePrograms.ts';

const ANSWER_MS = 3000;

const readingScript = (pid: number) => `tell application "System Events"
  set focusedField to value of attribute "AXFocusedUIElement" of (first application process whose unix id is ${pid})
  if focusedField is missing value then return ""
  try
    set fieldValue to value of attribute "AXValue" of focusedField
    if fieldValue is not missing value and fieldValue is not "" then return fieldValue
  end try
  try
    if (value of attribute "AXNumberOfCharacters" of focusedField) > 0 then return value of attribute "AXSelectedText" of focusedField
  end try
  return ""
end tell`;

/** What stands in the focused field of a process. Null when the system does not tell. */
export async function readMacFieldValue(
  programs: Pick<OutsidePrograms, 'run'>,
  pid: number,
): Promise<string | null> {
  const { code, stdout } = await programs.run('osascript', ['-e', readingScript(pid)], {
    timeoutMs: ANSWER_MS,
  });
  return code === 0 ? stdout.replace(/\n$/, '') : null;
}
