// Whoever carries on for a colleague's lost computer stands where that colleague stood: as the owner of their accounts, whose open deals follow.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { packed, unpacked, type HandOver } from '#team/policy/server/door.ts';
import type { TeamMember } from '../shared/routes.ts';
import { changeTeam } from './account-team.ts';

interface Person {
  name: string;
  email: string;
}

function userOf({ loadConfig }: App): Person {
  const config = loadConfig();
  return { name: ownName(config), email: config.userEmail ?? '' };
}

const isSame = (one: Partial<Person>, other: Person): boolean =>
  one.email ? comparable(one.email) === comparable(other.email) : nameKey(one.name ?? '') === nameKey(other.name);

function succeeded(team: TeamMember[], left: Person, successor: Person): TeamMember[] {
  const [theirs, own] = [left, successor].map((person) => team.find((one) => isSame(one, person)));
  const others = team.filter((one) => one !== theirs && one !== own);
  return [{ id: newId('mate_'), ...(theirs?.role && { role: theirs.role }), ...own, ...successor, isOwner: true }, ...others];
}

export const succession: HandOver = {
  kind: 'owner',
  async keep(app) {
    const user = userOf(app);
    return user.name && user.email ? [await packed(user)] : [];
  },
  async take(app, kept) {
    const [left, successor] = [await unpacked<Person>(kept), userOf(app)];
    // The new computer of the same person changes nothing.
    if (!successor.name || isSame(left, successor)) return 'have';
    const accounts = await app.store.findLiteSoon('company', ['accountOwner']);
    const theirs = accounts.filter(({ accountOwner }) => nameKey(String(accountOwner ?? '')) === nameKey(left.name));
    for (const { id } of theirs) {
      await pause();
      await changeTeam(app, 'company', id, (team) => succeeded(team, left, successor));
    }
    return theirs.length ? 'took' : 'have';
  },
};
