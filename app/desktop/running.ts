import { once } from 'node:events';
import { mkdirSync, rmSync } from 'node:fs';
import { createConnection, createServer, type Server } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';

/** The private door of the shell that owns a port, for this user's other launches of the app. */
function doorOf(port: number): string {
  const { username } = userInfo();
  if (process.platform === 'win32') return `\\\\.\\pipe\\zovira-${username}-${port}`;
  const folder = join(tmpdir(), `zovira-${username}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return join(folder, `${port}.sock`);
}

/**
 * Makes this the one shell of its port, which hears what later launches are opened with. Gives nothing when there is
 * one already: that one comes forward and takes over what this launch was opened with.
 */
export async function becomeOnlyShell(port: number, opened: string, hear: (what: string) => void): Promise<Server | undefined> {
  const door = doorOf(port);
  const server = createServer((socket) => void text(socket).then(hear, () => {}));
  try {
    await once(server.listen(door), 'listening');
  } catch {
    if (await handOver(door, opened)) return undefined;
    // A crashed shell left it there.
    if (process.platform !== 'win32') rmSync(door, { force: true });
    server.once('error', (error) => console.error(`[shell] later launches can't be heard: ${error.message}`)).listen(door);
  }
  return server;
}

function handOver(door: string, what: string): Promise<boolean> {
  return new Promise((done) => {
    const socket = createConnection(door);
    socket.once('error', () => done(false));
    socket.once('connect', () => socket.end(what, () => done(true)));
  });
}
