import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { heirs } from '#book/records/server/door.ts';
import { zoneBase } from '../../shared/addresses.ts';
import { overBudget } from '../../shared/budget.ts';
import type { PublishBody, ZonePayload } from '../../shared/payload.ts';
import { closesAt, previewZone, publishZone, refreshZones, zonesLike, type Zone } from '../../shared/zone.ts';
import { publishing, zoneMaterial, type Publication } from '../door.ts';
import { sha256 } from '../service/media.ts';
import { turns } from '../turns.ts';
import { _roomBuildPayload, subjectOf } from './payload.ts';

const mostTeamSeen = 200;
const drafts = tableName('room_draft');

const text = z
  .string()
  .nullish()
  .transform((given) => given ?? undefined);
const texts = z.array(z.coerce.string()).optional();
const listOf = <Fields extends z.ZodRawShape>(fields: Fields) => z.array(z.looseObject(fields)).optional();
const blocks = listOf({
  kind: z.string(),
  body: text,
  threadKeys: texts,
  componentIds: texts,
  quoteFields: texts,
  autoOff: texts,
  rows: listOf({}),
  calls: listOf({ id: text, title: text, at: text }),
});
const body: z.ZodType<PublishBody> = z.looseObject({
  entityType: text,
  entityId: z.string(),
  variant: text,
  roomId: text,
  title: text,
  contacts: listOf({ id: text, name: text, email: text, jobTitle: text, photo: text }),
  goalDate: text,
  goalLabel: text,
  expiresAt: text.refine((day) => !day || !Number.isNaN(Date.parse(day)), 'The day on which the link expires is no date.'),
  privacyPolicy: text,
  privacyUrl: text,
  privacyLabel: text,
  agendaText: text,
  agenda: listOf({ time: text, label: text, who: text }),
  logoMine: text,
  logoTheirs: text,
  accent: text,
  phone: text,
  team: listOf({ name: text, role: text, email: text }),
  teamSeen: texts,
  partnerIds: texts,
  blocks,
  cards: blocks,
  overview: text,
  tasks: listOf({}),
  sections: listOf({}),
  docs: listOf({ label: text, url: text }),
  updates: listOf({}),
  qa: listOf({ q: text, at: text }),
  showContacts: z.boolean().optional(),
  basedOn: text,
  password: text,
  keepPassword: z.boolean().optional(),
  look: text,
  told: texts,
});

/** Each zone of a record has one draft. */
function keyOf({ entityType, entityId, variant, roomId }: { readonly [Field in keyof PublishBody]?: unknown }): string {
  return [entityType || 'company', entityId, variant || '', roomId || ''].join('|');
}

async function zoneOf({ store }: App, sent: PublishBody): Promise<Zone | undefined> {
  const zones = zonesLike(await store.find('prospect_room', { entityId: sent.entityId }), sent);
  return zones.find(({ id }) => id === sent.roomId) ?? zones[0];
}

/** What is live is the work now: a draft left behind would offer to undo it. */
async function clearDraft({ store }: App, sent: PublishBody, id: string): Promise<boolean> {
  const keys = [id, ''].map((roomId) => keyOf({ ...sent, roomId }));
  const found = (await store.find(drafts, { entityId: sent.entityId })).filter((draft) => keys.includes(keyOf({ ...(draft as object) })));
  for (const { id } of found) await store.remove(drafts, id);
  return found.length > 0;
}

/** The form may have stood open while records were merged: what it says of one that went is meant for the one that stays. */
function asMerged({ use, store }: App, sent: PublishBody): PublishBody {
  const heirOf = (id: string): string => (store.get('contact', id) || store.get('partner', id) ? id : use(heirs)(id));
  function inBlock(value: unknown, key: string): unknown {
    if (typeof value === 'string') return key === 'audIds' || key === 'aud' ? heirOf(value) : value;
    if (Array.isArray(value)) return value.map((item) => inBlock(item, key));
    return value && typeof value === 'object'
      ? Object.fromEntries(Object.entries(value).map(([name, held]) => [name, inBlock(held, name)]))
      : value;
  }
  const people = sent.contacts?.map((one) => ({ ...one, ...(one.id && { id: heirOf(one.id) }) }));
  const type = sent.entityType || 'company';
  return {
    ...(inBlock(sent, '') as PublishBody),
    entityId: isTableName(type) && store.get(type, sent.entityId) ? sent.entityId : use(heirs)(sent.entityId),
    ...(sent.partnerIds && { partnerIds: [...new Set(sent.partnerIds.map(heirOf))] }),
    ...(people && { contacts: people.filter(({ id }, at) => !id || people.findIndex((one) => one.id === id) === at) }),
  };
}

/** Of a reader whose two records were merged the page names one link; the other one is still theirs. */
function otherLinks(stored: Zone | undefined, { viewers = {} }: ZonePayload): Zone['otherLinks'] {
  const now = new Map(Object.entries(viewers).map(([ref, { id }]) => [id, ref]));
  const left = Object.entries(stored?.content?.viewers ?? {}).flatMap(([ref, { id }]): [string, string][] => {
    const own = id && now.get(id);
    return own && !viewers[ref] ? [[ref, own]] : [];
  });
  const moved = new Map(left);
  const before = Object.entries(stored?.otherLinks ?? {}).map(([ref, own]): [string, string] => [ref, moved.get(own) ?? own]);
  return Object.fromEntries([...before, ...left].filter(([ref, own]) => viewers[own] && !viewers[ref]));
}

async function publish(app: App, sent: PublishBody): Promise<NonNullable<typeof publishZone.answer>> {
  const { entityId, variant = '', expiresAt = '', keepPassword } = sent;
  const entityType = sent.entityType || 'company';
  const closes = closesAt({ expiresAt });
  if (closes < app.now())
    throw new Refusal('The day on which the link expires has passed, so nobody could open the page. Set a later one, or none.');
  const stored = await zoneOf(app, sent);
  const payload = await _roomBuildPayload(app, sent, stored?.content);
  const tooLarge = overBudget(payload);
  if (tooLarge) throw new Refusal(tooLarge);

  const { entityName } = subjectOf(app, sent);
  const { title, contactIds, contacts = [], tasks = [] } = payload;
  const password = sent.password?.trim();
  const teamSeen = sent.teamSeen?.slice(0, mostTeamSeen).map((key) => key.toLowerCase()) ?? stored?.teamSeen;
  const publication: Publication = {
    payload,
    // The service doesn't know where the day ends for its owner.
    expiresAt: expiresAt && new Date(closes).toISOString(),
    told: sent.told,
    passwordHash: password ? sha256(password) : keepPassword ? undefined : '',
    fields: {
      id: stored?.id,
      entityType,
      entityId,
      entityName,
      title,
      variant,
      expiresAt,
      teamSeen,
      contactIds,
      otherLinks: otherLinks(stored, payload),
    },
  };
  for (const hooks of app.gather('zones')) await hooks.beforePublish?.(publication, sent, app);
  const { zone, notified } = await app.use(publishing).publish(publication);
  const { id, url = '', roomToken = '' } = zone;
  // The token is the page's secret, so the log has only its beginning.
  app.log(`[room] published ${roomToken.slice(0, 8)} for ${entityType} ${entityName} (${contacts.length} contacts, ${tasks.length} tasks)`);
  return { ok: true, id, url, room: roomToken, notified, draftCleared: await clearDraft(app, sent, id).catch(() => false) };
}

export const answerPublish: Answered[] = [
  // In turn, so that two presses make one zone.
  answer(publishZone, body, (given, app) => {
    const sent = asMerged(app, given);
    return app.use(turns)(`publish ${keyOf(sent)}`, () => publish(app, sent));
  }),
  answer(previewZone, body, async (given, app) => {
    const sent = asMerged(app, given);
    const stored = await zoneOf(app, sent);
    const payload = await _roomBuildPayload(app, sent, stored?.content, 'preview');
    for (const hooks of app.gather('zones')) await hooks.beforePreview?.(payload, stored, app, sent);
    return { ok: true, payload, previewUrl: zoneBase(app.loadConfig()) };
  }),
  answer(refreshZones, { entityType: text, entityId: z.string(), why: text }, async ({ entityType = '', entityId, why }, app) => {
    const result = await app.use(zoneMaterial)._roomAutoRefresh(entityType, entityId, why?.slice(0, 200));
    const error = result.rooms.length ? result.rooms.find((room) => room.error)?.error : 'This record has no live zone.';
    return error ? { ok: false, error } : { ok: true, ...result, unchanged: result.refreshed === 0 };
  }),
];
