import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, rmSync } from 'node:fs';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

/** The launches of the app that come after this one. Who isn't heard waits, and starts by itself once this one has ended. */
export interface LaterLaunches {
  /** Hears what each was opened with, those that wait already included; nobody hears them without a listener. */
  hear(listener?: (what: string) => void): void;
  end(): void;
}

/** The private door of the shell that owns a port or a book, for this user's other launches of the app. */
function doorOf(owned: string): string {
  const { username } = userInfo();
  if (process.platform === 'win32') return `\\\\.\\pipe\\zovira-${username}-${owned}`;
  const folder = join(tmpdir(), `zovira-${username}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return join(folder, `${owned}.sock`);
}

/**
 * Makes this the one shell of its port and of its book. Gives nothing when there is one already: that one comes forward
 * and takes over what this launch was opened with.
 */
export async function becomeOnlyShell(port: number, dataDir: string, opened: string): Promise<LaterLaunches | undefined> {
  const { take, ...launches } = hearLaunches();
  for (const owned of [String(port), createHash('sha256').update(dataDir).digest('hex').slice(0, 16)]) {
    if (await isFree(doorOf(owned), opened, take())) continue;
    launches.end();
    return undefined;
  }
  return launches;
}

function hearLaunches(): LaterLaunches & { take(): Server } {
  const doors: Server[] = [];
  const waiting = new Map<Socket, string>();
  let tell: ((what: string) => void) | undefined;
  const answer = (): void => {
    if (!tell) return;
    for (const [socket, what] of waiting) {
      socket.end(heard);
      tell(what);
    }
    waiting.clear();
  };
  const come = (socket: Socket): void => {
    socket.on('error', () => {}).once('close', () => waiting.delete(socket));
    void textOf(socket).then((what) => {
      waiting.set(socket, what);
      answer();
    });
  };
  return {
    take: () => doors[doors.push(createServer({ allowHalfOpen: true }, come)) - 1] as Server,
    hear(listener) {
      tell = listener;
      answer();
    },
    end() {
      for (const door of doors) door.close();
      for (const socket of waiting.keys()) socket.destroy();
    },
  };
}

const heard = 'heard';
/** A shell that crashed leaves its door there, and another launch may be as quick to take it. */
const mostTries = 3;

async function isFree(door: string, opened: string, server: Server): Promise<boolean> {
  for (let tries = 1; ; tries += 1) {
    try {
      await once(server.listen(door), 'listening');
      return true;
    } catch (error) {
      if (await handOver(door, opened)) return false;
      if (tries === mostTries) console.error(`[shell] later launches can't be heard: ${(error as Error).message}`);
      if (tries === mostTries) return true;
      if (process.platform !== 'win32') rmSync(door, { force: true });
    }
  }
}

/** False when nobody is there, or when the one who was has ended. */
async function handOver(door: string, what: string): Promise<boolean> {
  const socket = createConnection({ path: door, allowHalfOpen: true }).on('error', () => {});
  socket.end(what);
  return (await textOf(socket)) === heard;
}

/** All that the other end says. The socket stays open for the answer, which a reader of the whole stream would prevent. */
function textOf(socket: Socket): Promise<string> {
  return new Promise((done) => {
    let said = '';
    socket.setEncoding('utf8').on('data', (chunk: string) => void (said += chunk));
    for (const end of ['end', 'close']) socket.once(end, () => done(said));
  });
}
