import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { ownName, ownNames as everCalled } from '#core/shared/self.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { text } from '#book/records/shared/first-text.ts';
import { othersOnTeam, ownNames } from '#team/dashboard/server/door.ts';
import { ownOnes, teammates } from '#team/sync/server/door.ts';
import { ownOrganization } from '#team/sync/shared/config.ts';
import type { Opportunity } from '../shared/opportunity.ts';
import { isOpen } from '../shared/stages.ts';
import type { DealColleague, OwnDeal } from './door.ts';
import { lightDeals } from './light-deals.ts';

/** Tells the names of others: of the organization's members, and of those on the user's own team. */
function othersOf({ use }: App): (name: string) => boolean {
  const [{ colleague }, isOnTeam] = [use(teammates), use(othersOnTeam)()];
  return (name) => Boolean(colleague(name)) || isOnTeam(name);
}

/** Whom the deals that were made on the user's computers name, other than colleagues: two at most, for a second one settles it. */
async function namedHere(app: App, isMadeByUser: OwnDeal): Promise<string[]> {
  const found = new Map<string, string>();
  const isOther = othersOf(app);
  await eachInSteps(await lightDeals(app.store), (deal) => {
    const name = text(deal.owner);
    if (name && !found.has(name.toLowerCase()) && isMadeByUser(deal) && !isOther(name)) found.set(name.toLowerCase(), name);
    return found.size < 2;
  });
  return [...found.values()];
}

/**
 * Tells the user's own deals: those that name them as the owner, and those without an owner that were made on a computer of
 * theirs. Where all name one and the same person who is no colleague, that is the user by another name.
 */
export async function ownDeals(app: App): Promise<OwnDeal> {
  const names = new Set(app.use(ownNames)());
  const isOther = othersOf(app);
  const isMadeByUser = ownOnes(app);
  const isAlone = (await namedHere(app, isMadeByUser)).length < 2;
  return (deal) => {
    const owner = text(deal.owner);
    return names.has(owner.toLowerCase()) || (isMadeByUser(deal) && (!owner || (isAlone && !isOther(owner))));
  };
}

/** The deals that the user's day speaks of: their own, or everybody's for whoever leads the team. */
export async function dealsOfDay(app: App): Promise<OwnDeal> {
  const leads = app.use(teammates).isManager() || app.loadConfig().orgSyncHub || app.store.count('team_member') > 0;
  return leads ? () => true : ownDeals(app);
}

export async function colleagueWithDeal(app: App): Promise<DealColleague> {
  const isOwn = await ownDeals(app);
  return (deal) => (isOwn(deal) ? '' : text(deal.owner));
}

const hasColleagues = ({ use }: App): boolean => Object.keys(use(teammates).knownMembers()).length > use(teammates).ownInstalls().size;

/** What the user is called as the owner of a new deal. It needs none where there are no colleagues and the other deals tell nobody apart. */
export async function ownerOfNew(app: App): Promise<string> {
  const [config, [first = '', second]] = [app.loadConfig(), await namedHere(app, ({ syncedFromInstall }) => !syncedFromInstall)];
  if (second || everCalled(config).includes(first)) return ownName(config);
  return hasColleagues(app) ? first || ownName(config) : '';
}

/** Colleagues choose by its owner whose deals they look at, so the user's own name them, and by the name that they have now. */
export async function nameOwners(app: App): Promise<void> {
  const owner = hasColleagues(app) && (await ownerOfNew(app));
  if (!owner) return;
  const { colleague, knownMembers } = app.use(teammates);
  const { installId } = app.loadConfig();
  // What somebody who left had under way came to this computer.
  const left = new Set(Object.values(knownMembers()).flatMap(({ name, replacedBy }) => (replacedBy === installId ? name : [])));
  const former = new Set(everCalled(app.loadConfig()).filter((name) => name !== owner && !colleague(name)));
  const isDue = ({ owner: named, syncedFromInstall, stage }: Partial<Opportunity>): boolean =>
    text(named)
      ? former.has(text(named)) || (named !== owner && left.has(text(named)) && isOpen({ stage: stage ?? '' }))
      : !syncedFromInstall;
  const due: string[] = [];
  await eachInSteps(await lightDeals(app.store), (deal) => void (isDue(deal) && due.push(deal.id)));
  for (const id of due) {
    await pause();
    if (isDue(app.store.get('opportunity', id) ?? { owner })) await app.store.patch('opportunity', id, { owner }, { actor: 'system' });
  }
}

/** From the moment that deals are shared, colleagues choose by their owner whose they look at. */
export function nameOwnersOnceShared(app: App): void {
  const sharedWith = (config: Config): string => (config.recSync?.enabled ? ownOrganization(config) : '');
  let before = sharedWith(app.loadConfig());
  app.config.onSave(async (config) => {
    const now = sharedWith(config);
    if (now === before) return;
    before = now;
    if (!now) return;
    await app.use(teammates).members();
    await nameOwners(app);
  });
}

/** Whoever takes over an account carries on with its open deals. An account without an owner was its maker's; what is won stays whose it was. */
export async function followAccountOwner({ action, table, record, previous, actor }: Write, { store }: App): Promise<void> {
  if (table !== 'company' || action !== 'update' || actor === 'sync' || actor === 'import' || !previous) return;
  const [owner, before] = [text(record['accountOwner']), text(previous['accountOwner'])];
  if (!owner || owner === before) return;
  const was = comparable(before || previous.createdBy);
  const theirs = ({ owner: named }: Opportunity): boolean => !text(named) || comparable(named) === was;
  for (const { id } of await store.find('opportunity', { companyId: record.id })) {
    // Somebody may have given it to another meanwhile.
    const deal = store.get('opportunity', id);
    if (deal && isOpen(deal) && theirs(deal) && deal.owner !== owner)
      await store.patch('opportunity', id, { owner }, { actor: 'system', reason: 'its account was handed over' });
  }
}
