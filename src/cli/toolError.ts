export const EXIT = { refused: 1, wrongUsage: 2, notRunning: 3 } as const;

/** What the tool tells the user, with the code that it ends with. */
export class ToolError extends Error {
  readonly exitCode: number;

  constructor(kind: keyof typeof EXIT, message: string) {
    super(message);
    this.exitCode = EXIT[kind];
  }
}

export const wrongUsage = (message: string) => new ToolError('wrongUsage', message);
