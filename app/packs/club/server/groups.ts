import type { App } from '#core/server/app.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { lists } from '#book/lists/server/door.ts';
import type { ClubMember, Dues, GroupList, MailGroup } from '../shared/club.ts';
import { today } from './dues.ts';
import { contactIndex, contactsOf, duesOf, isActive, isRider, load, personOf, roleOf, seasonOf, str, yes } from './records.ts';

interface Group {
  key: string;
  label: string;
  has(member: ClubMember, dues: Dues): boolean;
}
const GROUPS: readonly Group[] = [
  { key: 'everyone', label: 'Everyone', has: () => true },
  { key: 'riders', label: 'Riders’ families', has: isRider },
  { key: 'youth', label: 'Youth riders’ families', has: (member) => roleOf(member) === 'youth' },
  { key: 'racers', label: 'Racers’ families', has: ({ racer }) => yes(racer) },
  { key: 'helpers', label: 'Coaches and volunteers', has: (member) => !isRider(member) },
  { key: 'owing', label: 'Dues still owed', has: (_, { balance }) => balance > 0 },
];

export async function readGroups(
  app: App,
  seasonId = '',
): Promise<{ ok: true; season: { id: string; name: string } | null; groups: MailGroup[] }> {
  const club = load(app, today(app));
  const season = seasonId ? club.seasons.find(({ id }) => id === seasonId) : club.current;
  const members = club.members.filter((member) => isActive(member) && (!season || seasonOf(member, club) === season));
  const index = await contactIndex(app, members);
  const known = members.map((member) => ({
    member,
    dues: duesOf(member, season, club),
    people: contactsOf(member, index)
      .map(personOf)
      .filter(({ email }) => email),
  }));
  const groups = GROUPS.map(({ key, label, has }): MailGroup => {
    const inIt = known.filter(({ member, dues }) => has(member, dues));
    const contacts = [...new Map(inIt.flatMap(({ people }) => people).map((person) => [person.id, person])).values()];
    return {
      key,
      label,
      members: inIt.length,
      contacts: contacts.toSorted((a, b) => a.name.localeCompare(b.name)),
      noContact: inIt.filter(({ people }) => !people.length).map(({ member }) => str(member.name)),
    };
  });
  return { ok: true, season: season ? { id: season.id, name: str(season.name) } : null, groups };
}

type ClubList = AnyRecord & { name?: string; clubGroup?: string; clubSeasonId?: string };

/** Makes a list for each group, or fills the one that is there with who belongs to it now. */
export async function syncGroupLists(app: App, seasonId = ''): Promise<{ ok: true; lists: GroupList[] }> {
  const { store } = app;
  const type = tableName(app.use(lists)._listsEntityType() || 'lists');
  const { season, groups } = await readGroups(app, seasonId);
  const made = store.getAll(type) as ClubList[];
  const rows: GroupList[] = [];
  for (const { key, label, contacts } of groups) {
    const name = `${season?.name || 'Club'} · ${label}`;
    const clubSeasonId = season?.id ?? '';
    const known =
      made.find((list) => list.clubGroup === key && str(list.clubSeasonId) === clubSeasonId) ?? made.find((list) => list.name === name);
    const notes = `Kept by the Club & Team pack: the people to email for ${label.toLowerCase()}. Refresh it from the season’s dues board.`;
    const own = { clubGroup: key, clubSeasonId, vertical: 'club', ...(!known?.name && { name }) };
    const kept = known && (await store.patch(type, known.id, own));
    const list: ClubList = kept ?? (await store.put(type, { id: newId('List-'), category: 'Club', notes, ...own, name }));
    const linked = store.getLinked(list.id);
    const present = new Set(store.findLiteIds('contact', ['email'], linked).map(({ id }) => id));
    const wanted = new Set(contacts.map(({ id }) => id));
    const [added, gone] = [[...wanted].filter((id) => !present.has(id)), [...present].filter((id) => !wanted.has(id))];
    for (const id of added) await store.link(list.id, id);
    let removed = 0;
    for (const id of gone) {
      const isDone = await store.unlink(list.id, id).then(
        () => true,
        () => false,
      );
      removed += Number(isDone);
    }
    rows.push({ key, id: list.id, type, name: str(list.name), count: contacts.length, added: added.length, removed });
  }
  return { ok: true, lists: rows };
}
