/** One faulty part must not end the service in the middle of a dictation, so every stray error is printed and survived. */
export function surviveStrayErrors(): void {
  process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
    // The terminal that started us is gone; printing more would fail in the same way.
    if (error.code === 'EPIPE') return;
    console.error('Uncaught Exception:', error);
  });
  process.on('unhandledRejection', (reason) => console.error('Unhandled Rejection:', reason));
}
