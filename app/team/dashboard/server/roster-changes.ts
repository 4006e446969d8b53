/** Who stands on the team's roster, and who may belong there. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { teammates } from '#team/sync/server/door.ts';
import { nameAmong } from '#team/sync/shared/people.ts';
import { _tsRosterMatch, type TeamMember } from '../shared/reps.ts';
import type * as routes from '../shared/routes.ts';
import { _tsRoster, ownersTest } from './roster.ts';

/** What a colleague goes by on the dashboard until they are on the roster; empty for anybody else. */
async function colleagueAt({ use }: App, address: string): Promise<string> {
  const members = Object.values(await use(teammates).members()).filter(({ status }) => status !== 'inactive');
  const colleague = members.find(({ email }) => address && email?.toLowerCase() === address);
  return colleague ? nameAmong(members, colleague) : '';
}

/** People who may belong on the roster: colleagues, those who write in the journal, and owners of deals. */
export async function suggested(app: App): Promise<routes.Suggested[]> {
  const roster = _tsRoster(app);
  const all = await app.use(teammates).members();
  const members = Object.values(all).filter(({ status }) => status !== 'inactive');
  const isOfUser = await ownersTest(app);
  const owners = new Set<string>();
  await eachInSteps(await app.store.findLiteSoon('opportunity', ['owner', 'syncedFromInstall', 'createdBy']), (deal) => {
    // A colleague whom a CRM calls something else stands there already.
    if (!(isOfUser(deal) && all[String(deal.syncedFromInstall)])) owners.add(String(deal.owner ?? '').trim());
  });
  const known = [
    ...members.map((member) => ({ name: nameAmong(members, member), email: member.email, from: 'Your organization' })),
    ...[...owners].filter(Boolean).map((name) => ({ name, email: '', from: 'Owns deals' })),
  ];
  const seen = new Set<string>();
  return known.filter(({ name, email }) => {
    const isNew = !seen.has(name.toLowerCase()) && !_tsRosterMatch(roster, email) && !_tsRosterMatch(roster, name);
    seen.add(name.toLowerCase());
    return isNew;
  });
}

type Answer = { ok: true } | { ok: false; error: string };

/** Why somebody is not put on the roster, where `known` was found by the same address or name. */
function refusal(address: string, called: string, known?: TeamMember): string {
  if (!address && !called) return 'Enter an email address, or a name if you only have that.';
  if (address && !z.email().safeParse(address).success) return `${address} is no email address.`;
  if (!known) return '';
  if (known.email && address && known.email !== address)
    return `${known.name} is on the team already, as ${known.email}. Give somebody else of that name another one.`;
  const isMore = (address && !known.email) || (called && !known.name);
  return isMore ? '' : `${known.name || known.email} is on the team already.`;
}

/** Puts somebody on the roster, completes what it knows of them, or takes them off. */
export async function rosterChanged(app: App, { email = '', name = '', aliases, remove }: routes.RosterChange): Promise<Answer> {
  const { store } = app;
  if (remove) {
    await store.remove('team_member', remove);
    return { ok: true };
  }
  const [address, called] = [email.trim().toLowerCase(), name.trim()];
  const roster = _tsRoster(app);
  const known = _tsRosterMatch(roster, address) ?? _tsRosterMatch(roster, called);
  const error = refusal(address, called, aliases ? undefined : known);
  if (error) return { ok: false, error };
  const colleague = await colleagueAt(app, address);
  const own = called || known?.name || colleague;
  // Deals and targets may still name them as they were called before.
  const others = [...(known?.aliases ?? []), ...(aliases ?? []), known?.name ?? '', colleague].map((alias) => alias.trim());
  await store.put('team_member', {
    ...known,
    id: known?.id ?? newId('Member-'),
    name: own,
    email: address || (known?.email ?? ''),
    aliases: [...new Set(others)].filter((alias) => alias && alias !== own),
  });
  return { ok: true };
}
