import { posix, win32 } from 'node:path';

/** The administrator's folder, where a standard user can neither change nor delete a file. */
export function machineDir(platform: string, env: NodeJS.ProcessEnv = process.env): string {
  if (env['ZOVIRA_MACHINE_DIR']) return env['ZOVIRA_MACHINE_DIR'];
  if (platform === 'darwin') return '/Library/Application Support/zovira';
  return platform === 'win32' ? win32.join(env['ProgramData']?.trim() || 'C:\\ProgramData', 'zovira') : '/etc/zovira';
}
export function machineFile(name: string, platform: string, env?: NodeJS.ProcessEnv): string {
  return (platform === 'win32' ? win32 : posix).join(machineDir(platform, env), name);
}
