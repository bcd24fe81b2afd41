import module from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

const { enableCompileCache } = module as typeof module & { enableCompileCache?(folder: string): unknown };

// From version 22 on Node.js keeps the compiled form of what is loaded from here on, which makes the next start quicker.
enableCompileCache?.(join(homedir(), '.cache/orvane/compiled'));
await import('./runApplication.ts');
