import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { replaceFile } from '#core/server/files.ts';
import { homeFolder, isTemporary } from '#core/server/home-folder.ts';

/** The name of the app's own server among Claude Desktop's. */
export const ownName = 'zovira';

export interface Definition {
  command?: string;
  args?: string[];
  env?: Record<string, string>;
}
interface Settings {
  mcpServers?: Record<string, Definition | undefined>;
}

/** The file in which Claude Desktop keeps its servers. */
export interface ClaudeDesktop {
  path: string;
  /** Nothing where there is no such file, or none that can be read. */
  servers(): Promise<Record<string, Definition | undefined> | undefined>;
  /** Puts the app's own server in, or takes it out. All else in the file stays as it is. */
  setOwn(definition: Definition | undefined): Promise<void>;
}
export const claudeDesktop: Service<ClaudeDesktop> = service('Claude Desktop’s settings');

function pathOf(app: App): string {
  const home = homeFolder(app);
  const onWindows = (!isTemporary(app.dataDir) && process.env['APPDATA']) || join(home, 'AppData', 'Roaming');
  const appData = process.platform === 'win32' ? onWindows : join(home, 'Library', 'Application Support');
  return join(appData, 'Claude', 'claude_desktop_config.json');
}

export function openClaudeDesktop(app: App): ClaudeDesktop {
  const path = pathOf(app);
  async function read(): Promise<Settings> {
    const settings: unknown = JSON.parse((await readFile(path, 'utf8')).trim() || '{}');
    if (!settings || typeof settings !== 'object' || Array.isArray(settings)) throw new SyntaxError('not an object');
    return settings;
  }
  return {
    path,
    servers: () =>
      read().then(
        ({ mcpServers }) => mcpServers ?? {},
        () => undefined,
      ),
    async setOwn(definition) {
      const settings = await read().catch((error: NodeJS.ErrnoException): Settings => {
        if (error.code === 'ENOENT') return {};
        throw new Error(`Claude Desktop’s config file can’t be read, so it was left as it is: ${path}`, { cause: error });
      });
      if (!definition && !settings.mcpServers?.[ownName]) return;
      await mkdir(dirname(path), { recursive: true });
      // It holds the keys of other servers, and half a file would lose them.
      const changed = { ...settings, mcpServers: { ...settings.mcpServers, [ownName]: definition } };
      replaceFile(path, `${JSON.stringify(changed, null, 2)}\n`);
    },
  };
}

/** What starts the app's own MCP server against this instance: the app's executable, as a plain runtime for scripts. */
export function ownDefinition({ port, dataDir }: App): Required<Definition> {
  return {
    command: process.execPath,
    args: [fileURLToPath(new URL('../connector/zovira-mcp.ts', import.meta.url))],
    env: { ELECTRON_RUN_AS_NODE: '1', ZOVIRA_PORT: String(port), ZOVIRA_DATA_DIR: resolve(dataDir) },
  };
}

/** An app that was moved, as from the downloads to where programs lie, is started from its new place. */
export async function followMove(app: App): Promise<void> {
  const desktop = app.use(claudeDesktop);
  const [known, own] = [(await desktop.servers())?.[ownName], ownDefinition(app)];
  const isOurs = known?.env?.['ZOVIRA_DATA_DIR'] === own.env['ZOVIRA_DATA_DIR'];
  if (isOurs && !isDeepStrictEqual(known, own)) await desktop.setOwn(own);
}
