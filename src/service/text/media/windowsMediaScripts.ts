export const UNAVAILABLE = 'GSMTC_FAIL';

const MANAGER = 'Windows.Media.Control.GlobalSystemMediaTransportControlsSessionManager';
const IS_PLAYING = 4;

/** Prints `UNAVAILABLE` when anything but a single session fails. */
const withSessions = (...lines: string[]) =>
  [
    'try {',
    'Add-Type -AssemblyName System.Runtime.WindowsRuntime;',
    "$asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object { $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation`1' } | Select-Object -First 1;",
    'function Wait-For($operation, $type) { $task = $asTask.MakeGenericMethod($type).Invoke($null, @($operation)); [void]$task.Wait(-1); $task.Result };',
    `$null = [${MANAGER}, Windows.Media.Control, ContentType = WindowsRuntime];`,
    `$manager = Wait-For ([${MANAGER}]::RequestAsync()) ([${MANAGER}]);`,
    ...lines,
    `} catch { '${UNAVAILABLE}' }`,
  ].join(' ');

const forEachSession = (work: string) =>
  `foreach ($session in $manager.GetSessions()) { try { ${work} } catch {} };`;

/** Prints the programs that it paused, with bars between them. */
export const PAUSE_SCRIPT = withSessions(
  '$paused = @();',
  forEachSession(
    `if ([int]$session.GetPlaybackInfo().PlaybackStatus -eq ${IS_PLAYING} -and (Wait-For ($session.TryPauseAsync()) ([bool]))) { $paused += $session.SourceAppUserModelId }`,
  ),
  "$paused -join '|'",
);

export const resumeScript = (programs: readonly string[]) =>
  withSessions(
    `$paused = @(${programs.map(literal).join(',')});`,
    forEachSession(
      'if ($paused -contains $session.SourceAppUserModelId) { [void](Wait-For ($session.TryPlayAsync()) ([bool])) }',
    ),
    "'OK'",
  );

export const MEDIA_KEY_SCRIPT = [
  `$keyboard = Add-Type -PassThru -Namespace Orvane -Name Keyboard -MemberDefinition '[DllImport("user32.dll")] public static extern void keybd_event(byte key, byte scan, uint flags, UIntPtr extra);';`,
  '$keyboard::keybd_event(0xB3, 0, 1, [UIntPtr]::Zero);',
  '$keyboard::keybd_event(0xB3, 0, 3, [UIntPtr]::Zero)',
].join(' ');

/** PowerShell ends a text at any of these quotes, unless it is doubled. */
const literal = (text: string) => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
