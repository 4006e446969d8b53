import { expect, test } from 'vitest';
import { z } from 'zod';
import { answer, provide } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { route } from '#core/shared/route.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { messages, type Messages } from '#outreach/texts/server/door.ts';
import { hoursAgo, startAgentApp, type AgentApp } from '../../../../../tests/kit/agents.ts';
import { DAY } from '#ai/agents/shared/days.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';

const answering = (path: string, said: object) => ({ routes: [answer(route('POST', path), z.unknown(), () => ({ ok: true, ...said }))] });

test('a buyer’s mail changes their search, and their silence earns a check-in with what fits', async () => {
  const app = await startAgentApp();
  const model = await scriptAi(app, { json: { changes: [{ field: 'priceMax', value: 600000, evidence: 'up to 600k' }] } });
  const matches = {
    rows: [
      { fit: 'high', address: '4 Elm St' },
      { fit: 'low', address: '9 Oak St' },
    ],
  };
  await app.store.put(tableName('buyer_need'), { id: 'need', buyerRef: 'contact:ann', searchStatus: 'Active', matches });
  await app.receive('m1', 5, { body: 'We can go up to 600k.' });
  expect(await app.runFor('field_update', 'nudge')).toMatchObject([{ entityId: 'need', preview: { field: 'priceMax', after: '600000' } }]);
  model.say('Subject: Hello\n\nWords.');
  app.now = () => Date.now() + 15 * DAY;
  const [nudge] = await app.runFor('nudge');
  expect(nudge).toMatchObject({ entityId: 'ann', why: [expect.any(String), 'Fits: 4 Elm St'] });
  expect(await app.use(proposals).isOvertaken(nudge!)).toBe(false);
  // They have talked meanwhile.
  app.now = () => Date.now() + 16 * DAY;
  await app.store.put('activity', { id: 'call', contactId: 'ann', activityType: 'call', completedAt: new Date(app.now()).toISOString() });
  expect(await app.use(proposals).isOvertaken(nudge!)).toBe(true);
});

const [longAgo, yesterday] = [hoursAgo(20 * 24), hoursAgo(24)];
test.each<[string, (app: AgentApp) => Promise<unknown>]>([
  ['wrote from another address', (app) => app.receive('m', 24, { from: 'Ann <ann@home.example>', addr: 'ann@home.example' })],
  [
    'wrote through the partner who buys with them',
    async (app) => {
      await app.store.put('contact', { id: 'tom', firstName: 'Tom', email: 'tom@home.example' });
      await app.store.put('buyer_zone', { id: 'zone' });
      for (const id of ['ann', 'tom']) await app.store.link(id, 'zone');
      await app.receive('m', 24, { from: 'Tom <tom@home.example>', addr: 'tom@home.example' });
    },
  ],
  [
    'came to a meeting that was planned long before',
    ({ store }) =>
      store.put('activity', {
        id: 'a',
        contactId: 'ann',
        activityType: 'meeting',
        meetingStart: yesterday,
        status: 'done',
        createdAt: longAgo,
      }),
  ],
  ['texted', (app) => app.store.patch('contact', 'ann', { mobile: '(503) 555-0123' })],
  [
    'asked something on their page',
    ({ use }) => use(notes).addNoteToEntity('contact', 'ann', { text: 'Asked: is it dry?', system: true, kind: 'zone_question' }),
  ],
])('a buyer who %s is not quiet', async (_, touch) => {
  const _smsThread = async () => ({ ok: true, rows: [{ id: '1', at: yesterday, text: 'Hi' }], handles: 1 });
  const app = await startAgentApp({ services: [provide(messages, () => ({ _smsThread }) as unknown as Messages)] });
  await scriptAi(app, { text: 'Subject: Hello\n\nWords.' });
  await app.store.patch('contact', 'ann', { altEmail: 'ann@home.example' });
  await app.store.put(tableName('buyer_need'), { id: 'need', buyerRef: 'contact:ann', searchStatus: 'Active', createdAt: longAgo });
  await touch(app);
  expect(await app.runFor('nudge')).toEqual([]);
});

test('a seller gets one update a week, from Thursday on', async () => {
  const app = await startAgentApp(answering('/api/seller-zone/weekly', { subject: 'Your week', text: 'Quiet.', html: '<p>Quiet.</p>' }));
  await app.store.put(tableName('on_market'), { id: 'listing', name: '4 Elm St', sellerRef: 'contact:ann' });
  await app.store.put('prospect_room', { id: 'zone', entityType: 'seller_zone', entityId: 'listing', roomToken: 't' });
  // Its page may stay once a home is sold.
  await app.store.put(tableName('on_market'), { id: 'sold', name: '6 Elm St', sellerRef: 'contact:ann', listingStatus: 'Sold' });
  await app.store.put('prospect_room', { id: 'old', entityType: 'seller_zone', entityId: 'sold', roomToken: 'o' });
  const found: number[] = [];
  for (const day of ['05', '06', '09']) {
    app.now = () => Date.parse(`2033-01-${day}T12:00`);
    found.push((await app.runFor('seller_update')).length);
  }
  expect(found).toEqual([0, 1, 0]);
  const [letter] = await app.store.find('email_send', { kind: 'qvl' });
  expect(letter).toMatchObject({ body: 'Hi Ann,\n\nQuiet.', html: '<p>Hi Ann,</p><p>Quiet.</p>' });
});

test('a buyer’s zone that could not be mailed waits with its draft', async () => {
  const app = await startAgentApp(answering('/api/find/send', { handoff: true, draftId: 'd', reason: 'No mailbox.' }));
  const { id } = await app
    .use(proposals)
    .propose({ kind: 'qvl.find_buyer', title: 'Send', action: { type: 'find_zone_send', rowId: 'r' } });
  expect(await app.use(proposals).resolve(id, 'approve')).toMatchObject({ handoff: true, sent: false });
  expect(await app.use(proposals).resolve(id, 'edit')).toMatchObject({ note: 'sent from the composer' });
});
