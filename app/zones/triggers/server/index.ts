// Tells the user's automation rules what readers do in zones, and of zones that are about to expire.
import type { App } from '#core/server/app.ts';
import type { ServerFeature } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { isTableName } from '#core/shared/records.ts';
import { rules, type Subject } from '#outreach/automations/server/door.ts';
import type { Details } from '#outreach/automations/shared/rule.ts';
import { type Kind, kindOf } from '#zones/desk/shared/kinds.ts';
import { accountOf, zoneDesk, type Arrival } from '#zones/hub/server/door.ts';
import { _roomInternalView, viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import type {} from '#zones/hub/shared/work-zone.ts';
import { daysOpen, type Zone } from '#zones/hub/shared/zone.ts';
import { hasZones, RECIPES } from './recipes.ts';

declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    /** What the rules were told last: each reader's minutes, and the days that the zone had left. */
    toldMinutes?: Record<string, number>;
    toldDays?: number;
  }
}

const minute = 60_000;
const day = 86_400_000;
const watchedDays = 60;

/** A page on homes belongs to no account: there a rule acts on whoever read it, else on the first person whom the page is for. */
function buyerOf({ store }: App, zone: Zone, ref: string | undefined): Subject | undefined {
  const ids = [viewerOf(zone, ref)?.id ?? '', ...store.getLinked(zone.entityId ?? '')];
  const rec = ids.map((id) => store.get('contact', id)).find(Boolean);
  return rec ? { type: 'contact', rec } : undefined;
}

/** A Work Zone tells of many accounts: the one that was spoken of counts, else the partner whose page it is, else the page. */
function subjectAtWork({ store }: App, { entityId = '' }: Zone, { about = '', fields }: Partial<Act>): Subject | undefined {
  const account = store.get('company', fields?.['accountId'] || about.replace(/^account:/, ''));
  if (account) return { type: 'company', rec: account };
  const page = store.get('work_zone', entityId);
  const partner = store.get('partner', page?.partnerId ?? '');
  return partner ? { type: 'partner', rec: partner } : page && !page.demo ? { type: 'work_zone', rec: page } : undefined;
}

/** A rule acts on the account, or where there is none on the record that the zone is about. */
function subjectOf(app: App, zone: Zone, zoneKind: Kind, act: Partial<Act>): Subject | undefined {
  if (zoneKind === 'home' || zoneKind === 'seller') return buyerOf(app, zone, act.ref);
  if (zone.entityType === 'work_zone') return subjectAtWork(app, zone, act);
  const account = accountOf(app, zone);
  if (account) return { type: 'company', rec: account };
  const { entityType: type = '', entityId = '' } = zone;
  const rec = isTableName(type) ? app.store.get(type, entityId) : null;
  return rec ? { type, rec } : undefined;
}

async function raise(app: App, zone: Zone, event: string, act: Partial<Act>, details: Details = {}): Promise<void> {
  const zoneKind = kindOf((await app.use(zoneDesk).rows()).find(({ id }) => id === zone.id));
  const subject = subjectOf(app, zone, zoneKind, act);
  const email = viewerOf(zone, act.ref)?.email ?? '';
  if (subject) await app.use(rules)._autoEvalEvent(event, subject, { zoneId: zone.id, zoneKind, email, ...details });
}

/** What buyers do with a home on their page. Who asks to see one puts it on their list and sends that in one press. */
const ofHomes: { readonly [kind: string]: readonly string[] } = { star: ['zone.favorite'], see: ['zone.want', 'zone.request'] };

async function tellOfActs({ zone, news }: Arrival, app: App): Promise<void> {
  const config = app.loadConfig();
  // What a Work Zone's reader files comes as forms too, and each is carried out at once.
  const isFiled = ({ formTitle = '' }: Act): boolean => formTitle.startsWith('wz_');
  const isReaders = (act: Act): boolean => !zone.teamZone && !isFiled(act) && !_roomInternalView(zone, config, act);
  const firstVisit = zone.activity?.find((act) => act.kind === 'view' && isReaders(act));
  for (const act of news.filter(isReaders)) {
    const { kind, at, requested, done } = act;
    const isTold = kind === 'question' || kind === 'form' || (kind === 'quote' && requested) || at === firstVisit?.at;
    const events = isTold ? [`zone.${kind}`] : (done && Object.hasOwn(ofHomes, kind) && ofHomes[kind]) || [];
    for (const event of events) await raise(app, zone, event, act);
  }
}

/** Of those who were there within a day, so that a new rule doesn't act on what was read months ago. */
async function tellOfReading(app: App, zone: Zone): Promise<void> {
  const grown = Object.entries(zone.engage ?? {})
    .map(([ref, ms]) => ({ ref, minutes: Math.floor(ms / minute), minutesBefore: zone.toldMinutes?.[ref] ?? 0 }))
    .filter(({ ref, minutes, minutesBefore }) => minutes > minutesBefore && app.now() - Date.parse(zone.viewLog?.[ref] ?? '') < day);
  if (!grown.length) return;
  const toldMinutes = { ...zone.toldMinutes, ...Object.fromEntries(grown.map(({ ref, minutes }) => [ref, minutes])) };
  await app.store.patch('prospect_room', zone.id, { toldMinutes }, { actor: 'system' });
  for (const { ref, ...times } of grown) {
    if (!_roomInternalView(zone, app.loadConfig(), { kind: 'view', at: '', ref })) await raise(app, zone, 'zone.dwell', { ref }, times);
  }
}

/** Nobody acts when a zone is about to expire: its latest reader is meant, else the first person whom the page is for. */
function readerOf(app: App, zone: Zone): string | undefined {
  const latestFirst = Object.entries(zone.viewLog ?? {}).toSorted(([, a], [, b]) => b.localeCompare(a));
  const refs = [...latestFirst.map(([ref]) => ref), ...Object.keys(zone.content?.viewers ?? {})];
  return refs.find((ref) => viewerOf(zone, ref) && !_roomInternalView(zone, app.loadConfig(), { kind: 'view', at: '', ref }));
}

async function tellOfExpiry(app: App, zone: Zone): Promise<void> {
  const left = daysOpen(zone, app.now());
  const days = left >= 0 && left <= watchedDays ? left : undefined;
  if (days === zone.toldDays) return;
  await app.store.patch('prospect_room', zone.id, { toldDays: days }, { actor: 'system' });
  if (days !== undefined) await raise(app, zone, 'zone.expiring', { ref: readerOf(app, zone) }, { days, daysBefore: zone.toldDays });
}

/** What grows with time is told with its value before, so that a rule fires once, as its mark is passed. */
export async function watchZones(app: App): Promise<void> {
  // The actions of the rules would fail, and a mark is passed only once.
  if (app.config.isLocked()) return;
  const wanted = new Set(app.store.getAll('automation').flatMap(({ enabled, trigger }) => (enabled === false ? [] : [trigger?.type])));
  if (!wanted.has('zone.dwell') && !wanted.has('zone.expiring')) return;
  for (const { id, published, teamZone } of await app.use(zoneDesk).rows()) {
    await pause();
    const [zone] = published && !teamZone ? app.store.findLeanIds('prospect_room', [id]) : [];
    if (zone && wanted.has('zone.dwell')) await tellOfReading(app, zone);
    if (zone && wanted.has('zone.expiring')) await tellOfExpiry(app, zone);
  }
}

export const zoneTriggers: ServerFeature = {
  automationRecipes: RECIPES,
  recipeGates: { zones: hasZones },
  zones: { onActs: tellOfActs },
  start: (app) => app.every('reading times and expiries of zones', 5 * minute, () => watchZones(app)),
};
