import { spawn } from 'node:child_process';
import type { Command } from '#core/server/platform/os-open.ts';

/** A program that is still there after this long has started. */
const settledMs = 1000;

/** Starts a program on its own feet; true when it runs, or came to its end without complaint. */
export function startApp({ program, args, options }: Command): Promise<boolean> {
  return new Promise((started) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', ...options });
    const settled = setTimeout(() => started(true), settledMs);
    child.on('error', () => started(false));
    // the Windows file manager ends with 1 whatever it did
    child.on('exit', (code) => {
      clearTimeout(settled);
      started(code === 0 || program === 'explorer.exe');
    });
    child.unref();
  });
}
