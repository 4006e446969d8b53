import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _transportDirect, _transportMode, backendAddress } from '../../shared/transport-settings.ts';
import { askDatabase, askRelay, HubRefusal } from './calls.ts';

const mostKeys = 500;
const purpose = 'Take shares that this computer is done with off the hub';

/** Gives the number that the relay deleted. One that is lost costs another delivery, which the ledger absorbs. */
export async function _transportAckSend(app: App, keys: readonly string[]): Promise<number> {
  // The keys of a backend of the user's own mean nothing to the relay.
  if (!keys.length || _transportDirect(app.loadConfig())) return 0;
  const asked = askRelay<{ deleted?: number }>(app, purpose, 'ack', { keys: keys.slice(0, mostKeys) });
  const deleted = await asked.then((answer) => Number(answer.deleted) || 0).catch(() => 0);
  if (deleted) app.log(`[share] ${deleted} handled record(s) released from the hub`);
  return deleted;
}

export async function _transportDeleteDirect(app: App, keys: readonly string[]): Promise<number> {
  const config = app.loadConfig();
  if (!keys.length || _transportMode(config) !== 'firebase' || !backendAddress(config)) return 0;
  try {
    await askDatabase(app, purpose, 'PATCH', '/transport.json', Object.fromEntries(keys.map((key) => [key, null])));
    app.log(`[share] ${keys.length} unreadable record(s) taken off the hub`);
    return keys.length;
  } catch (error) {
    app.log(
      error instanceof HubRefusal
        ? `[share] the hub refused to release ${keys.length} unreadable record(s): HTTP ${error.status}`
        : `[share] unreadable records not released: ${reasonOf(error)}`,
    );
    return 0;
  }
}
