// Tells the user's automation rules what readers do in zones, and of zones that are about to expire.
import type { App } from '#core/server/app.ts';
import type { ServerFeature } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { rules } from '#outreach/automations/server/door.ts';
import type { Details } from '#outreach/automations/shared/rule.ts';
import { kindOf } from '#zones/desk/shared/kinds.ts';
import { zoneDesk, type Arrival } from '#zones/hub/server/door.ts';
import { _roomInternalView, viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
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

/** A rule acts on the account, or where there is none on the record that the zone is about. */
async function raise(app: App, zone: Zone, event: string, ref: string | undefined, details: Details = {}): Promise<void> {
  const type = zone.entityType === 'contact' || zone.entityType === 'opportunity' ? zone.entityType : 'company';
  const own = app.store.get(type, zone.entityId ?? '');
  const company = own && type !== 'company' && app.store.get('company', firstText(own, 'companyId'));
  const subject = company ? { type: 'company', rec: company } : own && { type, rec: own };
  const zoneKind = kindOf((await app.use(zoneDesk).rows()).find(({ id }) => id === zone.id));
  if (subject)
    await app.use(rules)._autoEvalEvent(event, subject, { zoneId: zone.id, zoneKind, email: viewerOf(zone, ref)?.email ?? '', ...details });
}

async function tellOfActs({ zone, news }: Arrival, app: App): Promise<void> {
  const config = app.loadConfig();
  const isReaders = (act: Act): boolean => !zone.teamZone && !_roomInternalView(zone, config, act);
  const firstVisit = zone.activity?.find((act) => act.kind === 'view' && isReaders(act));
  for (const { kind, at, ref, requested } of news.filter(isReaders)) {
    if (kind === 'question' || kind === 'form' || (kind === 'quote' && requested) || at === firstVisit?.at)
      await raise(app, zone, `zone.${kind}`, ref);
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
  const left = Math.ceil((Date.parse(zone.expiresAt ?? '') - app.now()) / day);
  const days = left > 0 && left <= watchedDays ? left : undefined;
  if (days === zone.toldDays) return;
  await app.store.patch('prospect_room', zone.id, { toldDays: days }, { actor: 'system' });
  if (days) await raise(app, zone, 'zone.expiring', undefined, { days, daysBefore: zone.toldDays });
}

/** What grows with time is told with its value before, so that a rule fires once, as its mark is passed. */
export async function watchZones(app: App): Promise<void> {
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
