// Tells the user's automation rules what readers do in zones, and of zones that are about to expire.
import type { App } from '#core/server/app.ts';
import type { ServerFeature } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { rules, type Subject } from '#outreach/automations/server/door.ts';
import type { Details } from '#outreach/automations/shared/rule.ts';
import { type Kind, kindOf } from '#zones/desk/shared/kinds.ts';
import { zoneDesk, type Arrival } from '#zones/hub/server/door.ts';
import { _roomInternalView, viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import { closesAt, type Zone } from '#zones/hub/shared/zone.ts';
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

/**
 * A rule acts on the account, or where there is none on the record that the zone is about. A page on homes belongs to no
 * account: there it acts on whoever read it, else on the first person whom the page is for.
 */
function subjectOf({ store }: App, zone: Zone, zoneKind: Kind, ref: string | undefined): Subject | undefined {
  if (zoneKind === 'home' || zoneKind === 'seller') {
    const ids = [viewerOf(zone, ref)?.id ?? '', ...store.getLinked(zone.entityId ?? '')];
    const rec = ids.map((id) => store.get('contact', id)).find(Boolean);
    return rec ? { type: 'contact', rec } : undefined;
  }
  const type = zone.entityType === 'contact' || zone.entityType === 'opportunity' ? zone.entityType : 'company';
  const rec = store.get(type, zone.entityId ?? '');
  const company = rec && type !== 'company' && store.get('company', firstText(rec, 'companyId'));
  if (company) return { type: 'company', rec: company };
  return rec ? { type, rec } : undefined;
}

async function raise(app: App, zone: Zone, event: string, ref: string | undefined, details: Details = {}): Promise<void> {
  const zoneKind = kindOf((await app.use(zoneDesk).rows()).find(({ id }) => id === zone.id));
  const subject = subjectOf(app, zone, zoneKind, ref);
  if (subject)
    await app.use(rules)._autoEvalEvent(event, subject, { zoneId: zone.id, zoneKind, email: viewerOf(zone, ref)?.email ?? '', ...details });
}

/** What buyers do with a home on their page. Who asks to see one puts it on their list and sends that in one press. */
const ofHomes: { readonly [kind: string]: readonly string[] } = { star: ['zone.favorite'], see: ['zone.want', 'zone.request'] };

async function tellOfActs({ zone, news }: Arrival, app: App): Promise<void> {
  const config = app.loadConfig();
  const isReaders = (act: Act): boolean => !zone.teamZone && !_roomInternalView(zone, config, act);
  const firstVisit = zone.activity?.find((act) => act.kind === 'view' && isReaders(act));
  for (const { kind, at, ref, requested, done } of news.filter(isReaders)) {
    const isTold = kind === 'question' || kind === 'form' || (kind === 'quote' && requested) || at === firstVisit?.at;
    const events = isTold ? [`zone.${kind}`] : (done && Object.hasOwn(ofHomes, kind) && ofHomes[kind]) || [];
    for (const event of events) await raise(app, zone, event, ref);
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
    if (!_roomInternalView(zone, app.loadConfig(), { kind: 'view', at: '', ref })) await raise(app, zone, 'zone.dwell', ref, times);
  }
}

async function tellOfExpiry(app: App, zone: Zone): Promise<void> {
  const left = Math.ceil((closesAt(zone) - app.now()) / day);
  const days = left > 0 && left <= watchedDays ? left : undefined;
  if (days === zone.toldDays) return;
  await app.store.patch('prospect_room', zone.id, { toldDays: days }, { actor: 'system' });
  if (days) await raise(app, zone, 'zone.expiring', undefined, { days, daysBefore: zone.toldDays });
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
