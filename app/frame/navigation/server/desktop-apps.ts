import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, delimiter, extname, join } from 'node:path';
import type { Command } from '#core/server/platform/os-open.ts';

/** A program on this computer: how it is brought to the front, and where its picture lies. */
export interface DesktopApp {
  start: Command;
  icon?: string | undefined;
}

async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true }).catch(() => []);
  return entries.map((entry) => join(folder, entry));
}

const same = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase();

/** The folders in which a Linux desktop looks for programs and their icons. */
function dataFolders(env: NodeJS.ProcessEnv): string[] {
  return [
    env['XDG_DATA_HOME'] || join(homedir(), '.local/share'),
    ...(env['XDG_DATA_DIRS'] || '/usr/local/share:/usr/share').split(delimiter),
  ];
}

/** The first group of a desktop entry, which describes the program itself. */
function entryOf(text: string): Map<string, string> {
  const lines = (text.split(/^\[Desktop Entry\]$/m)[1] ?? '').split(/^\[/m)[0]?.split('\n') ?? [];
  return new Map(
    lines
      .filter((line) => /^[\w-]+\s*=/.test(line))
      .map((line) => [line.slice(0, line.indexOf('=')).trim(), line.slice(line.indexOf('=') + 1).trim()]),
  );
}

/** The words of a command line, without the places for files to open. */
export function commandOf(line: string): Command | undefined {
  const words = (line.match(/"(?:\\.|[^"\\])*"|\S+/g) ?? []).map((word) =>
    word.startsWith('"') ? word.slice(1, -1).replace(/\\(.)/g, '$1') : word,
  );
  const [program, ...args] = words.filter((word) => !/^%[a-z]$/i.test(word)).map((word) => word.replaceAll('%%', '%'));
  return program ? { program, args } : undefined;
}

async function iconFile(name: string | undefined, folders: string[]): Promise<string | undefined> {
  if (!name || name.startsWith('/')) return name;
  const places = ['128x128', '64x64', '48x48', 'scalable', '256x256', '32x32'].map((size) => join('icons/hicolor', size, 'apps'));
  for (const folder of folders.flatMap((data) => [...places, 'pixmaps'].map((place) => join(data, place)))) {
    const found = (await readdir(folder).catch(() => [])).find(
      (file) => basename(file, extname(file)) === name && /\.(png|svg)$/.test(file),
    );
    if (found) return join(folder, found);
  }
  return undefined;
}

async function onLinux(name: string, env: NodeJS.ProcessEnv): Promise<DesktopApp | undefined> {
  const folders = dataFolders(env);
  for (const folder of folders) {
    for (const file of await filesIn(join(folder, 'applications'))) {
      if (!file.endsWith('.desktop')) continue;
      const entry = entryOf(await readFile(file, 'utf8').catch(() => ''));
      const start = commandOf(entry.get('Exec') ?? '');
      if (start && (same(entry.get('Name') ?? '', name) || same(basename(file, '.desktop'), name)))
        return { start, icon: await iconFile(entry.get('Icon'), folders) };
    }
  }
  return undefined;
}

async function onWindows(name: string, env: NodeJS.ProcessEnv): Promise<DesktopApp | undefined> {
  const menus = [env['APPDATA'], env['ProgramData']].flatMap((folder) =>
    folder ? [join(folder, 'Microsoft/Windows/Start Menu/Programs')] : [],
  );
  const links = (await Promise.all(menus.map(filesIn))).flat();
  const link = links.find((file) => same(basename(file, '.lnk'), name) && file.endsWith('.lnk'));
  return link ? { start: { program: 'explorer.exe', args: [link] } } : undefined;
}

/** The system finds a program by its name wherever it lies; only its picture is looked for in the usual folders. */
async function onMac(name: string): Promise<DesktopApp> {
  const start = { program: 'open', args: ['-a', name] };
  for (const folder of [
    '/Applications',
    '/Applications/Utilities',
    '/System/Applications',
    '/System/Applications/Utilities',
    join(homedir(), 'Applications'),
  ]) {
    const bundle = (await readdir(folder).catch(() => [])).find((file) => same(basename(file, '.app'), name));
    if (!bundle) continue;
    const resources = join(folder, bundle, 'Contents/Resources');
    const icons = (await readdir(resources).catch(() => [])).filter((file) => file.endsWith('.icns'));
    const icon = icons.find((file) => /icon/i.test(file) || same(basename(file, '.icns'), name)) ?? icons[0];
    return { start, icon: icon && join(resources, icon) };
  }
  return { start };
}

/** The program that the user's desktop knows under this name. */
export function findApp(
  name: string,
  platform: string = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): Promise<DesktopApp | undefined> {
  if (platform === 'darwin') return onMac(name);
  return platform === 'win32' ? onWindows(name, env) : onLinux(name, env);
}
