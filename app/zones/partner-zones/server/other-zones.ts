// The other zones that a Work Zone's reader can go on to from their page.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { zoneBase } from '#zones/hub/shared/addresses.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import { referenceForm } from '#zones/hub/shared/payload.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { OtherZones } from '#zones/hub/shared/work.ts';
import { closesAt, isCustomerZone, isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { isForPartner, personKey } from '#zones/work-zones/shared/rules.ts';
import { okUrl } from '#zones/work-zones/shared/zone-address.ts';

export const TEAMS_MAX = 12;
export const CUSTOMERS_MAX = 30;
export const SHARED_MAX = 6;

export interface TeamRow {
  id: string;
  partnerId?: string | undefined;
  partnerName?: string | undefined;
  url?: string | undefined;
  unpublishedAt?: string | undefined;
  demo?: string | undefined;
  email: string;
  readers?: WorkZone['readers'];
  accountCids: readonly string[];
  accountCount: number;
}
/** What is kept of a customer's zone, without its page. */
export interface CustomerRow extends Pick<Zone, 'url' | 'entityName' | 'title'> {
  /** By address: the first reference. */
  refs: { readonly [email: string]: string };
}

export function otherZones(
  { id, email, partnerId, lens, outside }: Pick<WorkZone, 'id' | 'email' | 'partnerId' | 'lens' | 'outside'>,
  teamRows: readonly TeamRow[],
  customerRows: readonly CustomerRow[],
  accounts: readonly { cid: string; name: string }[],
  base: string,
): OtherZones {
  const reader = personKey(email);
  if (reader.indexOf('@') < 1 || isForPartner({ partnerId, lens, outside })) return { teams: [], customers: [] };
  const names = new Map(accounts.map(({ cid, name }) => [cid, name]));
  const seen = new Set<string>();
  const isNew = (url: string): boolean => url !== '' && !seen.has(url) && Boolean(seen.add(url));
  const byName = (a: { name: string }, b: { name: string }): number => a.name.localeCompare(b.name);

  const live = teamRows.filter((row) => {
    const isOut = !row.partnerId || row.id === id || row.unpublishedAt || row.demo || !row.partnerName;
    return !isOut && isNew(okUrl(row.url, base));
  });
  const peopleOf = (row: TeamRow): string[] => [row.email, ...(row.readers ?? []).map((one) => one.email)].map(personKey).filter(Boolean);
  // Each of a partner's people may have a page of their own, and the partner is still one.
  const teams = [...Map.groupBy(live, (row) => row.partnerId).values()].flatMap((pages) => {
    const own = pages.find((page) => peopleOf(page).includes(reader));
    const cids = new Set(pages.flatMap(({ accountCids }) => accountCids));
    const shared = [...cids].flatMap((cid) => names.get(cid) ?? []);
    if (!own && !shared.length) return [];
    return {
      name: pages[0]!.partnerName!,
      url: okUrl(own?.url, base),
      people: new Set(pages.flatMap(peopleOf)).size,
      accounts: Math.max(cids.size, ...pages.map(({ accountCount }) => accountCount)),
      shared: shared.slice(0, SHARED_MAX),
    };
  });
  const customers = customerRows.flatMap(({ url: address, refs, entityName, title }) => {
    const [url, ref] = [okUrl(address, base), Object.hasOwn(refs, reader) ? refs[reader] : ''];
    if (!ref || !isNew(url)) return [];
    const link = okUrl(`${url}${url.includes('?') ? '&' : '?'}p=${ref}`, base);
    return link ? { name: entityName || title || 'Customer zone', url: link } : [];
  });
  return { teams: teams.sort(byName).slice(0, TEAMS_MAX), customers: customers.sort(byName).slice(0, CUSTOMERS_MAX) };
}

export function cleanOther({ teams, customers }: OtherZones, base: string): OtherZones | undefined {
  const within = (value: unknown, most: number): number => Math.min(most, Math.max(0, Math.round(Number(value) || 0)));
  const cleaned = {
    teams: firstOf(teams, TEAMS_MAX)
      .map((team) => ({
        name: cut(team.name, 90),
        url: okUrl(team.url, base),
        people: within(team.people, 99),
        accounts: within(team.accounts, 999),
        shared: firstOf(team.shared, SHARED_MAX).flatMap((name) => cut(name, 120) || []),
      }))
      .filter(({ name, url, shared }) => name && (url || shared.length)),
    customers: firstOf(customers, CUSTOMERS_MAX)
      .map(({ name, url }) => ({ name: cut(name, 120), url: okUrl(url, base) }))
      .filter(({ name, url }) => name && url),
  };
  return cleaned.teams.length || cleaned.customers.length ? cleaned : undefined;
}

/** Who reads which customer's zone. A zone is looked through once, and again when it was written. */
export const customerReaders: Service<() => Promise<CustomerRow[]>> = service('the readers of customers’ zones');

export function makeCustomerReaders(app: App): () => Promise<CustomerRow[]> {
  const { store } = app;
  const kept = new Map<string, { stamp: string; row: CustomerRow }>();
  return async () => {
    const fields = ['updatedAt', 'roomToken', 'unpublishedAt', 'archivedAt', 'teamZone', 'entityType', 'expiresAt'] as const;
    const live = (await store.findLiteSoon('prospect_room', fields)).filter(
      (zone) =>
        isLive(zone) &&
        !zone.archivedAt &&
        !(closesAt({ expiresAt: String(zone.expiresAt ?? '') }) < app.now()) &&
        !zone.teamZone &&
        isCustomerZone(zone),
    );
    const ids = new Set(live.map(({ id }) => id));
    for (const id of kept.keys()) if (!ids.has(id)) kept.delete(id);
    for (const { id, updatedAt } of live) {
      const stamp = String(updatedAt);
      if (kept.get(id)?.stamp === stamp) continue;
      await pause();
      const { url = '', entityName = '', title = '', content = {} } = store.get('prospect_room', id) ?? {};
      const readers = content.zoneKind === 'work' || content.booking ? [] : Object.entries(content.viewers ?? {});
      const refs: Record<string, string> = {};
      for (const [ref, viewer] of readers) if (referenceForm.test(ref)) refs[personKey(viewer.email)] ??= ref;
      kept.set(id, { stamp, row: { url, entityName, title, refs } });
    }
    return [...kept.values()].map(({ row }) => row);
  };
}

export const baseOf = (app: App): string => zoneBase(app.loadConfig());
