import { execFile } from 'node:child_process';
import { readdir, readFile, readlink, realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** A process that listens on a port. */
export interface Listener {
  id: number;
  command: string;
  /** The folder that relative paths in the command start from, where the system tells it. */
  folder: string;
}

/** The other processes that listen on the port; a client that is connected to it is none of them. */
export async function listenersOn(port: number): Promise<Listener[]> {
  const found = process.platform === 'linux' ? await fromProc(port) : await fromLsof(port);
  return found.filter(({ id }) => id !== process.pid);
}

/** Whether an argument of the process's command is this very script. */
export async function runsScript({ command, folder }: Listener, script: string): Promise<boolean> {
  const aim = await realpath(script).catch(() => script);
  if (command.includes(aim)) return true;
  const paths = await Promise.all(command.split(' ').map((part) => realpath(resolve(folder, part)).catch(() => '')));
  return paths.includes(aim);
}

const listening = '0A';

async function fromProc(port: number): Promise<Listener[]> {
  const tables = await Promise.all(['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')));
  const end = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  const rows = tables
    .join('\n')
    .split('\n')
    .map((line) => line.trim().split(/\s+/));
  const sockets = new Set(rows.filter((row) => row[1]?.endsWith(end) && row[3] === listening).map((row) => `socket:[${row[9]}]`));
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const holds = await Promise.all(ids.map((id) => holdsOne(id, sockets)));
  return Promise.all(
    ids
      .filter((_, index) => holds[index])
      .map(async (id) => ({
        id: Number(id),
        command: (await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')).replaceAll('\0', ' '),
        folder: await readlink(`/proc/${id}/cwd`).catch(() => '/'),
      })),
  );
}

async function holdsOne(id: string, sockets: Set<string>): Promise<boolean> {
  const files = await readdir(`/proc/${id}/fd`).catch(() => []);
  const targets = await Promise.all(files.map((file) => readlink(`/proc/${id}/fd/${file}`).catch(() => '')));
  return targets.some((target) => sockets.has(target));
}

async function fromLsof(port: number): Promise<Listener[]> {
  const listed = await run('lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-t']).catch((error: NodeJS.ErrnoException) => {
    // It ends with 1 when it finds nothing.
    if (error.code === 'ENOENT') throw error;
    return { stdout: '' };
  });
  return Promise.all(
    listed.stdout
      .split(/\s+/)
      .filter(Boolean)
      .map(async (id) => {
        const told = await run('ps', ['-p', id, '-o', 'args=']).catch(() => ({ stdout: '' }));
        return { id: Number(id), command: told.stdout.trim(), folder: '/' };
      }),
  );
}
