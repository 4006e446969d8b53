import type { App } from '#core/server/app.ts';
import { ownName } from '#core/shared/self.ts';
import { teammates } from '#team/sync/server/door.ts';
import type { DetectedMeeting, RosterSample, SeenPerson } from '../../shared/detected.ts';
import { _meetInvitedList, _rosterMatchPerson, contactsNamed, type TeamMember } from './attendance.ts';
import { _rosterNamesFromLines, canonicalName, type ReadName } from './roster-names.ts';

const contactFields = ['firstName', 'lastName', 'name', 'companyId', 'partnerId', 'jobTitle'] as const;

async function teamOf(app: App): Promise<TeamMember[]> {
  const members = await app.use(teammates).members();
  return Object.entries(members).map(([id, { name = '' }]) => ({ id, name }));
}

/** Who the names are that no earlier sample of the meeting held. */
async function identify(app: App, names: readonly ReadName[], companyId: string, activityId: string): Promise<SeenPerson[]> {
  if (!names.length) return [];
  const keys = names.map(({ name }) => canonicalName(name));
  const contacts = await contactsNamed(await app.store.findLiteSoon('contact', contactFields), keys);
  const team = await teamOf(app);
  const invited = _meetInvitedList(activityId ? app.store.get('activity', activityId) : null);
  const self = ownName(app.loadConfig());
  return names.map(({ name, own }, at) => {
    const match = own ? { own } : _rosterMatchPerson(name, keys[at] ?? '', contacts, team, invited, companyId, self);
    return { name, ...match, hits: 0 };
  });
}

const keyOf = ({ name }: { name: string }): string => canonicalName(name) || name.toLowerCase();

/** A meeting is often named after those who come: their names are no part of a title to be left out. */
function titleWithoutGuests({ title, participants }: DetectedMeeting): string {
  const rest = participants.reduce((left, { name }) => (name ? left.replaceAll(name, ' ') : left), title);
  return /\p{L}/u.test(rest) ? rest : title;
}

/** Counts the people in one picture of the meeting's window; `changed` when somebody is new. */
export async function takeSample(app: App, sample: RosterSample): Promise<{ changed: boolean; seen: SeenPerson[] } | null> {
  const { store } = app;
  const meeting = store.get('detected_meeting', sample.sessionId);
  if (!meeting) return null;
  const names = _rosterNamesFromLines(sample.lines, titleWithoutGuests(meeting) || sample.title);
  const known = new Set(meeting.roster?.seen.map(keyOf));
  const found = await identify(
    app,
    names.filter((name) => !known.has(keyOf(name))),
    meeting.companyId,
    meeting.activityId,
  );
  // Read again, for another sample may have come meanwhile.
  const { seen = [], samples = 0, lastAt = '' } = store.get('detected_meeting', sample.sessionId)?.roster ?? {};
  const before = new Set(seen.map(keyOf));
  const added = found.filter((person) => !before.has(keyOf(person)));
  const inPicture = new Set(names.map(keyOf));
  const all = [...seen, ...added].map((person) => (inPicture.has(keyOf(person)) ? { ...person, hits: person.hits + 1 } : person));
  // A picture without the list of people says nothing about who was there.
  const roster = names.length ? { seen: all, samples: samples + 1, lastAt: sample.at } : { seen, samples, lastAt };
  await store.patch('detected_meeting', sample.sessionId, { roster }, { actor: 'system' });
  return { changed: added.some(({ own }) => !own), seen: all.filter(({ own }) => !own) };
}
