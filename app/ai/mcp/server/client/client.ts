import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { ledger } from '#core/server/outbound.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { ToolDefinition } from '#ai/tools/shared/tool.ts';
import type { McpServer } from '../../shared/config.ts';
import type { ServerStatus, Tested } from '../../shared/connections.ts';
import type { ConnectedTools } from '../door.ts';
import { current, hint } from './catalog.ts';
import { CALL_MS, connect, type Connection, type ToolResult } from './connection.ts';

const IDLE_MS = 10 * 60_000;
const listKeptMs = 60_000;
/** How long a question waits for a server that is starting. A later one has the tools that this one goes without. */
const QUESTION_MS = 8000;
/** Longer than any call: a server that is still at work is not asked whether it is there. */
const restMs = 60_000;

/** The connected servers. Each is started when it is first used, and stopped when it was idle for a while. */
export interface McpClient extends ConnectedTools {
  servers(): McpServer[];
  status(): ServerStatus[];
  test(id: string): Promise<Tested>;
  /** Saves another list; a server whose entry changed starts anew at its next use. */
  change(next: (servers: McpServer[]) => McpServer[]): Promise<McpServer[]>;
  stopAll(): Promise<void>;
}
export const mcpClient: Service<McpClient> = service('the MCP client');

interface Running {
  ready: Promise<Connection>;
  /** The same for a question and for a call, which don't wait until a user has signed in. */
  asked: Promise<Connection>;
  called: Promise<Connection>;
  start: AbortController;
  toolCount?: number;
  idle: NodeJS.Timeout;
}
interface Offered {
  definition: ToolDefinition;
  server: McpServer;
  /** The tool's name at its server. */
  own: string;
}

function serversIn({ mcpServers }: Config): McpServer[] {
  const saved: Partial<McpServer>[] = Array.isArray(mcpServers) ? mcpServers : [];
  return saved.flatMap((server) => {
    const { id, command, name, args = [], env = {}, enabled } = server ?? {};
    return id && command ? [current({ ...server, id, command, name: name || id, args, env, enabled: enabled !== false })] : [];
  });
}

function textOf(result: ToolResult): string {
  if (!Array.isArray(result.content)) return JSON.stringify(result);
  return result.content.flatMap(({ type, text = '' }) => (type === 'text' ? text : type ? `[${type}]` : [])).join('\n');
}

export function makeMcpClient(app: App): McpClient {
  const running = new Map<string, Running>();
  const health = new Map<string, { lastUsed?: string; lastError?: string }>();
  let listed: { at: number; version: number; tools: Promise<Offered[]> } | undefined;
  const servers = (): McpServer[] => serversIn(app.loadConfig());
  const now = (): string => new Date(app.now()).toISOString();

  async function stop(id: string, which: Running | undefined = running.get(id)): Promise<void> {
    if (!which || running.get(id) !== which) return;
    running.delete(id);
    clearTimeout(which.idle);
    which.start.abort();
    await which.ready.then((connection) => connection.close()).catch(() => {});
  }

  function start(server: McpServer): Running {
    const end = (): void => void stop(server.id, started);
    const begun = new AbortController();
    const ready = connect(server, end, begun.signal);
    function within(ms: number): Promise<Connection> {
      const late = new Promise<never>((_, fail) => {
        setTimeout(() => fail(new Error(`${server.name} is still starting. It may wait for you to sign in.`)), ms).unref();
      });
      return Promise.race([ready, late]);
    }
    const [asked, called] = [within(QUESTION_MS), within(CALL_MS)];
    const started: Running = { ready, asked, called, start: begun, idle: setTimeout(end, IDLE_MS).unref() };
    // Once the user has signed in, the next question has the tools that the last one went without.
    asked.catch(() => ready.then(() => (listed = undefined))).catch(() => {});
    called.catch(() => {});
    ready.then(({ tools }) => Object.assign(started, { toolCount: tools.length, asked: ready, called: ready }), end);
    running.set(server.id, started);
    return started;
  }

  function used(id: string): Running {
    const server = servers().find((one) => one.id === id && one.enabled);
    if (!server) throw new Error(`no connected server named ${id}`);
    const found = running.get(id) ?? start(server);
    found.idle.refresh();
    return found;
  }

  async function awake(id: string, wait: 'ready' | 'called', rest?: number): Promise<Connection> {
    const connection = await used(id)[wait];
    return (await connection.isAwake(rest)) ? connection : used(id)[wait];
  }

  /** Notes how the work went, as the server's pulse. */
  async function watched<Result>(id: string, work: () => Promise<Result>, isUse = true): Promise<Result> {
    try {
      const result = await work();
      if (isUse) health.set(id, { lastUsed: now() });
      return result;
    } catch (error) {
      health.set(id, { ...health.get(id), lastError: reasonOf(error).slice(0, 200) });
      throw error;
    }
  }

  async function offeredBy(server: McpServer): Promise<Offered[]> {
    try {
      const { tools } = await watched(server.id, () => used(server.id).asked, false);
      return tools.map(({ name, description, inputSchema }) => ({
        server,
        own: name,
        definition: {
          name: `mcp__${server.id}__${name}`.replace(/[^\w-]/g, '_').slice(0, 64),
          description: `[${server.name}] ${(description || name).slice(0, 900)}`,
          input_schema: { properties: {}, ...inputSchema },
        },
      }));
    } catch (error) {
      app.log(`[mcp] ${server.name}: ${reasonOf(error)}`);
      return [];
    }
  }

  async function listAll(): Promise<Offered[]> {
    const all = (await Promise.all(servers().flatMap((server) => (server.enabled ? [offeredBy(server)] : [])))).flat();
    // A provider refuses a request in which two tools have one name.
    return all.filter((tool) => all.find(({ definition }) => definition.name === tool.definition.name) === tool);
  }

  function offered(): Promise<Offered[]> {
    const version = app.config.version();
    if (listed?.version !== version || app.now() - listed.at >= listKeptMs) listed = { at: app.now(), version, tools: listAll() };
    return listed.tools;
  }

  function noteCall({ server, own }: Offered, args: object, status: number): void {
    const why = `Asked ${server.name} — a tool you connected; it may reach the internet itself`;
    const bytes = Buffer.byteLength(JSON.stringify(args));
    app.use(ledger)._egressNote({
      at: now(),
      host: `${server.name} (MCP)`,
      path: `/${own}`,
      method: 'MCP',
      bytes,
      status,
      ms: 0,
      why,
      cat: 'integration',
    });
  }

  return {
    servers,
    hint: () => hint(servers(), app.loadConfig()),
    tools: async () => (await offered()).map(({ definition }) => definition),
    async call(fullName, args = {}) {
      const tool = (await offered()).find(({ definition }) => definition.name === fullName);
      if (!tool) throw new Error(`no such connected tool: ${fullName}`);
      return watched(tool.server.id, async () => {
        const connection = await awake(tool.server.id, 'called', restMs);
        const result = await connection.call(tool.own, args).catch((error: unknown) => {
          noteCall(tool, args, 0);
          throw error;
        });
        noteCall(tool, args, result.isError ? 500 : 200);
        if (result.isError) throw new Error(textOf(result) || `${tool.server.name} returned an error`);
        return textOf(result);
      });
    },
    async test(id) {
      listed = undefined;
      const { tools } = await watched(id, () => awake(id, 'ready'));
      const name = servers().find((server) => server.id === id)?.name ?? id;
      return { ok: true, name, tools: tools.map((tool) => ({ name: tool.name, description: (tool.description ?? '').slice(0, 140) })) };
    },
    status: () =>
      servers().map(({ id, name, command, args, enabled, from = 'manual', catalog = '' }) => {
        const { lastUsed = '', lastError = '' } = health.get(id) ?? {};
        return {
          id,
          name,
          command,
          args,
          enabled,
          from,
          catalog,
          running: running.has(id),
          tools: running.get(id)?.toolCount ?? null,
          lastUsed,
          lastError,
        };
      }),
    async change(next) {
      let before: McpServer[] = [];
      let after: McpServer[] = [];
      await app.saveConfig((config) => {
        before = serversIn(config);
        after = next(before);
        return { mcpServers: after };
      });
      for (const { id } of before.filter((server) => !after.includes(server))) {
        health.delete(id);
        void stop(id);
      }
      listed = undefined;
      return after;
    },
    stopAll: async () => void (await Promise.all([...running.keys()].map((id) => stop(id)))),
  };
}
