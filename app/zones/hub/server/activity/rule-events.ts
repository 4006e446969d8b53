// What happens in a zone, as the events that automation rules wait for.
import type { App } from '#core/server/app.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { kindOf } from '#zones/desk/shared/kinds.ts';
import { _roomInternalView, viewerOf, type Act } from '../../shared/acts.ts';
import { isLive, type Zone } from '../../shared/zone.ts';
import type { Arrival } from '../door.ts';

const minute = 60_000;
const day = 86_400_000;

/** A contact's zone is about their account, where they have one. A teammate's zone and a Work Zone set off no rule. */
function subjectOf({ store }: App, { entityType, entityId = '', teamZone }: Zone): { type: string; rec: AnyRecord } | undefined {
  const type = entityType || 'company';
  const rec = !teamZone && ['company', 'contact', 'buyer_zone'].includes(type) && isTableName(type) && store.get(type, entityId);
  const account = rec && type === 'contact' && store.get('company', firstText(rec, 'companyId'));
  return account ? { type: 'company', rec: { ...account } } : rec ? { type, rec } : undefined;
}

async function raise(app: App, zone: Zone, event: string, ref?: string, details: object = {}): Promise<void> {
  const subject = subjectOf(app, zone);
  const { id = '', email } = viewerOf(zone, ref) ?? {};
  const about = {
    zoneId: zone.id,
    zoneKind: kindOf({ entityType: zone.entityType, variant: zone.variant }),
    contactId: app.store.get('contact', id)?.id,
    email,
  };
  if (subject) await app.maybe(rules)?._autoEvalEvent(event, subject, { ...about, ...details });
}

function eventOf(act: Act, { activity = [] }: Zone): string | undefined {
  const reader = ({ ref, name }: Act): string | undefined => ref ?? name;
  if (act.kind === 'view')
    return activity.find((one) => one?.kind === 'view' && reader(one) === reader(act))?.at === act.at ? 'zone.view' : undefined;
  if (act.kind === 'quote') return act.requested ? 'zone.quote' : undefined;
  return act.kind === 'question' || act.kind === 'form' ? `zone.${act.kind}` : undefined;
}

export async function raiseForActs({ zone, before, news }: Arrival, app: App): Promise<void> {
  const config = app.loadConfig();
  for (const act of news) {
    const event = eventOf(act, zone);
    if (event && !_roomInternalView(zone, config, act)) await raise(app, zone, event, act.ref);
  }
  for (const [ref, ms] of Object.entries(zone.engage ?? {})) {
    const [minutes, minutesBefore] = [Math.floor(ms / minute), Math.floor((before.engage?.[ref] ?? 0) / minute)];
    if (minutes > minutesBefore && !_roomInternalView(zone, config, { kind: 'view', at: '', ref }))
      await raise(app, zone, 'zone.dwell', ref, { minutes, minutesBefore });
  }
}

/** Tells the rules, once a day for each zone that expires, how many days it has left. */
export async function raiseForExpiries(app: App): Promise<void> {
  const { store } = app;
  for (const row of await store.findLiteSoon('prospect_room', ['roomToken', 'unpublishedAt', 'expiresAt', 'daysLeft'])) {
    const days = Math.ceil((Date.parse(String(row.expiresAt)) - app.now()) / day);
    if (!isLive(row) || !(days >= 0) || days === row.daysLeft) continue;
    const zone = await store.patch('prospect_room', row.id, { daysLeft: days }, { actor: 'system' });
    // A zone that was given more time starts over.
    const daysBefore = Number(row.daysLeft) > days ? row.daysLeft : undefined;
    if (zone) await raise(app, zone, 'zone.expiring', undefined, { days, daysBefore });
  }
}
