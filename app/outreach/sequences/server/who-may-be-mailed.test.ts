import { afterAll, beforeAll, expect, test } from 'vitest';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import type { TestApp } from '#core/server/testing.ts';
import { newId } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import type { MailPurpose } from '#mail/mailbox/shared/outgoing.ts';
import { _seqCloud, systemMail } from '#outreach/tracking/server/door.ts';
import { startWorld, type World } from '../../../../services/cloud/testing.ts';
import { scheduleEmail } from '../shared/enrolment.ts';
import { enrolment, queueWorker, sendQueue } from './door.ts';

let world: World<['ann@quill.example']>;
let app: TestApp;
beforeAll(async () => {
  world = await startWorld(features, ['ann@quill.example']);
  [app] = world.installs;
});
afterAll(() => world[Symbol.asyncDispose]());

const mail = { subject: 'News', text: 'Hello' };
/** The ways by which mail leaves the app; each gives why it did not. */
const ways: { [way: string]: (to: string, purpose: MailPurpose) => Promise<string> } = {
  async 'the own mailbox'(to, purpose) {
    const sent = await app.use(sending)._sendEmailDirect(app.loadConfig(), { ...mail, purpose, to: [`Somebody <${to}>`] });
    return sent.ok ? '' : `${sent.outcome}: ${sent.error}`;
  },
  async 'the relay'(to, purpose) {
    const sent = await app.use(systemMail)._sendSystemEmail(app.loadConfig(), { ...mail, purpose, to });
    return sent.ok ? '' : `${sent.outcome}: ${sent.error}`;
  },
  async 'the cloud’s queue'(to, purpose) {
    const item = { ...mail, purpose, to, id: newId('m-'), sendAt: app.now() };
    const { ok, held, error } = await app.use(_seqCloud).hand(app.loadConfig(), '/seqSend', item);
    return ok ? '' : `${held && 'held'}: ${error}`;
  },
};

const [before, later] = ['2020-01-01T00:00:00.000Z', '2999-01-01T00:00:00.000Z'];
const contact = (email: string, fields: object = {}): Promise<unknown> =>
  app.store.put('contact', { id: newId('Cont-'), firstName: 'Kim', email, ...fields });
const track = (toKey: string, fields: object): Promise<unknown> =>
  app.store.put('email_track', { id: newId('track-'), toKey, sentAt: before, ...fields });

test.each<[string, (email: string) => unknown, string]>([
  ['a stranger', () => {}, ''],
  ['a contact', (email) => contact(email), ''],
  ['a contact who opted out', (email) => contact(email, { status: 'Unsubscribed' }), 'opted out of email'],
  ['a contact whom a list calls DNC', (email) => contact(email, { status: 'DNC' }), 'opted out of email'],
  ['a contact whom a German list calls so', (email) => contact(email, { status: 'Abgemeldet' }), 'opted out of email'],
  ['a guest who unsubscribed', (email) => app.store.put('lead', { id: newId('Lead-'), email, unsubscribed: true }), 'opted out of email'],
  ['one of two records', async (email) => [await contact(email), await contact(email, { dnc: true })], 'opted out of email'],
  ['whose mail came back', (email) => contact(email, { status: 'undeliverable' }), 'their email came back'],
  ['who left', (email) => contact(email, { status: 'inactive' }), 'no longer there'],
  ['who left one of two places', async (email) => [await contact(email, { status: 'inactive' }), await contact(email)], ''],
  ['a stranger who unsubscribed', (email) => track(email, { unsubscribedAt: before }), 'opted out of email'],
  [
    'a stranger who unsubscribed, and came on file later',
    async (email) => [await track(email, { unsubscribedAt: before }), await contact(email)],
    'opted out of email',
  ],
  ['a stranger’s dead address', (email) => track(email, { bounced: true }), 'their email came back'],
  [
    'a contact whose opt-out the user lifted',
    async (email) => {
      await contact(email, { status: 'opt-out' });
      const guest = await app.store.put('lead', { id: newId('Lead-'), email, eventId: 'dinner', status: 'registered', unsubscribed: true });
      await track(email, { unsubscribedAt: later });
      await app.api(updateStatus, { email, status: '', liftOptOut: true });
      await expect.poll(() => app.store.get('lead', guest.id)).not.toHaveProperty('unsubscribed');
    },
    '',
  ],
])('by itself, mail to %s', async (name, prepare, why) => {
  const email = `${name.replace(/\W/g, '')}@marsvik.example`.toLowerCase();
  await prepare(email);
  for (const [way, send] of Object.entries(ways)) {
    const already = world.smtp.deliveries.length;
    expect([way, await send(email, 'outreach')]).toEqual([way, why && `held: ${why}`]);
    expect([way, world.smtp.deliveries.length - already]).toEqual([way, why ? 0 : 1]);
  }
});

test.each(['personal', 'service'] as const)('%s mail goes to whom it is for', async (purpose) => {
  await contact('mia@marsvik.example', { status: 'opt-out' });
  for (const [way, send] of Object.entries(ways)) expect([way, await send('mia@marsvik.example', purpose)]).toEqual([way, '']);
});

test('what waits is asked about as it leaves, and says why it did not go', async () => {
  await app.store.put('lead', { id: 'stray', name: 'Bo Lund', email: 'bo@marsvik.example' });
  const { id } = await app.use(sendQueue).add({
    contactId: 'stray',
    dueAt: new Date(app.now()).toISOString(),
    inlineSubject: 'News',
    inlineBody: 'Hello',
  });
  // Their last mail came back meanwhile, which a lead's record doesn't tell.
  await track('bo@marsvik.example', { bounced: true });
  const already = world.smtp.deliveries.length;
  await app.use(queueWorker).processScheduledEmails();
  expect(world.smtp.deliveries).toHaveLength(already);
  expect(app.store.get('scheduled_email', id)).toMatchObject({ status: 'cancelled', cancelReason: 'their email came back' });
  await app.store.put('sequence', { id: 'news', name: 'News', steps: [{ stepNum: 1, followupId: 'hello' }] });
  expect(await app.use(enrolment).enroll(['stray'], 'news')).toMatchObject({ enrolled: 0, reasons: { stray: 'their email came back' } });
});

test('a follow-up to somebody who takes no more mail is refused as it is planned', async () => {
  await track('ida@marsvik.example', { unsubscribedAt: before });
  await app.store.put('contact', { id: 'ida', firstName: 'Ida', email: 'ida@marsvik.example' });
  expect(await app.api(scheduleEmail, { contactId: 'ida', dueAt: later, inlineBody: 'Hello' })).toMatchObject({
    error: 'Ida: opted out of email.',
  });
});

test('an opt-out by a flag takes back what the cloud holds, for all records with the address', async () => {
  const email = 'eva@marsvik.example';
  for (const id of ['eva', 'eva2']) {
    await app.store.put('contact', { id, firstName: 'Eva', email });
    await app.store.put('scheduled_email', { id: `for-${id}`, contactId: id, status: 'handed', cloudSendAt: later });
  }
  await app.store.patch('contact', 'eva', { unsubscribed: true } as object);
  const statuses = (): unknown[] => ['eva', 'eva2'].map((id) => app.store.get('scheduled_email', `for-${id}`)?.status);
  await expect.poll(statuses).toEqual(['cancelled', 'cancelled']);
});
