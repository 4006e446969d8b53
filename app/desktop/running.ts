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

/** Lets a later launch hand over what it was opened with. */
export function listenForLaunches(port: number, opened: (what: string) => void): Server {
  const door = doorOf(port);
  const server = createServer((socket) => void text(socket).then(opened, () => {}));
  // What a crashed shell left there keeps the next one out.
  if (process.platform !== 'win32') rmSync(door, { force: true });
  return server.on('error', (error) => console.error(`[shell] a second launch can't be heard: ${error.message}`)).listen(door);
}

/** Brings the shell that owns the port forward. False when there is none. */
export function bringRunningForward(port: number, what: string): Promise<boolean> {
  return new Promise((done) => {
    const socket = createConnection(doorOf(port));
    socket.once('error', () => done(false));
    socket.once('connect', () => socket.end(what, () => done(true)));
  });
}
