/** One faulty part must not end the service in the middle of a dictation, so every stray error is printed and survived. */
export function surviveStrayErrors(): void {
  // A terminal or a log that was closed: to print that would fail the same way, again and again without end
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
  process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
    console.error('Uncaught Exception:', String(error));
    // A pipe that closed has no place in the code to look at
    if (error?.code !== 'EPIPE') console.error('Error stack:', error);
  });
  process.on('unhandledRejection', (reason, promise) =>
    console.error('Unhandled Rejection at:', promise, 'reason:', reason),
  );
}
