import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { importRoute } from '#mail/mailbox/shared/import.ts';
import { convertRecord } from '#book/records/shared/convert.ts';
import { companyDealRatings, companyRelationship } from '../shared/relationship-routes.ts';

const ago = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();

test('an account’s standing is made of what went back and forth with each of its people', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  const companyId = 'sea';
  await store.put('contact', { id: 'ann', companyId, firstName: 'Ann', lastName: 'Lee', email: 'Ann@sea.example', jobTitle: 'COO' });
  await store.put('contact', { id: 'bo', companyId, firstName: 'Bo', lastName: 'Kay', email: 'bo@sea.example', jobTitle: 'CEO' });
  await store.put('contact', { id: 'proposed by an AI', companyId, firstName: 'Cy', _pendingConfirm: true } as { id: string });
  await store.put('email_send', { id: 's1', companyId, email: 'ann@sea.example', messageId: '<1>', status: 'sent', sentAt: ago(9) });
  await store.put('email', { id: 'copy', companyId, addr: 'ann@sea.example', messageId: '<1>', dir: 'out', date: ago(9) });
  await store.put('email', { id: 'answer', companyId, addr: 'ann@sea.example', dir: 'in', date: ago(60) });
  await store.put('email_send', { id: 'draft', companyId, email: 'bo@sea.example', status: 'draft' });
  await store.put('activity', { id: 'task', companyId, contactId: 'bo', activityType: 'task', status: 'done', completedAt: ago(1) });
  await store.put('note', { id: 'n', companyId, entityType: 'contact', entityId: 'ann', text: 'Very happy with the pilot' });
  const logged = { entityType: 'contact', entityId: 'ann', text: '2 scheduled emails cancelled', system: true };
  await store.put('note', { id: 'log', companyId, createdAt: new Date(Date.now() + 1000).toISOString(), ...logged });

  const ask = async () => {
    const answer = await app.api(companyRelationship, { companyId, name: 'Sea' });
    if (!answer.ok) throw new Error(answer.error);
    return answer;
  };
  const quiet = await ask();
  expect(quiet).toMatchObject({
    ghosted: true,
    metrics: { engagedCount: 1, contactCount: 2 },
    power: { letter: 'A', label: 'C-level / Owner' },
    depth: { letter: 'D' },
  });
  expect(quiet.perContact).toMatchObject([
    { id: 'ann', engaged: true, toneLabel: 'Positive', evidence: '1 reply' },
    { id: 'bo', engaged: false, evidence: '', engagement: '' },
  ]);
  await store.put('activity', {
    id: 'call',
    companyId,
    contactId: 'ann',
    contactIds: ['ann', 'bo'],
    activityType: 'online_meeting',
    status: 'done',
    meetingStart: ago(2),
  });
  expect(await ask()).toMatchObject({ ghosted: false, metrics: { engagedCount: 2 } });

  await store.put('opportunity', { id: 'd1', companyId, name: 'Loggers', stage: 'Closed Won', dealGrade: 'B', dealScore: '71' });
  await store.put('opportunity', { id: 'd2', companyId, name: 'Unrated', stage: 'Closed Won' });
  await store.put('opportunity', { id: 'd3', companyId, name: 'Alarms', stage: 'Closed Lost', dealGrade: 'A', dealScore: '88' });
  expect(await app.api(companyDealRatings, { companyId })).toEqual({
    ok: true,
    deals: [{ id: 'd1', name: 'Loggers', grade: 'B', score: 71 }],
  });
  await app.close();
});

test('mail that came before an account was on file counts for it, from a person’s second address and to several people', async () => {
  const app = await startTestApp(features);
  for (const from of ['Ann@Sea.example', 'ann.lee@home.example']) {
    const mail = { from: `Ann Lee <${from}>`, subject: 'Prices', body: 'What would forty cost?', messageId: `<${from}>` };
    await app.api(importRoute, { ...mail, sentAt: ago(3) });
  }
  const both = { direction: 'outbound', to: 'ann@sea.example, Bo Kay <bo@sea.example>', cc: 'cy@sea.example', messageId: '<both>' };
  await app.api(importRoute, { ...both, subject: 'Our prices', body: 'Attached', sentAt: ago(2) });
  await app.store.put('company', { id: 'sea', companyName: 'Sea', companyUrl: 'sea.example' });
  const ann = {
    id: 'ann',
    companyId: 'sea',
    firstName: 'Ann',
    lastName: 'Lee',
    email: 'ann@sea.example',
    altEmail: 'Ann.Lee@home.example',
  };
  await app.store.put('contact', ann);
  for (const id of ['bo', 'cy']) await app.store.put('contact', { id, companyId: 'sea', firstName: id, email: `${id}@sea.example` });
  await app.use(mailIndex)._mxTick();
  expect(await app.api(companyRelationship, { companyId: 'sea' })).toMatchObject({
    perContact: [
      { id: 'ann', evidence: '2 replies' },
      { id: 'bo', evidence: '1 sent, no answer' },
      { id: 'cy', evidence: '' },
    ],
  });

  await app.api(convertRecord, { fromType: 'company', id: 'sea', toType: 'partner' });
  const asPartner = await app.api(companyRelationship, { companyId: 'sea' });
  expect(asPartner).toMatchObject({ perContact: [{ id: 'ann', evidence: '2 replies' }, { id: 'bo' }, { id: 'cy' }] });
  await app.close();
});
