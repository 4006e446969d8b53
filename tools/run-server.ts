import { spawn, type ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { mintOpenAddress } from '#core/shared/server.ts';
import { serverFlags } from '#core/shared/server-flags.ts';
import { root } from './build-page.ts';

export interface RunningServer {
  process: ChildProcess;
  /** Ends with no slash. */
  address: string;
  /** The launch key, for requests of one's own. */
  key: string;
  /** An address that lets one browser in, once. */
  invite(): Promise<string>;
  /** Ends it as the system would, and waits until it is gone. */
  stop(signal?: NodeJS.Signals): Promise<void>;
}

export interface ServerSettings {
  dataDir: string;
  /** 0 takes any free port. */
  port?: number;
  key?: string;
  /** Gets every line that the server says. */
  log?(line: string): void;
  environment?: Record<string, string>;
  /** What to start in place of the server's source, such as its bundle. */
  script?: string;
}

/** Starts the real server in a process of its own and waits until it listens. */
export async function runServer(settings: ServerSettings): Promise<RunningServer> {
  const { dataDir, port = 0, key = randomBytes(24).toString('hex'), log = () => {}, script = join(root, 'app/server-entry.ts') } = settings;
  const server = spawn(process.execPath, [...serverFlags, script], {
    cwd: root,
    env: { ...process.env, ZOVIRA_DATA_DIR: dataDir, ZOVIRA_PORT: String(port), ZOVIRA_API_KEY: key, ...settings.environment },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // Nobody else would end it when its starter is cut short.
  const end = (): unknown => server.kill('SIGKILL');
  process.once('exit', end);
  const ended = new Promise<void>((done) => server.once('close', () => done(void process.off('exit', end))));
  const said: string[] = [];
  const address = await new Promise<string>((listening, failed) => {
    for (const output of [server.stdout, server.stderr]) {
      createInterface({ input: output }).on('line', (line) => {
        said.push(line);
        log(line);
        const [, found] = /^\[server\] (http:\S+) after/.exec(line) ?? [];
        if (found) listening(found);
      });
    }
    void ended.then(() => {
      const why = said.slice(-5).join('\n') || `The server ended (${server.signalCode ?? server.exitCode}).`;
      failed(new Error(why, { cause: server.exitCode }));
    });
  });
  return {
    process: server,
    address,
    key,
    async invite() {
      const minted = await fetch(address + mintOpenAddress.path, { method: 'POST', headers: { 'x-zv-key': key }, body: '{}' });
      return ((await minted.json()) as { address: string }).address;
    },
    async stop(signal = 'SIGTERM') {
      server.kill(signal);
      await ended;
    },
  };
}
