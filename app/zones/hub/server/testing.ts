import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { address } from '#core/shared/addresses.ts';
import type { ReaderEnvelope, ReaderRefusal, RoomState } from '../shared/operations.ts';
import type { PublishBody } from '../shared/payload.ts';
import { publishZone } from '../shared/zone.ts';

type ReaderAnswer = Partial<RoomState & Omit<ReaderRefusal, 'ok'>> & { ok: boolean; at?: string; [field: string]: unknown };

export interface TestZone {
  id: string;
  room: string;
  url: string;
  /** The personal link of Elin, its one contact. */
  ref: string;
  /** Asks the service as a reader's page would. */
  ask(op: string, sent?: Partial<ReaderEnvelope> & { [field: string]: unknown }): Promise<ReaderAnswer>;
}

/** Publishes the zone of Marsvik Seafood (`Comp-1`) from an install of `startWorld`; again at each further call. */
export async function publishTestZone(app: App, more: Partial<PublishBody> = {}): Promise<TestZone> {
  if (!app.store.get('company', 'Comp-1')) await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const contacts = [{ id: 'Cont-1', name: 'Elin Berg', email: 'elin@marsvik.example' }];
  const { id, room, url } = await askSelf(app, publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts, ...more });
  const [ref = ''] = Object.keys(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  const service = address(app.loadConfig(), 'transportProxyUrl');
  return {
    id,
    room,
    url,
    ref,
    ask: async (op, sent) =>
      (await fetch(service, { method: 'POST', body: JSON.stringify({ op, room, ...sent }) })).json() as Promise<ReaderAnswer>,
  };
}
