/** Once an event's page is live, each of its team gets a link of their own to hand on. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { asGreeted } from '#book/contacts/shared/called-name.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import type { EventRecord } from '../shared/event.ts';
import { sendKickoff } from '../shared/kickoff.ts';
import { guestTime, throughLast } from '../shared/virtual.ts';
import { whenLine } from '../shared/when-line.ts';
import { _evRecById } from './records.ts';
import { isRefused, tried } from './tried.ts';
import { listWith } from './write-to-people.ts';

/** Sends somebody the link that tells whom they brought. */
function sendLink(app: App, event: EventRecord, url: string, person: AnyRecord, to: string): Promise<object> {
  const when = whenLine([throughLast(event, text(event['date'])), guestTime(event)].filter(Boolean).join(', '));
  const body = [
    `Hi ${asGreeted(firstText(person, 'firstName'), firstText(person, 'lastName')) || 'there'},`,
    `The page of “${text(event.name)}” is live${when ? `: ${when}` : ''}. This is your own link, so we see whom you bring:`,
    `${url}${url.includes('?') ? '&' : '?'}ref=${encodeURIComponent(person.id)}`,
    ownName(app.loadConfig()),
  ].join('\n\n');
  const about = { subject: `It’s live: ${text(event.name)}`, purpose: 'outreach', kind: 'oneoff', source: 'event-kickoff' } as const;
  return tried(app.api(sendEmail, { to: [to], text: body, ...about }));
}

export const answerKickoff: Answered = answer(
  sendKickoff,
  { recordId: z.string(), personIds: z.array(z.string()).max(5000) },
  async ({ recordId, personIds }, app) => {
    const found = _evRecById(app, recordId);
    const url = text(found?.rec.eventUrl);
    if (!found || !url) return refuse(404, 'Publish the event first.');
    const failed: string[] = [];
    let sent = 0;
    // Noted before it goes: an event that is set up anew after the app ended on the way tells the others alone.
    const note = (id: string, hasLink: boolean): Promise<unknown> => {
      const { _haveLink } = (app.store.get(found.type, recordId) ?? {}) as Partial<EventRecord>;
      return app.store.patch(found.type, recordId, { _haveLink: listWith(_haveLink, id, hasLink) } as Partial<AnyRecord>);
    };
    for (const id of personIds) {
      const person = (app.store.get('contact', id) ?? app.store.get(tableName('partner'), id)) as AnyRecord | null;
      const to = firstText(person ?? {}, 'email', 'contactEmail');
      if (!person || !to) continue;
      await note(id, true);
      const told = await sendLink(app, found.rec, url, person, to);
      if (isRefused(told)) {
        failed.push(`${to}: ${told.error}`);
        await note(id, false);
      } else sent += 1;
    }
    return { ok: true, sent, failed };
  },
);
