// The one instance of everything about Work Zones.
import type { App } from '#core/server/app.ts';
import { eachInSteps, mapInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { roster } from '#team/organization/server/door.ts';
import { publishing, workZoneHelpers } from '#zones/hub/server/door.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import {
  accountsOf as resolve,
  lensFromRole,
  notifyOf,
  pageInTheWay,
  personKey,
  readersOf,
  type ResolvedAccount,
} from '../shared/rules.ts';
import type { Candidate, MadePage, Published, ShareRequest, ShownAccount, ZoneListRow } from '../shared/routes.ts';
import { accountTeams, pipelineIds, refuseOwnLife } from './accounts.ts';
import { makeCompose } from './compose/compose.ts';
import { makeTeamBlocks } from './compose/sections.ts';
import type { WorkZones } from './door.ts';
import { makePublish, orLater } from './publish.ts';
import { makeRecord } from './record.ts';
import { pagesSoon } from './touched.ts';
import { makeNotify } from './update-mail.ts';
import { overviews } from './written/overview.ts';

/** A page waits for no AI: what is missing is written behind it, one account after another, and the next build has it. */
function overviewReader(app: App): (cid: string) => string {
  let last: Promise<unknown> = Promise.resolve();
  const asked = new Set<string>();
  return (cid) => {
    const text = app.use(overviews).get(cid)?.text ?? '';
    if (text || asked.has(cid)) return text;
    asked.add(cid);
    last = last
      .then(() => app.use(overviews).forPage(cid))
      // One that fails keeps none of the others waiting.
      .catch((error: unknown) => app.log(`[work-zones] no overview of ${cid}: ${reasonOf(error)}`))
      .finally(() => asked.delete(cid));
    return '';
  };
}

export const shown = ({ cid, name, source, tell }: ResolvedAccount): ShownAccount => ({ cid, name, source, tell });

const { compare } = new Intl.Collator();
/** What belongs to the user's own life is on nobody's page, also where it was shared before it was moved there. */
async function byName(app: App, accounts: Iterable<ResolvedAccount>): Promise<ResolvedAccount[]> {
  const sideOf = await app.use(wall)._wallSideMap();
  const all: ResolvedAccount[] = [];
  await eachInSteps(accounts, (account) => void (sideOf(account.cid) !== 'life' && all.push(account)));
  return sortInSteps(all, (a, b) => compare(a.name, b.name));
}

export function makeWorkZone(app: App): WorkZones {
  const record = makeRecord(app);
  const { all, find, get, upsert, addAccount, removeAccounts, change, setNotify } = record;

  async function accountsOf(zone: WorkZone): Promise<ResolvedAccount[]> {
    // The demonstration page shows none of the user's own.
    if (zone.demo) return [];
    const teams = await app.use(accountTeams)();
    return byName(app, resolve(zone, teams, zone.lens === 'manager' ? await pipelineIds(app).catch(() => []) : []));
  }

  /**
   * Who has an address already. A demonstration that was taken down leaves it free; the page that follows gets a link of its
   * own, for the old one may have been passed around.
   */
  async function holderOf(email: string): Promise<WorkZone | undefined> {
    const own = find(email);
    if (!own?.demo || !own.unpublishedAt) return own;
    await app.store.remove('work_zone', own.id);
    for (const { id } of await app.store.find('prospect_room', { entityId: own.id })) await app.use(publishing).remove(id);
    return undefined;
  }

  function titleFor({ lens, name, email, partnerId, partnerName }: WorkZone): string {
    const config = app.loadConfig();
    const [own, reader] = [ownName(config), name || email];
    if (lens === 'manager') return `${own || 'The'}${own && '’s'} deals`;
    const other = partnerId ? partnerName || reader : firstNameOf(reader) || reader;
    return own ? `${firstNameOf(own) || own} and ${other}: our accounts` : `Accounts with ${other}`;
  }

  async function list(): Promise<ZoneListRow[]> {
    const teams = await app.use(accountTeams)();
    const zones = all();
    const pipeline = zones.some(({ lens }) => lens === 'manager') ? await pipelineIds(app).catch(() => []) : [];
    const rows: ZoneListRow[] = [];
    for (const zone of zones) {
      const { id, email, name = '', title = '', role = '', lens = 'team', partnerId = '', partnerName = '', url = '', roomId = '' } = zone;
      const { publishedAt = '', expiresAt = '', unpublishedAt = '', updatesMailedAt = '', updates = [] } = zone;
      const accounts = zone.demo ? [] : await byName(app, resolve(zone, teams, pipeline));
      rows.push({
        id,
        email,
        name,
        title: titleFor(zone),
        jobTitle: title,
        role,
        lens,
        partnerId,
        partnerName,
        readers: readersOf(zone),
        url,
        roomId,
        publishedAt,
        expiresAt,
        unpublishedAt,
        notify: notifyOf(zone),
        updatesMailedAt,
        updates: updates.length,
        accounts: await mapInSteps(accounts, shown),
      });
    }
    return rows.sort((a, b) => b.publishedAt.localeCompare(a.publishedAt));
  }

  const blocks = makeTeamBlocks({
    now: () => app.now(),
    overview: overviewReader(app),
    people: (cid) => app.use(workZoneHelpers).people(cid),
    docs: (cid) => app.use(workZoneHelpers).docs(cid),
  });
  const compose = makeCompose(app, { all, accountsOf }, blocks);
  const notify = makeNotify(app, { get, change });
  const { publish, refresh } = makePublish(app, { get, change, all, accountsOf, compose, titleFor, notify });

  function answerOf(zone: WorkZone, published: Published): MadePage {
    const { id, email, name = '' } = zone;
    const { url, roomId } = published;
    const readers = Object.entries(app.store.get('prospect_room', roomId)?.content?.viewers ?? {});
    const [ref] = readers.find(([, reader]) => reader.email === email) ?? [];
    return { id, email, name, title: titleFor(zone), link: ref ? personalLink(url, ref) : url, ...published };
  }

  return {
    ...record,
    accountsOf,
    list,
    titleFor,
    compose,
    publish,
    notify,
    refresh,

    async share({ person, accountId, accountName, tell, forYou, by, lens, demo }) {
      const before = demo === 'sales' ? find(person.email) : await holderOf(person.email);
      refusePage({ person, accountId, lens, demo }, before);
      // It would never show there.
      if (accountId) await refuseOwnLife(app, accountId);
      // An account that joins a page changes nothing of how the page is written, unless a manager's page is asked for.
      const kept = before && (accountId || lens === undefined) ? undefined : (lens ?? '');
      const shareLens = demo === 'sales' || lens === 'manager' ? 'manager' : kept;
      const zone = await upsert({ ...person, lens: shareLens, demo });
      if (accountId) await addAccount(zone, accountId, { tell, forYou, by });
      const why = accountId ? `shared ${cut(accountName || accountId, 80)}` : 'shared the pipeline';
      const going = publish(zone, why, true);
      const isUp = accountId && zone.roomId && !zone.unpublishedAt;
      const published = await (isUp ? orLater(going, 'The account goes on the page') : going);
      // The reader hears of a new account at once.
      if (before && accountId) app.use(pagesSoon)();
      return answerOf(get(zone.id) ?? zone, published);
    },

    async setup({ person, accounts, excluded = [], notify: mode, by }) {
      const inTheWay = pageInTheWay(await holderOf(person.email), person);
      if (inTheWay) throw new Refusal(inTheWay);
      const zone = await upsert({ ...person, lens: person.lens ?? '' });
      const picked = accounts.map(({ cid, id, tell }) => ({ cid: cid || id || '', tell })).filter(({ cid }) => cid);
      for (const { cid, tell } of picked) await addAccount(zone, cid, { tell, by });
      const left = excluded.filter((cid) => !picked.some((one) => one.cid === cid));
      await removeAccounts(zone, left);
      if (mode) await setNotify(zone, mode);
      if (!(await accountsOf(get(zone.id) ?? zone)).length) throw new Refusal('A page needs at least one account.');
      const published = await publish(zone, 'set up', true);
      return answerOf(get(zone.id) ?? zone, published);
    },
  };
}

/** A page that is shared may take the place of another, or show somebody what isn't theirs. */
function refusePage(
  { person, accountId, lens, demo }: Pick<ShareRequest, 'person' | 'accountId' | 'lens' | 'demo'>,
  before: WorkZone | undefined,
): void {
  if (before && demo === 'sales' && before.demo !== 'sales')
    throw new Refusal('That address already has a zone. Use a different address for the demonstration page.');
  if (before?.demo === 'sales' && demo !== 'sales')
    throw new Refusal('That address has the demonstration page. Unpublish it first, or use a different address.');
  if (lens !== 'manager') return;
  const inTheWay = pageInTheWay(before, { lens });
  if (inTheWay) throw new Refusal(inTheWay);
  // Where one account is shared with several at once, a partner may be among them.
  if (accountId && lensFromRole(person.role, person.outside) === 'partner')
    throw new Refusal('A manager’s page shows your whole open pipeline, which is not for partners.');
}

/** Everybody on an account team or in the organization, and who has a page already. */
export async function candidates(app: App, zones: WorkZones): Promise<Candidate[]> {
  const teams = await app.use(accountTeams)();
  const config = app.loadConfig();
  const people = new Map<string, Candidate>();
  for (const { email, name, title, cids } of teams.people.values()) {
    const accounts = await mapInSteps(cids, (id) => ({ id, name: teams.nameOf(id) ?? id }));
    people.set(email, { email, name, title, accounts });
  }
  for (const { email: given, name, role: title } of await app.use(roster)()) {
    const email = personKey(given);
    if (email.includes('@') && !people.has(email)) people.set(email, { email, name, title, accounts: [] });
  }
  for (const row of await zones.list()) {
    const { email, id: zoneId, name, jobTitle: title, role, notify, accounts, partnerId, lens } = row;
    if (partnerId || lens === 'manager') continue;
    const person = people.get(email) ?? { email, name, title, accounts: [] };
    const onPage = await mapInSteps(accounts, ({ cid, name: account, source }) => ({ id: cid, name: account, source }));
    people.set(email, {
      ...person,
      name: person.name || name,
      zoneId,
      live: Boolean(row.roomId && !row.unpublishedAt),
      role,
      notify,
      onPage,
    });
  }
  people.delete(personKey(config.userEmail));
  return [...people.values()].sort((a, b) => (a.name || a.email).localeCompare(b.name || b.email));
}
