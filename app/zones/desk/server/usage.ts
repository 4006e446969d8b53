import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import { seriesResults } from '#zones/campaigns/server/door.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import { _roomInternalView, type Act } from '#zones/hub/shared/acts.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { isShownToday } from '#zones/hub/shared/blocks.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import { agendaTab, questionsTab, tabOf, tabsOf } from '#zones/hub/shared/tabs.ts';
import { authorOf } from '#zones/hub/shared/threads.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { zoneName } from '../shared/kinds.ts';
import type { Reader, Usage } from '../shared/routes.ts';

function presenceOf(acts: Act[] = []): Pick<Reader, 'visits' | 'lastAt'> {
  return { visits: acts.filter(({ kind }) => kind === 'view').length, lastAt: acts.reduce((last, { at }) => (at > last ? at : last), '') };
}

/** The names under which readers open the page's parts, from its top to its bottom. A Work Zone's pages are its accounts, in no order of its own. */
export function sectionsOf({ content = {} }: Zone): string[] {
  const { work, zoneKind, agenda = [], blocks = [] } = content;
  if (work) return [];
  const shown = blocks.filter(isShownToday);
  const [first = [], ...others] = [...tabsOf(shown).keys()];
  const asked = shown.find(({ kind }) => kind === 'qa');
  return [first, agenda.length > 0 && zoneKind !== 'team' ? agendaTab : [], others, (asked && tabOf(asked)) ?? questionsTab].flat();
}

/** Those with a link of their own. Of a teammate's zone it is known who came by one, and not who else has one. */
function linkedReaders({ teamZone, content, activity = [] }: Zone): [ref: string, Viewer][] {
  if (!teamZone) return Object.entries(content?.viewers ?? {});
  return [...new Map(activity.flatMap(({ ref, name }) => (ref ? [[ref, { name }] as const] : [])))];
}

export function readersOf(zone: Zone, config: Config): Reader[] {
  const byRef = Map.groupBy(zone.activity ?? [], ({ ref }) => ref);
  return linkedReaders(zone).map(([ref, { name, email = '', internal = false }]) => ({
    ref,
    name: name || email || 'Someone',
    email,
    own: internal,
    ownSide: _roomInternalView(zone, config, { kind: 'view', at: '', ref }),
    link: zone.url && !zone.teamZone ? personalLink(zone.url, ref) : '',
    invitedAt: zone.inviteLog?.[ref]?.at ?? '',
    reminders: zone.inviteLog?.[ref]?.reminders?.length ?? 0,
    ...presenceOf(byRef.get(ref)),
    minutes: Math.round((zone.engage?.[ref] ?? 0) / 60_000),
    sections: Object.entries(zone.engageTab?.[ref] ?? {})
      .sort((a, b) => b[1] - a[1])
      .map(([label]) => label),
    takenAt: zone.linksTaken?.[ref] ?? '',
  }));
}

export async function usageOf(app: App, zone: Zone): Promise<Usage> {
  const { store, use, loadConfig } = app;
  const config = loadConfig();
  const readers = readersOf(zone, config);
  const linked = new Set<string | undefined>(readers.map(({ ref }) => ref));
  const unlisted = (zone.activity ?? []).filter(
    (act) => act.kind === 'view' && !linked.has(act.ref) && !_roomInternalView(zone, config, act),
  );
  return {
    ok: true,
    title: zoneName(zone),
    url: zone.url ?? '',
    linkName: zone.linkName ?? '',
    live: isLive(zone),
    mine: !zone.teamZone,
    passwordSet: zone.passwordSet === true,
    remindersOff: zone.remindersOff === true,
    readers: await Promise.all(readers.map(async (one) => ({ ...one, noMail: await whyNoMail(app, one.email) }))),
    others: [...Map.groupBy(unlisted, (act) => authorOf(zone, act))].map(([name, acts]) => ({ name, ...presenceOf(acts) })),
    shares: await store.find('zone_share', { zoneId: zone.id }),
    series: use(seriesResults).sentFor(zone.id),
  };
}

/** By zone: the company that it is about, or the one that its person or deal belongs to. */
export async function companiesOf(app: App): Promise<Record<string, string>> {
  const pairs = (await app.use(zoneDesk).rows()).map(({ id, entityType, entityId = '' }) => {
    if (entityType !== 'contact' && entityType !== 'opportunity') return [id, !entityType || entityType === 'company' ? entityId : ''];
    return [id, firstText(app.store.findLiteIds(entityType, ['companyId'], [entityId])[0] ?? {}, 'companyId')];
  });
  return Object.fromEntries(pairs.filter(([, company]) => company));
}
