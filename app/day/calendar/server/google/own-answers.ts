import type { App } from '#core/server/app.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { activitiesOf } from '../events/invitations.ts';
import { standingAfter } from '../invite/rsvp.ts';
import { type GoogleEvent, guestsOf } from './events.ts';

const answers = { accepted: 'accept', tentative: 'tentative', declined: 'decline' } as const;

/** What the user answered in Google itself, by the invitation and its start. */
function answersIn(items: readonly GoogleEvent[]): Map<string, (typeof answers)[keyof typeof answers]> {
  const own = items
    .filter(({ status }) => status !== 'cancelled')
    .map((event) => ({ ...event, me: guestsOf(event).find(({ self }) => self) }));
  return new Map(
    own.flatMap(({ iCalUID, start, me }) => {
      const answer = answers[me?.response as keyof typeof answers];
      return answer && iCalUID && start?.dateTime ? [[`${iCalUID}|${Date.parse(start.dateTime)}`, answer] as const] : [];
    }),
  );
}

/** Whoever declines a meeting in Google is called to it no more by the mail that invited them, until they think better of it. */
export async function followAnswers(app: App, items: readonly GoogleEvent[], askedAt: number): Promise<void> {
  const [given, at, isOwn] = [answersIn(items), new Date(app.now()).toISOString(), ownOnes(app)];
  const uids = [...new Set(items.flatMap(({ iCalUID }) => iCalUID ?? []))];
  for (const { id, uid, emailId, startsAt = '', doneAt, isDeclined = false } of await app.store.findAny('meeting', { uid: uids })) {
    const answer = given.get(`${uid}|${Date.parse(startsAt)}`);
    const isOff = answer === 'decline';
    if (emailId && answer && isOff !== isDeclined && !(isOff && doneAt))
      await app.store.patch('meeting', id, { doneAt: isOff ? at : '', isDeclined: isOff }, { actor: 'system' });
  }
  for (const uid of uids)
    for (const activity of activitiesOf(app, uid).filter(isOwn)) {
      const { id, rsvp = {}, meetingStart = '' } = activity;
      const answer = given.get(`${uid}|${Date.parse(meetingStart)}`);
      // One that went out by mail may not have reached Google.
      if (!answer || answer === rsvp.answer || rsvp.via === 'email' || Date.parse(rsvp.at ?? '') > askedAt) continue;
      if (answer === 'decline' ? isOver(activity) : rsvp.answer !== 'decline') continue;
      const kept = { ...rsvp, answer, at, via: 'google', error: '' } as const;
      await app.store.patch('activity', id, { rsvp: kept, ...standingAfter(answer, activity, at) }, { actor: 'system' });
    }
}
