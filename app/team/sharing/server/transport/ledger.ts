import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { TransportRecord } from '../../shared/transport.ts';
import type { Transport } from '../door.ts';

/** For this long the same record may plausibly be sent again. */
const keptMs = 30 * 86_400_000;

/** The kinds that leave the hub once the ledger names them. */
const _ACK_BY_LEDGER: ReadonlySet<string> = new Set([
  'room_sync',
  'room_item',
  'room_item_remove',
  'team_stats',
  'connect_request',
  'connect_accept',
  'connect_decline',
  ...['', '_invite', '_accept', '_decline', '_page', '_op', '_leave', '_removed'].map((inner) => `netzone${inner}`),
]);

export type Ledger = Pick<Transport, '_transportSeen' | '_transportMarkSeen'>;

/** Every scorecard of a member has the same id, so each is known by its place on the hub. */
export function ledgerId({ kind, id, _k }: TransportRecord): string {
  return kind === 'team_stats' && _k ? `${id}@${_k}` : id;
}

/** Whether nothing is left to do with it here. A chat message counts only once it stands in its table. */
export function isHandled({ store }: App, record: TransportRecord, seen: ReadonlySet<string>): boolean {
  return record.kind === 'room_chat' ? store.text('room_chat', record.id) !== null : seen.has(ledgerId(record));
}

/** Whether this install can show that it holds the record, so that the hub may let it go. */
export function _transportHeld(app: App, record: TransportRecord, seen: ReadonlySet<string>): boolean {
  return Boolean(record._k) && (record.kind === 'room_chat' || _ACK_BY_LEDGER.has(record.kind)) && isHandled(app, record, seen);
}

export function makeLedger({ store, now }: App): Ledger {
  let loading: Promise<Set<string>> | undefined;

  async function load(): Promise<Set<string>> {
    const seen = new Set<string>();
    const expired: string[] = [];
    for (const { id, at = 0 } of await store.find('transport_seen')) {
      if (now() - at > keptMs) expired.push(id);
      else seen.add(id);
    }
    await eachInSteps(expired, (id) => void store.remove('transport_seen', id).catch(() => {}));
    return seen;
  }

  const _transportSeen = (): Promise<Set<string>> => (loading ??= load().catch(() => new Set()));
  return {
    _transportSeen,
    async _transportMarkSeen(id) {
      const seen = await _transportSeen();
      if (!id || seen.has(id)) return;
      seen.add(id);
      // Unwritten, it is still known for as long as the process lives.
      await store.put('transport_seen', { id, at: now() }).catch(() => {});
    },
  };
}
