import { eventMask, type XServer } from './server.ts';

const PLAIN_DPI = 96;

/** Screen pixels for one pixel of a page, as the desktop tells its programs: one number for all displays. */
export async function readScaleFactor(server: XServer): Promise<number> {
  const resources = (await server.bytes(server.root, 'RESOURCE_MANAGER')).toString();
  const dpi = Number(/^Xft\.dpi:\s*(\d+(\.\d+)?)/m.exec(resources)?.[1] ?? PLAIN_DPI);
  return Math.max(1, dpi / PLAIN_DPI);
}

/** Now, and after each change. */
export function followScaleFactor(server: XServer, tell: (scale: number) => void): void {
  let known: number | undefined;
  const look = async () => {
    const scale = await readScaleFactor(server);
    if (scale === known) return;
    known = scale;
    tell(scale);
  };
  server.watchRoot(eventMask.PropertyChange);
  server.listen('PropertyNotify', ({ wid, atom }) => {
    if (wid === server.root && atom === server.atoms.RESOURCE_MANAGER) void look();
  });
  void look();
}
