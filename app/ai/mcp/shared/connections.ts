import { route, type Route } from '#core/shared/route.ts';
import type { McpServer } from './config.ts';

export interface ServerStatus extends Pick<McpServer, 'id' | 'name' | 'command' | 'args' | 'enabled'> {
  /** `catalog`, `claude-desktop` or `manual`. */
  from: string;
  catalog: string;
  running: boolean;
  /** How many it offers; known while it runs. */
  tools: number | null;
  lastUsed: string;
  lastError: string;
}

/** Whether the program that a connection runs on is there, and how to get it when not. */
export interface Readiness {
  ready: boolean;
  missing: string;
  missingLabel: string;
  how: string;
}

/** One value that is asked before connecting. */
export interface Param {
  key: string;
  label: string;
  def: string;
}

/** A connection that the app vouches for, as the Connections page shows it. */
export interface CatalogCard extends Readiness {
  id: string;
  name: string;
  icon: string;
  /** What it lets the app do, and what leaves the computer when it is used. */
  what: string;
  out: string;
  /** What to do once it is connected. */
  after: string;
  param: Param | null;
  connected: boolean;
  server: Pick<ServerStatus, 'id' | 'enabled' | 'running' | 'tools' | 'lastError' | 'args'> | null;
}

export interface Connections {
  ok: true;
  servers: ServerStatus[];
  catalog: CatalogCard[];
  /** Where Claude Desktop keeps its servers on this computer. */
  claudeDesktopConfig: string;
}
export interface Tested {
  ok: true;
  name: string;
  tools: { name: string; description: string }[];
}
/** The values of its environment come back masked. */
interface Saved {
  ok: true;
  server: McpServer;
}

const path = '/api/mcp/servers';
export const connectionList: Route<object, Connections> = route('GET', path);
// One address takes these; `op` tells them apart.
export const importServers: Route<{ op: 'import_claude' }, { ok: true; added: string[]; total: number }> = route('POST', path);
export const preflightEntry: Route<{ op: 'preflight'; id: string }, Readiness & { ok: true; bin: string; error: string }> = route(
  'POST',
  path,
);
export const connectEntry: Route<{ op: 'connect'; id: string; params?: Record<string, string> }, Saved & { after: string }> = route(
  'POST',
  path,
);
export const saveServer: Route<{ op: 'save'; server: Partial<McpServer> }, Saved> = route('POST', path);
export const removeServer: Route<{ op: 'remove'; id: string }, { ok: true; total: number }> = route('POST', path);
export const testServer: Route<{ op: 'test'; id: string }, Tested> = route('POST', path);
/** Without `enabled`, to the other state than it has. */
export const toggleServer: Route<{ op: 'toggle'; id: string; enabled?: boolean | undefined }, { ok: true; enabled: boolean }> = route(
  'POST',
  path,
);

/** Whether Claude Desktop knows the app's own MCP server, and at which port it looks for the app. */
export const claudeDesktopState: Route<object, { ok: true; installed: boolean; port: number | null; thisPort: number }> = route(
  'GET',
  '/api/mcp/claude-desktop',
);
export const connectClaudeDesktop: Route<{ remove?: boolean }, { ok: true; port?: number }> = route('POST', '/api/mcp/claude-desktop');
