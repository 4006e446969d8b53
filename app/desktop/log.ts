import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';

const mostBytes = 2 * 1024 * 1024;

export interface Log {
  /** Opens the file and copies into it whatever these streams are given. Called before anything writes. */
  _logInit(streams: Pick<NodeJS.WriteStream, 'write'>[], version: string, os: string): void;
  /** Appends one write, every line with its time. A failure turns the log off for the rest of the run. */
  _logWrite(chunk: string | Uint8Array): void;
}

/** The file that the server's support report reads, too. */
export function logPath(dataDir: string): string {
  return join(dataDir, 'out', 'logs', 'zovira.log');
}

export function makeLog(dataDir: string): Log {
  const file = logPath(dataDir);
  let isOn = false;
  let bytes = 0;

  const unlessItFails = (work: () => void): void => {
    try {
      work();
    } catch {
      isOn = false;
    }
  };
  const rotateWhenFull = (): void => {
    if (bytes < mostBytes) return;
    renameSync(file, `${file}.1`);
    bytes = 0;
  };
  const append = (text: string): void => {
    appendFileSync(file, text);
    bytes += Buffer.byteLength(text);
    rotateWhenFull();
  };

  function _logWrite(chunk: string | Uint8Array): void {
    if (!isOn) return;
    const text = (typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString()).replace(/\n+$/, '');
    if (!text) return;
    const time = new Date().toISOString();
    unlessItFails(() =>
      append(
        text
          .split('\n')
          .map((line) => `${time} ${line}\n`)
          .join(''),
      ),
    );
  }

  return {
    _logWrite,
    _logInit(streams, version, os) {
      unlessItFails(() => {
        mkdirSync(join(file, '..'), { recursive: true });
        bytes = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
        rotateWhenFull();
        for (const stream of streams) {
          const write = stream.write.bind(stream) as (...given: unknown[]) => boolean;
          stream.write = (...given: [chunk: string | Uint8Array, ...more: unknown[]]) => {
            _logWrite(given[0]);
            return write(...given);
          };
        }
        isOn = true;
        append(`\n${new Date().toISOString()} ── zovira ${version} starting on ${os} ──\n`);
      });
    },
  };
}
