import { spelled } from '#core/shared/spelled.ts';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { credentialMask } from '#core/shared/config.ts';
import { route } from '#core/shared/route.ts';
import type { McpServer } from '../../shared/config.ts';
import { claudeDesktopState, connectClaudeDesktop, connectionList } from '../../shared/connections.ts';
import * as catalog from './catalog.ts';
import { claudeDesktop, ownDefinition, ownName } from './claude-desktop.ts';
import { mcpClient } from './client.ts';

const wholeSlug = (name: string = ''): string =>
  spelled(name)
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '') || 'server';
const slug = (name?: string): string => wholeSlug(name).slice(0, 24);

/** The id of a server that is saved by its name. Long names may begin alike: the second doesn't take the first one's place. */
function idFor(name: string, servers: readonly McpServer[]): string {
  const ids = [slug(name), ...Array.from({ length: 98 }, (_, at) => `${slug(name).slice(0, 21)}_${at + 2}`)];
  const isFree = (id: string): boolean => servers.every((one) => one.id !== id || wholeSlug(one.name) === wholeSlug(name));
  return ids.find(isFree) ?? slug(name);
}

const texts = z.coerce.string();
const givenServer = z.object({
  id: z.string().optional(),
  name: texts.optional(),
  command: texts.trim().catch('').default(''),
  args: z.array(texts).catch([]),
  env: z.record(z.string(), texts).catch({}),
  enabled: z.boolean().catch(true),
  from: z.string().optional(),
  catalog: z.string().optional(),
});

function serverOf(given: unknown): McpServer {
  const server = givenServer.parse(given ?? {});
  const id = server.id || slug(server.name);
  return { ...server, id, name: server.name || id };
}

/** Gives the stored entry as a window may see it. */
async function save(app: App, server: McpServer): Promise<McpServer> {
  if (!server.command) throw new Error('a command is required');
  await app.use(mcpClient).change((servers) => {
    const place = servers.findIndex(({ id }) => id === server.id);
    return place < 0 ? [...servers, server] : servers.with(place, server);
  });
  return { ...server, env: Object.fromEntries(Object.keys(server.env).map((name) => [name, credentialMask])) };
}

/** One can have several services with an address: each is called by its own, and the same one again takes its own place. */
function calledByAddress(server: McpServer, servers: readonly McpServer[]): McpServer {
  const address = URL.parse(server.args.find((arg) => /^https?:/i.test(arg)) ?? '');
  if (!address) return server;
  const known = servers.find(({ catalog, args }) => catalog === server.catalog && args.join(' ') === server.args.join(' '));
  if (known) return { ...server, id: known.id, name: known.name };
  const names = [address.host, ...Array.from({ length: 98 }, (_, at) => `${address.host} ${at + 2}`)];
  const name = names.find((one) => servers.every((other) => other.name !== one)) ?? address.host;
  return { ...server, id: idFor(name, servers), name };
}

async function importClaudeDesktop(app: App): Promise<object> {
  const theirs = await app.use(claudeDesktop).servers();
  if (!theirs) return { ok: false, error: 'Claude Desktop has no config file on this machine' };
  const added: McpServer[] = [];
  const all = await app.use(mcpClient).change((servers) => {
    for (const [name, definition] of Object.entries(theirs)) {
      const { command, args, env } = definition ?? {};
      if (!command || name === ownName || [...servers, ...added].some(({ id }) => id === slug(name))) continue;
      added.push(serverOf({ name, command, args, env, from: 'claude-desktop' }));
    }
    return [...servers, ...added];
  });
  return { ok: true, added: added.map(({ name }) => name), total: all.length };
}

const order = z.object({
  op: z.string().default(''),
  id: z.string().default(''),
  params: z.record(z.string(), z.string()).optional(),
  server: z.unknown().optional(),
  enabled: z.boolean().optional(),
});

async function carryOut({ op, id, params, server, enabled }: z.infer<typeof order>, app: App): Promise<object> {
  const client = app.use(mcpClient);
  switch (op) {
    case 'import_claude':
      return importClaudeDesktop(app);
    case 'preflight':
      return { ok: true, ...catalog.preflight(id) };
    case 'connect': {
      const entry = catalog.entry(id);
      if (!entry) return refuse(404, 'not in the catalog');
      const server = calledByAddress(catalog.build(id, params), client.servers());
      return { ok: true, server: await save(app, server), after: entry.after ?? '' };
    }
    case 'save': {
      const given = serverOf(server);
      const isNamed = !(server as Partial<McpServer> | undefined)?.id;
      return { ok: true, server: await save(app, isNamed ? { ...given, id: idFor(given.name, client.servers()) } : given) };
    }
    case 'remove':
      return { ok: true, total: (await client.change((servers) => servers.filter((one) => one.id !== id))).length };
    case 'test':
      return client.test(id);
    case 'toggle': {
      const all = await client.change((servers) =>
        servers.map((one) => (one.id === id ? { ...one, enabled: enabled ?? !one.enabled } : one)),
      );
      const switched = all.find((one) => one.id === id);
      return switched ? { ok: true, enabled: switched.enabled } : refuse(404, 'no such server');
    }
    default:
      return refuse(400, 'unknown op');
  }
}

export const answerConnections: Answered[] = [
  answer(connectionList, {}, (_, app) => {
    const servers = app.use(mcpClient).status();
    return { ok: true, servers, catalog: catalog.list(servers), claudeDesktopConfig: app.use(claudeDesktop).path };
  }),
  answer(route<z.infer<typeof order>, object>('POST', connectionList.path), order, (sent, app) =>
    carryOut(sent, app).catch((error: unknown) => refuse(500, reasonOf(error))),
  ),
  answer(claudeDesktopState, {}, async (_, app) => {
    const own = (await app.use(claudeDesktop).servers())?.[ownName];
    return { ok: true, installed: Boolean(own), port: Number(own?.env?.['ZOVIRA_PORT']) || null, thisPort: app.port };
  }),
  answer(connectClaudeDesktop, { remove: z.boolean().optional() }, async ({ remove }, app) => {
    try {
      await app.use(claudeDesktop).setOwn(remove ? undefined : ownDefinition(app));
      return remove ? { ok: true } : { ok: true, port: app.port };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  }),
];
