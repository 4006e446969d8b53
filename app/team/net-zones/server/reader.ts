// Answers the zone page's operations from this install's copy, in the place of the rooms service.
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { NetZone } from '../shared/net-zone.ts';
import { opFrom, replacedAt, timeAfter, type PageRequest } from './changes.ts';
import type { Engine } from './engine.ts';
import { commit } from './own-changes.ts';
import { refOf } from './people.ts';
import { heldPicture, withPictures } from './pictures.ts';

type Answer = { ok: boolean; [field: string]: unknown };

const notOffered = new Map<unknown, string>([
  ['roomDoc', 'documents open on the hosted page for now'],
  ['roomDrop', 'files are not taken on a zone connected in the app yet'],
  ['roomAsk', 'asking the page is not on a zone connected in the app yet'],
]);

export function pageFor(app: App, zone: NetZone): ZonePayload {
  const page = withPictures(zone.payload ?? {}, (hash) => heldPicture(app, zone.id, hash));
  const viewers = { ...page.viewers };
  for (const { email, name } of [zone.owner, ...zone.members])
    viewers[refOf(email)] = { ...viewers[refOf(email)], name: cut(name || email.split('@')[0], 90) };
  // Its chat is answered by the rooms service.
  return { ...page, viewers, ask: undefined, publishedAt: page.publishedAt ?? zone.publishedAt };
}

export function getAnswer(app: App, zone: NetZone, have?: unknown): Answer {
  const rows = Object.values(zone.activity).sort((a, b) => a.at.localeCompare(b.at));
  const last = (kind: string, most: number): Act[] => rows.filter((row) => row.kind === kind).slice(-most);
  const publishedAt = zone.payload?.publishedAt ?? zone.publishedAt;
  return {
    ok: true,
    taskState: zone.taskState,
    quoteState: zone.quoteState ?? null,
    live: 0,
    comments: last('comment', 100),
    questions: last('question', 50).map((row) => ({ ...row, id: row.at })),
    answers: last('answer', 200),
    publishedAt,
    ...(have && have === publishedAt ? { payloadUnchanged: true } : { payload: pageFor(app, zone) }),
  };
}

/** An open page closes by the mark: what it showed is no longer for its reader. */
const gone = (zone: NetZone | null): Reply =>
  refuse(404, zone?.status === 'removed' ? 'this zone was disconnected' : 'room not found', { gone: true });

function delta(engine: Engine, id: string, request: PageRequest): Promise<Answer | Reply> {
  return engine.inTurn(id, async (zone, { me, now }) => {
    if (zone?.status !== 'live') return gone(zone);
    const change = opFrom(request, me, timeAfter(now, replacedAt(zone, request)));
    if (!change) return { ok: true };
    if ('error' in change) return refuse(400, change.error);
    const refusal = await commit(engine, zone, me, change);
    const { quoteState } = zone;
    const priced = change.kind === 'quote' && { quoteState, kept: Object.keys(quoteState?.fields ?? {}).length, dropped: 0 };
    return refusal ?? { ok: true, at: change.at, ...priced };
  });
}

export function fn(engine: Engine, id: string, request: PageRequest): Answer | Reply | Promise<Answer | Reply> {
  const { app } = engine;
  const { op, have } = request;
  if (op === 'roomDelta') return delta(engine, id, request);
  const zone = app.store.get('net_zone', id);
  if (zone?.status !== 'live') return gone(zone);
  if (op === 'roomGet') {
    engine.wake();
    return getAnswer(app, zone, have);
  }
  if (op === 'roomBuild') return { ok: true, build: 'netzone', at: new Date(app.now()).toISOString() };
  return notOffered.has(op) ? { ok: false, error: notOffered.get(op) } : { ok: true };
}
