import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { RoomState } from '#zones/hub/shared/operations.ts';
import { pullZone } from '#zones/hub/shared/zone.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { workZones } from '#zones/work-zones/server/door.ts';

export interface ReaderPage {
  ref: string;
  /** Asks the service as the reader's page would. */
  ask(op: string, sent?: object): Promise<Partial<RoomState> & { ok: boolean; error?: string; at?: string; h?: string }>;
  send(formTitle: string, fields: Record<string, string>): Promise<unknown>;
}

/** The page of one reader, in an install of `startWorld`; `owner` is whose page it is, where several read it. */
export function openPage(app: App, email: string, owner: string = email): ReaderPage {
  const { roomId = '' } = app.use(workZones).find(owner) as WorkZone;
  const { roomToken: room, content } = app.store.get('prospect_room', roomId)!;
  const [ref = ''] = Object.entries(content?.viewers ?? {}).find(([, viewer]) => viewer.email === email) ?? [];
  const service = address(app.loadConfig(), 'transportProxyUrl');
  const ask: ReaderPage['ask'] = async (op, sent) =>
    (await fetch(service, { method: 'POST', body: JSON.stringify({ op, room, ref, ...sent }) })).json() as ReturnType<ReaderPage['ask']>;
  return { ref, ask, send: (formTitle, fields) => ask('roomDelta', { kind: 'form', viewer: ref, formTitle, fields }) };
}

export function pull(app: App, email: string): Promise<unknown> {
  return app.api(pullZone, { id: app.use(workZones).find(email)?.roomId ?? '' });
}
