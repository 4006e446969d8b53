// The places where records wait for their recipients: the relay, or a backend of the user's own.
import type { App } from '#core/server/app.ts';
import type { TransportMode } from '../../shared/config.ts';
import { _tdef, _transportDirect, _transportMode, backendAddress } from '../../shared/transport-settings.ts';
import { plainAddress, type TransportRecord } from '../../shared/transport.ts';
import type { PullOptions } from '../door.ts';
import { askDatabase, askHub, askRelay, type Call } from './calls.ts';

interface Reading extends PullOptions {
  /** Keys that the hub need not send again. */
  except?: string[];
}
interface Hub {
  put(app: App, record: TransportRecord): Promise<unknown>;
  /** Oldest first, each with its `_k`. */
  read(app: App, address: string, reading: Reading): Promise<Listed>;
}
/** There may be `more` than fits into one answer. */
type Listed = { records?: unknown[]; more?: boolean };

const sending = 'Send a sealed share to a colleague';
const fetching = 'Fetch what colleagues shared with you';

const relay: Hub = {
  put: (app, record) => askRelay(app, sending, 'push', { record }),
  read: (app, address, { ownerSecret, except }) => askRelay<Listed>(app, fetching, 'pull', { address, ownerSecret, except }),
};

const firebase: Hub = {
  put: (app, record) => askDatabase(app, sending, 'POST', '/transport.json', record),
  async read(app) {
    const all = await askDatabase<Record<string, object> | null>(app, fetching, 'GET', '/transport.json');
    const byAge = Object.entries(all ?? {}).sort(([a], [b]) => (a < b ? -1 : 1));
    return { records: byAge.map(([_k, record]) => ({ ...record, _k })) };
  },
};

/** The table has the columns `id` (a serial), `to_email` and `record` (JSON). */
function askTable<Answer>(app: App, purpose: string, query: string, call: Call): Promise<Answer> {
  const config = app.loadConfig();
  const [table, key] = [encodeURIComponent(_tdef(config, 'supabaseTable')), _tdef(config, 'supabaseAnonKey')];
  const headers = { apikey: key, authorization: `Bearer ${key}` };
  return askHub(app, purpose, `${backendAddress(config)}/rest/v1/${table}${query}`, { ...call, headers });
}

const supabase: Hub = {
  put: (app, record) => askTable(app, sending, '', { method: 'POST', sent: { to_email: record.toEmail, record } }),
  async read(app, address) {
    const query = `?${new URLSearchParams({ to_email: `eq.${address}`, order: 'id' })}`;
    const rows = await askTable<{ id: unknown; record: object }[]>(app, fetching, query, { method: 'GET' });
    return { records: rows.map(({ id, record }) => ({ ...record, _k: String(id) })) };
  },
};

/** A sheet's script and a hub server are asked alike: a record is posted, and `?to=` lists an address's. */
function plainHub(path: string): Hub {
  const at = (app: App): string => backendAddress(app.loadConfig()) + path;
  return {
    put: (app, record) => askHub(app, sending, at(app), { method: 'POST', sent: record }),
    read: (app, address) => askHub<Listed>(app, fetching, `${at(app)}?to=${encodeURIComponent(address)}`, { method: 'GET' }),
  };
}

const own: Record<TransportMode, Hub> = { firebase, supabase, sheet: plainHub(''), hub: plainHub('/transport') };

function hubOf(app: App, bypassProxy = false): Hub {
  const config = app.loadConfig();
  if (!bypassProxy && !_transportDirect(config)) return relay;
  if (!backendAddress(config)) throw new Error('The sharing backend has no address. Enter it under Cross-instance Sync.');
  return own[_transportMode(config)];
}

export async function putOnHub(app: App, record: TransportRecord): Promise<void> {
  await hubOf(app).put(app, record);
}

/** The oldest records, as many as the hub gives at a time. */
export async function readOldest(
  app: App,
  address: string,
  reading: Reading = {},
): Promise<{ records: TransportRecord[]; hasMore: boolean }> {
  const listed = await hubOf(app, reading.bypassProxy).read(app, address, reading);
  if (!Array.isArray(listed?.records)) throw new Error('The sharing service gave an answer that can’t be read.');
  const records = (listed.records as Partial<TransportRecord>[]).filter(
    (record): record is TransportRecord =>
      typeof record?.id === 'string' && typeof record.kind === 'string' && plainAddress(record.toEmail) === plainAddress(address),
  );
  return { records, hasMore: listed.more === true && records.length > 0 };
}

export async function _shareHubPullRaw(app: App, address: string, reading: Reading = {}): Promise<TransportRecord[]> {
  const { records, hasMore } = await readOldest(app, address, reading);
  if (!hasMore) return records;
  const except = [...(reading.except ?? []), ...records.flatMap(({ _k }) => _k ?? [])];
  return [...records, ...(await _shareHubPullRaw(app, address, { ...reading, except }))];
}
