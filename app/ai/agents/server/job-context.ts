import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { draftEmail } from '#mail/composer/shared/routes.ts';
import { wall } from '#mail/filing/server/door.ts';
import { allMail } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { MailBook, mailOf } from '../shared/mail-book.ts';
import type { Recipient } from '../shared/proposal.ts';
import type { RunSummary } from '../shared/runs.ts';
import type { AgentSettings } from '../shared/settings.ts';
import { keep, scopedQueue, type AccountScope } from './account.ts';
import { proposals, type Filed, type JobContext, type Letter } from './door.ts';
import { people } from './people.ts';

/** Ends the job that wants another AI call; its message says why. */
export class Halt extends Error {}
export const turnedOff = 'they were turned off.';

const longestPreview = 2000;

export function greetingFor(recipients: readonly Recipient[]): string {
  if (recipients.length > 2) return 'all';
  if (recipients.length === 1) return recipients[0]?.firstName || 'there';
  return recipients.map(({ firstName, email }) => firstName || email.split('@')[0]).join(' and ');
}

export function filedAs(
  draftId: string,
  { to = '', subject = '', body = '' }: { to?: string | string[]; subject?: string; body?: string },
): Filed {
  return {
    preview: { kind: 'email', to: String(to), subject, body: body.slice(0, longestPreview) },
    action: { type: 'send_draft', draftId },
  };
}

async function file({ store }: App, job: string, { recipients, subject, body, html, relatedId = '', ...more }: Letter): Promise<Filed> {
  const [first] = recipients;
  if (!first) throw new Error('nobody to send it to');
  const greet = (text: string, name = greetingFor(recipients)): string => text.replace(/\{\{\s*first_?name\s*\}\}/gi, () => name);
  const mail = { to: recipients.map(({ email }) => email).join(', '), subject: greet(subject), body: greet(body) };
  const about = {
    contactId: first.contactId,
    contactEmail: first.email,
    job,
    relatedId,
    ...(html && { html: greet(html, xmlText(greetingFor(recipients))) }),
    ...more,
  };
  const id = newId('QvlDraft-', 5);
  await store.put('email_send', { id, ...mail, ...about, kind: 'qvl', source: 'qvl', status: 'generated' }, { actor: 'system' });
  return filedAs(id, mail);
}

/** Of what left the user's private mailbox only that it did: who was answered there needs no second answer. */
function envelopeOf({ id, messageId, inReplyTo, references, from, to, cc, contactEmail, date, sentAt, status }: AnyMail): AnyMail {
  return { id, messageId, inReplyTo, references, from, to, cc, contactEmail, date, sentAt, status } as AnyMail;
}

async function readMail(app: App, scope: AccountScope | null): Promise<MailBook> {
  const book = new MailBook();
  const isOfWork = await app.use(wall).mailOf('work');
  await eachInSteps(await app.use(allMail)._allMailRows(), (row) => {
    if (scope && !keep('email', row, scope)) return;
    const mail = mailOf(row);
    if (isOfWork(row, mail.isIn ? 'in' : 'out')) book.add(mail);
    else if (!mail.isIn) book.add({ ...mail, row: envelopeOf(row) });
  });
  return book;
}

/** Makes the contexts of one run's jobs, which share its mail and its budget, and report into `jobs`. */
export function makeContexts(
  app: App,
  { enabled, budget, policies }: AgentSettings,
  scope: AccountScope | null,
  jobs: RunSummary['jobs'],
): (job: string) => JobContext {
  const now = app.now();
  const queue = scope ? scopedQueue(app.use(proposals), scope) : app.use(proposals);
  let mail: Promise<MailBook> | undefined;
  let calls = 0;

  function spend(): void {
    if (enabled && !app.loadConfig().qvl?.enabled) throw new Halt(turnedOff);
    if (budget && ++calls > budget) throw new Halt(`the budget of ${counted(budget, 'AI call')} a run is used up.`);
  }

  return (job) => ({
    app,
    now,
    queue,
    spend,
    off: (kind) => policies[kind] === 'off',
    waits: async (kind, entityId) => (await app.store.find('automation_pending', { entityId, kind, status: 'pending' })).length > 0,
    mail: () => (mail ??= readMail(app, scope)),
    people: (items) => people(app, items).ok,
    file: (letter) => file(app, job, letter),
    looked: (looked, what) => void (jobs[job] = { ...jobs[job], looked, what }),

    async rows(table, fields) {
      const all = await app.store.findLiteSoon(table, fields);
      if (!scope) return all;
      const kept: (typeof all)[number][] = [];
      await eachInSteps(all, (row) => void (keep(table, row, scope) && kept.push(row)));
      return kept;
    },

    async attempt(what, work) {
      try {
        return await work();
      } catch (failure) {
        if (failure instanceof Halt) throw failure;
        app.log(`[qvl] ${what}: ${reasonOf(failure)}`);
        jobs[job] = { error: reasonOf(failure), ...jobs[job] };
        return undefined;
      }
    },

    async json(call) {
      spend();
      const said = await app.use(ai)._aiGen({ ...call, kind: 'json', tier: 'light' });
      if (!said.ok) throw new Error(said.error);
      return answerObject(said.text);
    },

    async draft({ intent, subject, ...letter }) {
      if (!letter.recipients.length) throw new Error('nobody to send it to');
      spend();
      const { entityType, entityId, recipients } = letter;
      const written = await queue.self(draftEmail, {
        entityType,
        entityId,
        intent: `${intent}\nGreet them as "${greetingFor(recipients)}".`,
      });
      if (!written.body) throw new Error('the draft came back empty');
      return file(app, job, { ...letter, subject: subject || written.subject || 'Following up', body: written.body });
    },
  });
}
