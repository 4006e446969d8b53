import { expect, test } from 'vitest';
import { _shareProjectPayload } from './payload.ts';
import { _roomEmailSubst } from './room-words.ts';
import { _roomChatParticipants, _roomMergeInbound } from './room-rules.ts';

const room = {
  id: 'r',
  ownerEmail: 'ann@x.io',
  createdAt: '1',
  accepted: true,
  chatUpdatedAt: '5',
  collaborators: [{ email: ' ANN@x.io' }],
  receiverTeam: [{ email: 'bo@y.io', name: 'Bo' }, { email: 'gone@y.io' }],
};
const incoming = {
  id: 'r',
  title: 'New',
  createdAt: '2',
  chatUpdatedAt: '3',
  receiverTeam: [{ email: 'cy@z.io' }, { email: 'BO@y.io', pending: true }],
};

test('on the user’s own room the other side only asks; elsewhere the owner’s copy wins', () => {
  const own = _roomMergeInbound(room, incoming, { userEmail: 'Ann@x.io' });
  expect(own).toEqual({ ...room, receiverTeam: [{ email: 'cy@z.io', pending: true }, room.receiverTeam[0]] });
  expect(_roomChatParticipants(own).map(({ name }) => name)).toEqual(['ann@x.io', 'Bo']);
  expect(_roomMergeInbound(room, incoming, {})).toMatchObject({ title: 'New', createdAt: '1', accepted: true, chatUpdatedAt: '5' });
});

test.each([
  [
    'note',
    { text: 'Hi', internal: true, title: { a: 1 }, mentions: [{ id: 1, phone: 'x' }, 'Bo'] },
    { text: 'Hi', mentions: [{ id: '1' }, {}] },
  ],
  ['activity', { subject: 'Demo', date: '2026-01-02', dueDate: '2026-02-03' }, { subject: 'Demo', date: '2026-02-03' }],
  ['opportunity', { products: Array(250).fill(null), name: ['a'] }, { products: Array(200).fill('') }],
  [
    'email_thread',
    { summary: 'Price agreed\nThey are weak (internal).', to: 'a@x.io, b@x.io' },
    { summary: 'Price agreed', contactEmail: 'a@x.io' },
  ],
  ['email', { direction: 'inbound', from: 'Bo <bo@y.io>', to: 'a@x.io' }, { direction: 'inbound', contactEmail: 'bo@y.io' }],
  [
    'partner',
    { companyName: 'Agency', partnerType: 'Reseller', icpAnalysis: 'They are weak', tech_stack: 'Postgres' },
    { companyName: 'Agency', partnerType: 'Reseller', tech_stack: ['Postgres'] },
  ],
  ['material', { deep: { a: 1 } }, { deep: { a: 1 } }],
])('what travels of a record of the type %s', (type, record, payload) => {
  expect(_shareProjectPayload(type, record)).toEqual(payload);
});

test.each([
  ['Dr. Berg', 'Hi Dr. Berg'],
  ['Berg, Elin', 'Hi Elin'],
])('a mail written in a room greets %s as a person would', (name, greeted) => {
  expect(_roomEmailSubst('Hi {{FirstName}}', { name })).toBe(greeted);
});
