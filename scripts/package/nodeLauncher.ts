import { shellQuoted } from '../../src/shared/shellQuoted.ts';

/**
 * The Node.js that a package brings along, beside all that it runs. The ending lets the application find the script that
 * starts it, which has the plain name.
 */
export const PACKAGED_NODE = 'orvane-app';

/**
 * A program two folders below the package's own that runs a script, named from there. It takes the package's Node.js, or
 * in a source tree the one that built it, or any. `self` tells the shell where the program lies.
 */
export const nodeLauncher = (script: string, self = '$0'): string => `#!/bin/sh
self=${self}
here=\${self%/*}
node=$here/../../${PACKAGED_NODE}
[ -x "$node" ] || node=${shellQuoted(process.execPath)}
[ -x "$node" ] || node=node
exec "$node" "$here/${script}" "$@"
`;
