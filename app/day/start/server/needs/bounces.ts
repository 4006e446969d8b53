/** People whose event mail came back, or who left their company, until the user has dealt with them. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { eventMail } from '#outreach/sequences/server/door.ts';
import type { RelayBounce } from '#outreach/tracking/shared/relay-bounce.ts';
import { clearNeed, type NeedOpens, type NeedRow } from '../../shared/needs.ts';

interface Bounced {
  contactId: string;
  name: string;
  hasLeft: boolean;
  bounces: RelayBounce[];
}

/** Those who need the user: a delay, an absence or an address whose next guess went out needs nobody. */
function bouncedPeople({ store }: App): Bounced[] {
  const open = store
    .getAll('relay_bounce')
    .filter(({ fixedAt, kind, retargeted }) => !fixedAt && !retargeted && (kind === 'left' || kind === 'hard'));
  const people = Map.groupBy(
    open.toSorted((a, b) => String(b.handledAt).localeCompare(String(a.handledAt))),
    ({ contactId, to }) => contactId || to,
  );
  return [...people.values()].map((bounces) => {
    const { contactId, to } = bounces[0]!;
    const contact = contactId ? store.get('contact', contactId) : null;
    const name = (contact && displayName('contact', contact)) || to;
    return { contactId: contact?.id ?? '', name, hasLeft: bounces.some(({ kind }) => kind === 'left'), bounces };
  });
}

async function opens(app: App, people: readonly Bounced[]): Promise<NeedOpens> {
  const [first] = people;
  if (first?.contactId && people.length === 1) return { rec: { type: 'contact', id: first.contactId } };
  const event = first && (await app.use(eventMail).eventOfTrack(first.bounces[0]!.id));
  return event ? { rec: event } : { panel: 'activities' };
}

export async function bounceRow(app: App): Promise<NeedRow | undefined> {
  const people = bouncedPeople(app);
  if (!people.length) return undefined;
  const left = people.filter(({ hasLeft }) => hasLeft).length;
  const counts = [people.length > left && `${people.length - left} bounced`, left > 0 && `${left} left the company`]
    .filter(Boolean)
    .join(' · ');
  const names = people.slice(0, 3).map(({ name }) => name);
  return {
    kind: 'bounces',
    icon: 'mail',
    title: `${counted(people.length, 'event address', 'event addresses')} to fix`,
    sub: `${counts} — ${names.join(', ')}${people.length > 3 ? ` and ${people.length - 3} more` : ''}`,
    n: people.length,
    open: await opens(app, people),
    clear: { kind: 'bounces', label: 'Clear', title: 'Mark these handled: their follow-ups are done and the row goes away' },
  };
}

/** How many of these were written; one that can't be is left for the next time. */
async function writeAll<Item>(items: readonly Item[], write: (item: Item) => Promise<unknown>): Promise<number> {
  let written = 0;
  for (const item of items) written += Number(await write(item).then(Boolean, () => false));
  return written;
}

const openFollowUps = async ({ store }: App): Promise<Activity[]> =>
  (await store.find('activity', { source: 'bounce', status: 'open' })).filter(({ activityType }) => activityType === 'follow_up');

export const answerClear: Answered = answer(clearNeed, { kind: z.string() }, async ({ kind }, app) => {
  if (kind !== 'bounces') return refuse(400, 'nothing to clear for that');
  const { store, now } = app;
  const at = new Date(now()).toISOString();
  const people = bouncedPeople(app);
  const contacts = new Set(people.map(({ contactId }) => contactId).filter(Boolean));
  const followUps = (await openFollowUps(app)).filter(({ contactId }) => contactId && contacts.has(contactId));
  const bounces = await writeAll(
    people.flatMap((one) => one.bounces),
    ({ id }) => store.patch('relay_bounce', id, { fixedAt: at, fixedVia: 'cleared on Start' }),
  );
  const tasks = await writeAll(followUps, ({ id }) => store.patch('activity', id, { status: 'done', completedAt: at }));
  return { ok: true, people: people.length, bounces, tasks };
});

/** Closes the follow-ups that nothing is left of: their next address was tried, or a newer one is about the same person. */
export async function tidyBounces(app: App): Promise<number> {
  const { store, now } = app;
  const retried = new Set(store.getAll('relay_bounce').flatMap(({ retargeted, to }) => (retargeted ? String(to).toLowerCase() : [])));
  const addressOf = ({ subject = '' }: Activity): string => /—\s*([^—\s]+@[^—\s]+)\s*$/.exec(subject)?.[1]?.toLowerCase() ?? '';
  const open = await openFollowUps(app);
  const [tried, left] = [open.filter((task) => retried.has(addressOf(task))), open.filter((task) => !retried.has(addressOf(task)))];
  const madeAt = ({ date, createdAt }: Activity): string => date || createdAt || '';
  const covered = [...Map.groupBy(left, ({ contactId }) => contactId ?? '')].flatMap(([contactId, tasks]) =>
    contactId ? tasks.toSorted((a, b) => madeAt(b).localeCompare(madeAt(a))).slice(1) : [],
  );
  const close = (closedWhy: string) => (task: Activity) =>
    store.patch('activity', task.id, { status: 'done', completedAt: new Date(now()).toISOString(), closedWhy } as Partial<Activity>, {
      actor: 'system',
    });
  return (
    (await writeAll(tried, close('the next address guess went out'))) +
    (await writeAll(covered, close('a newer follow-up covers this person')))
  );
}
