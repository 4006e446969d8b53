import { execFile } from 'node:child_process';
import { service, type Service } from '../feature.ts';

export interface RunOptions {
  /** The program is ended after this long; 15 seconds when absent. */
  patienceMs?: number;
  /** Given to it on its standard input. */
  input?: string;
}

/** A program that ran out of time may have done its work all the same, and one that failed may have printed something. */
export type Ran = { ok: true; stdout: string } | { ok: false; why: 'missing' | 'timeout' | 'failed'; error: string; stdout?: string };

/** The programs of the operating system, such as `osascript` and `sips`. No shell reads what they are given, and no call throws. */
export interface SystemPrograms {
  /** As `process.platform` names it. */
  platform: string;
  run(program: string, args: readonly string[], options?: RunOptions): Promise<Ran>;
  /** Runs a script of the app's own with `osascript`. Whatever comes from outside goes into `args`, which its `run` handler is given. */
  script(source: string, args: readonly string[], options?: RunOptions & { language?: 'AppleScript' | 'JavaScript' }): Promise<Ran>;
}
export const systemPrograms: Service<SystemPrograms> = service('system programs');

const mostOutput = 64 * 1024 * 1024;

function runProgram(program: string, args: readonly string[], { patienceMs = 15_000, input }: RunOptions = {}): Promise<Ran> {
  if (args.some((arg) => arg.includes('\0'))) return Promise.resolve({ ok: false, why: 'failed', error: 'A text holds a null character.' });
  return new Promise((ended) => {
    const limits = { timeout: patienceMs, killSignal: 'SIGKILL', maxBuffer: mostOutput } as const;
    const child = execFile(program, args, limits, (error, stdout, stderr) => {
      if (!error) ended({ ok: true, stdout });
      else if (error.code === 'ENOENT') ended({ ok: false, why: 'missing', error: `${program} is not on this computer.` });
      else if (error.killed) ended({ ok: false, why: 'timeout', error: `${program} did not answer in time.` });
      else ended({ ok: false, why: 'failed', error: stderr.trim() || `${program} failed (${error.code}).`, stdout });
    });
    // A program may end without reading it.
    child.stdin?.on('error', () => {}).end(input);
  });
}

/** The layer over any way of running a program; tests give it one that only imitates them. */
export function systemProgramsOver(run: SystemPrograms['run'], platform: string): SystemPrograms {
  return {
    platform,
    run,
    // After `--`, a text that begins with a dash is no option.
    script: (source, args, { language = 'AppleScript', ...options } = {}) =>
      run('osascript', ['-l', language, '-e', source, '--', ...args], options),
  };
}

export function makeSystemPrograms(): SystemPrograms {
  return systemProgramsOver(runProgram, process.platform);
}
