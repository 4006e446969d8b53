import { spawn, type SpawnOptions } from 'node:child_process';
import { posix } from 'node:path';

export interface Command {
  program: string;
  args: string[];
  options?: SpawnOptions;
}
export interface OsOpen {
  /** Opens a folder, or a file with its default program; false when nothing was started. A Mac can be told another program. */
  open(target: string, program?: string): boolean;
  /** Shows a file selected in its folder. */
  reveal(file: string): boolean;
}

const backslashed = (path: string): string => path.replaceAll('/', '\\');

export function openCmd(target: string, platform: string = process.platform, program = ''): Command | undefined {
  if (!target) return undefined;
  if (platform === 'darwin') return { program: 'open', args: [...(program ? ['-a', program] : []), target] };
  if (platform === 'win32') return { program: 'explorer.exe', args: [backslashed(target)] };
  return { program: 'xdg-open', args: [target] };
}

export function revealCmd(file: string, platform: string = process.platform): Command | undefined {
  if (!file) return undefined;
  if (platform === 'darwin') return { program: 'open', args: ['-R', file] };
  if (platform !== 'win32') return { program: 'xdg-open', args: [posix.dirname(file)] };
  // The file manager reads this as one argument of its own making, which added quotes would break.
  const select = `/select,"${backslashed(file.replaceAll('"', ''))}"`;
  return { program: 'explorer.exe', args: [select], options: { windowsVerbatimArguments: true } };
}

export function make(runner: typeof spawn = spawn): OsOpen {
  const run = (command: Command | undefined): boolean => {
    if (!command) return false;
    try {
      const child = runner(command.program, command.args, { detached: true, stdio: 'ignore', ...command.options });
      child.on('error', () => {});
      child.unref();
      return true;
    } catch {
      return false;
    }
  };
  return { open: (target, program) => run(openCmd(target, process.platform, program)), reveal: (file) => run(revealCmd(file)) };
}
