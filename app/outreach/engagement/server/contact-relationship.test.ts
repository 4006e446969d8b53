import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { features } from '#features.server.ts';
import { contactRelationship } from '../shared/contact-relationship.ts';

test('a person’s touches stand in order, each mail once, and what waits to be sent apart', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  const contactId = 'p1';
  await store.put('contact', { id: contactId, email: 'Ada@X.example', jobTitle: 'CEO', companyId: 'c1' });
  await store.put('email_send', { id: 's1', contactId, messageId: '<1>', status: 'sent', sentAt: '2026-05-01T08:00:00Z' });
  await store.put('email_send', { id: 's2', contactId, status: 'draft', sentAt: '2026-05-02T08:00:00Z' });
  await store.put('email', { id: 'e1', addr: 'ada@x.example', messageId: '<1>', dir: 'out', date: '2026-05-01T08:00:01Z' });
  await store.put('email', { id: 'e2', addr: 'ada@x.example', dir: 'in', date: '2026-05-03T08:00:00Z', subject: 'Re: Probes' });
  await store.put('email', { id: 'e3', addr: 'ada@x.example', dir: 'in', date: '2026-05-01T08:00:02Z', subject: 'Out of office: Probes' });
  await store.put(tableName('email_track'), {
    id: 't1',
    contactId,
    sentAt: '2026-05-01T08:00:00Z',
    openCount: 1,
    firstOpenAt: '2026-05-01T08:00:03Z',
    lastOpenAt: '2026-05-01T08:00:03Z',
  });
  await store.put('activity', {
    id: 'a1',
    companyId: 'c1',
    contactIds: ['p2', contactId],
    activityType: 'meeting',
    status: 'done',
    date: '2026-05-10T08:00:00Z',
    subject: 'Site visit',
  });
  await store.put('activity', {
    id: 'a2',
    contactId,
    activityType: 'call',
    status: 'done',
    date: '2026-05-12T08:00:00Z',
    outcome: 'No answer',
  });
  const noShow = { activityType: 'demo', status: 'done', date: '2026-05-13T08:00:00Z', outcome: 'No show' };
  await store.put('activity', { id: 'a4', contactId, ...noShow });
  await store.put('activity', { id: 'a3', contactId, activityType: 'call', status: 'open', dueDate: '2026-07-01' });
  await store.put('scheduled_email', {
    id: 'q1',
    contactId,
    status: 'pending',
    sequenceId: 'spring',
    sequenceName: 'Spring',
    stepNum: 2,
    totalSteps: 5,
    dueAt: '2026-06-04T08:00:00Z',
  });
  await store.put('scheduled_email', { id: 'q2', contactId, status: 'cancelled', dueAt: '2026-06-03T08:00:00Z' });
  // The cloud holds it until its time.
  await store.put('scheduled_email', { id: 'q3', contactId, status: 'handed', inlineSubject: 'Tomorrow', dueAt: '2026-06-02T08:00:00Z' });

  const known = await app.api(contactRelationship, { contactId });
  if (!known.ok) throw new Error(known.error);
  expect(
    known.touches.map(({ type, suspect, attempt }) => [type, suspect && 'machine', attempt && 'nobody'].filter(Boolean).join(' ')),
  ).toEqual(['sent', 'auto', 'open machine', 'in', 'meeting', 'activity nobody', 'meeting nobody']);
  expect(known).toMatchObject({
    power: { letter: 'A' },
    scheduled: [{ subject: 'Tomorrow' }, { sequenceName: 'Spring', stepNum: 2, totalSteps: 5 }],
  });
  expect([known.rating.letter, known.engagement]).toEqual(['C', 'Medium']);
  expect(await app.api(contactRelationship, { contactId: 'gone' })).toMatchObject({ ok: false });
});

test('a mail to a list, whose people stand in Bcc, was written to each of them; a copy was not', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('contact', { id: 'p1', email: 'ada@x.example' });
  const sent = { status: 'sent', sentAt: '2026-05-01T08:00:00Z', fromAddr: 'me@quill.example' };
  await app.store.put('email_send', { id: 's1', ...sent, to: '', bcc: 'bo@y.example, ada@x.example', subject: 'To all' });
  await app.store.put('email_send', { id: 's2', ...sent, to: 'bo@y.example', bcc: 'ada@x.example', subject: 'To Bo' });
  await app.use(mailIndex)._mxTick();
  expect(await app.api(contactRelationship, { contactId: 'p1' })).toMatchObject({ touches: [{ type: 'sent', subject: 'To all' }] });
});
