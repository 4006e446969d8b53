import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { chromium, findProgram } from '#core/server/platform/programs.ts';
import type { Config } from '#core/shared/config.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { McpServer } from '../../shared/config.ts';
import type { CatalogCard, Param, Readiness, ServerStatus } from '../../shared/connections.ts';

/** A connection that the app vouches for. Where the app understands the data itself, it is built in and has no entry. */
export interface Entry extends Pick<CatalogCard, 'id' | 'name' | 'icon' | 'what' | 'out'> {
  after?: string;
  param?: Param;
  platforms: string[];
  /** The command that starts it, and the runtime that brings that command. */
  bin: string;
  needs: keyof typeof RUNTIMES;
  /** `{key}` stands for the parameter. */
  args: string[];
  /** A file without which it is not offered. */
  script?: string;
  /** What it is for, as the chat is told. */
  when: string;
}

const again = 'then come back and press Check again.';
export const RUNTIMES: Record<'bun' | 'node', { label: string; how: string }> = {
  bun: {
    label: 'Bun',
    how:
      process.platform === 'win32'
        ? `Open PowerShell and paste: powershell -c "irm bun.sh/install.ps1 | iex" — ${again}`
        : `Open Terminal and paste: curl -fsSL https://bun.sh/install | bash (or brew install oven-sh/bun/bun if you use Homebrew) — ${again}`,
  },
  node: { label: 'Node.js', how: `Install Node.js from https://nodejs.org (the LTS download), ${again}` },
};

/** From the sources and from the bundle alike. Bun can't read a packed archive, and gets the copy beside it. */
const appleScript = join(import.meta.dirname.replace(/[\\/](bundle|app[\\/]ai[\\/].*)$/, ''), 'app/ai/mcp/vendor/apple-mcp.js').replace(
  /\.asar(?=[\\/])/,
  '.asar.unpacked',
);
const everywhere = ['darwin', 'win32', 'linux'];

/** Packages are named with their version: what runs is what was looked at. */
export const CATALOG: Entry[] = [
  {
    id: 'apple',
    name: 'Apple apps',
    icon: 'calendar',
    what: 'Lets the chat look into Calendar, Reminders, Notes and Contacts on this Mac.',
    out: 'What the chat reads there goes to your AI provider with your question.',
    after: 'macOS will ask once for each app.',
    platforms: ['darwin'],
    bin: 'bun',
    needs: 'bun',
    args: [appleScript],
    script: appleScript,
    when: 'the Calendar, Reminders, Notes and Contacts apps of this Mac',
  },
  {
    id: 'browser',
    name: 'Web browser',
    icon: 'globe',
    what: 'Lets the chat open a site in a browser window of its own, and read pages that a plain search can’t.',
    out: 'The sites are visited from this computer; what they show goes to your AI provider.',
    after: 'the first start downloads it, which takes a minute.',
    platforms: everywhere,
    bin: 'npx',
    needs: 'node',
    get args() {
      // By itself it takes Chrome alone, and many have another one.
      const browser = findProgram(chromium);
      return ['-y', '@playwright/mcp@0.0.86', '--isolated', ...(browser ? ['--executable-path', browser] : [])];
    },
    when: 'opening and clicking through a live website',
  },
  {
    id: 'hosted',
    name: 'A service with an MCP address',
    icon: 'link',
    what: 'Lets the chat use a service that gives you an MCP address, such as e-signature, a wiki or a ticket system.',
    out: 'What the chat asks of it goes to that service, and its answers go to your AI provider.',
    after: 'your browser opens so that you can sign in.',
    param: { key: 'url', label: 'The MCP address that the service gives you', def: '' },
    platforms: everywhere,
    bin: 'npx',
    needs: 'node',
    args: ['-y', 'mcp-remote@0.15.1', '{url}'],
    when: 'what is kept in another online service, such as e-signature, a wiki or a ticket system',
  },
];

const isOffered = ({ platforms, script }: Entry): boolean => platforms.includes(process.platform) && (!script || existsSync(script));

/** An app that is started from the Dock has none of the shell's PATH. */
function candidateDirs(): Set<string> {
  const { PATH = '', ProgramFiles = 'C:\\Program Files', APPDATA } = process.env;
  const home = (...path: string[]): string => join(homedir(), ...path);
  const onPath = PATH.split(delimiter).filter(Boolean);
  if (process.platform === 'win32')
    return new Set([...onPath, join(ProgramFiles, 'nodejs'), join(APPDATA ?? home('AppData', 'Roaming'), 'npm'), home('.bun', 'bin')]);
  const versions = [home('.nvm/versions/node'), home('.fnm/node-versions')]
    .filter((folder) => existsSync(folder))
    .flatMap((folder) =>
      readdirSync(folder).flatMap((version) => [join(folder, version, 'bin'), join(folder, version, 'installation/bin')]),
    );
  return new Set([
    ...onPath,
    '/opt/homebrew/bin',
    '/usr/local/bin',
    home('.bun/bin'),
    home('.volta/bin'),
    '/usr/bin',
    ...versions,
    home('.local/bin'),
  ]);
}

/** The whole path of a runtime's command; empty when it is not installed. */
export function findBin(name: string): string {
  const names = process.platform === 'win32' ? [`${name}.cmd`, `${name}.exe`, name] : [name];
  const paths = [...candidateDirs()].flatMap((folder) => names.map((one) => join(folder, one)));
  return paths.find((path) => existsSync(path) && statSync(path).isFile()) ?? '';
}

export function entry(id: string | undefined): Entry | null {
  return CATALOG.find((one) => one.id === id) ?? null;
}

/** Whether an entry can run here; `bin` is then the whole path of its command. */
export function preflight(id: string): Readiness & { bin: string; error: string } {
  const found = entry(id);
  const nothing = { ready: false, bin: '', missing: '', missingLabel: '', how: '', error: '' };
  if (!found) return { ...nothing, error: 'not in the catalog' };
  if (!isOffered(found)) return { ...nothing, error: `${found.name} is not available on this computer` };
  const bin = findBin(found.bin);
  const { label, how } = RUNTIMES[found.needs];
  return bin
    ? { ...nothing, ready: true, bin }
    : { ...nothing, missing: found.needs, missingLabel: label, how, error: `${label} is not installed yet` };
}

const isOf =
  ({ id }: Entry) =>
  (server: { id: string; catalog?: string }): boolean =>
    server.catalog === id || server.id === id;

export function list(servers: readonly ServerStatus[]): CatalogCard[] {
  return CATALOG.filter(isOffered).map((one) => {
    const { id, name, icon, what, out, after = '', param = null } = one;
    const { ready, missing, missingLabel, how } = preflight(id);
    const server = servers.find(isOf(one)) ?? null;
    return { id, name, icon, what, out, after, param, ready, missing, missingLabel, how, connected: Boolean(server), server };
  });
}

/** The server to save for an entry. */
export function build(id: string, params: Record<string, string> = {}): McpServer {
  const { bin, error } = preflight(id);
  if (error) throw new Error(error);
  const { name, param, args } = entry(id)!;
  const typed = param ? (params[param.key] ?? param.def).trim().replace(/^~(?=$|[\\/])/, () => homedir()) : '';
  const value = param?.key === 'url' ? wholeAddress(typed) : typed;
  if (param && !value) throw new Error(param.label);
  if (param?.key === 'url' && !/^https?:\/\/\S+$/i.test(value)) throw new Error(`“${typed.slice(0, 60)}” is no web address.`);
  const filled = args.map((arg) => (param && arg === `{${param.key}}` ? value : arg));
  return { id, name, command: bin, args: filled, env: {}, enabled: true, from: 'catalog', catalog: id };
}

/** A saved server with the catalogue's command of today, so that every install follows when that changes. */
export function current(server: McpServer): McpServer {
  const found = entry(server.catalog);
  const bin = found && !found.param && preflight(found.id).bin;
  return bin ? { ...server, command: bin, args: [...found.args] } : server;
}

export function hint(servers: readonly McpServer[], { mcpHint }: Config): string {
  const open = CATALOG.filter((one) => isOffered(one) && !servers.some((server) => server.enabled && isOf(one)(server)));
  if (mcpHint === false || !open[0]) return '';
  const marker = ({ id }: Entry): string => `[[connect:${id}]]`;
  return [
    'CONNECTIONS NOT YET SET UP. zovira can be connected to the following:',
    `${open.map((one) => `${one.name} — for ${one.when} ${marker(one)}`).join('; ')}.`,
    'When the person asks for something that only one of these could answer and none of your tools covers it, say in one sentence',
    `that you cannot see that yet, and end your reply with that connection’s marker exactly as written, such as ${marker(open[0])};`,
    'the app shows it as a Connect button. Otherwise never mention these connections, and never guess what they would have said.',
  ].join(' ');
}
