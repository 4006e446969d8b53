import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { RecordOutside, Released } from '../../shared/transport-routes.ts';
import { plainAddress, type TransportRecord } from '../../shared/transport.ts';
import { transport } from '../door.ts';
import { _shareHubPullRaw } from '../transport/hubs.ts';
import { isForThisInstall, unwrap } from '../transport/pull.ts';
import { _transportAckSend, _transportDeleteDirect } from '../transport/release.ts';

const batch = 400;

export function outsideOf({ _k: k = '', id, kind, fromEmail = '' }: TransportRecord): RecordOutside {
  return { k, id, kind, fromEmail };
}

/** What is on the hub for this install and stays sealed with every key it holds. */
export async function unreadable(app: App): Promise<{ items: RecordOutside[]; error?: string }> {
  const config = app.loadConfig();
  const address = plainAddress(config.userEmail);
  if (!address) return { items: [], error: 'This install has no sharing address yet.' };
  const items: RecordOutside[] = [];
  try {
    await eachInSteps(await _shareHubPullRaw(app, address), (record) => {
      if (isForThisInstall(record, config) && unwrap(record, config)._e2eSealed) items.push(outsideOf(record));
    });
    return { items };
  } catch (error) {
    return { items: [], error: `The hub could not be reached: ${reasonOf(error).slice(0, 160)}` };
  }
}

async function inBatches(keys: string[], release: (keys: string[]) => Promise<number>): Promise<number> {
  let released = 0;
  for (let from = 0; from < keys.length; from += batch) released += await release(keys.slice(from, from + batch));
  return released;
}

export async function releaseUnreadable(app: App): Promise<Released> {
  const { items, error } = await unreadable(app);
  const found = items.length;
  const untouched = { removed: 0, found, left: found };
  if (error) return { ok: false, ...untouched, error };
  if (!found) return { ok: true, ...untouched };
  const keys = items.flatMap(({ k }) => k || []);
  if (!keys.length)
    return { ok: false, ...untouched, error: 'The hub did not name these records, so this install cannot ask for them to be released.' };
  const removed =
    (await inBatches(keys, (some) => _transportAckSend(app, some))) || (await inBatches(keys, (some) => _transportDeleteDirect(app, some)));
  if (!removed) return { ok: false, ...untouched, error: 'The hub did not release them. Nothing was changed; try again later.' };
  for (const { id } of items) await app.use(transport)._transportMarkSeen(id);
  return { ok: true, removed, found, left: Math.max(0, found - removed) };
}
