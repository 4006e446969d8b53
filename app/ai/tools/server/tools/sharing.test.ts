import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ToolInput } from '../../shared/tool.ts';
import { aiTools } from '../door.ts';
import { startToolApp, type ToolApp } from '../testing.ts';

let app: ToolApp;
let posted: ToolInput[];
let isDown: boolean;
const carry = (sent: ToolInput): object =>
  isDown ? { ok: false, error: 'No line.' } : (posted.push(sent), { ok: true, room: { id: 'R' } });

beforeEach(async () => {
  [posted, isDown] = [[], false];
  app = await startToolApp({ 'POST /api/shared/room/create': carry, 'POST /api/shared/room/chat': carry });
  await app.saveConfig({ userEmail: 'me@quill.test' });
  await app.store.put('company', { id: 'har', companyName: 'Harlow' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@x.test' });
  await app.store.put('contact', { id: 'jo', firstName: 'Joann', email: 'joann@x.test' });
  const collaborators = [{ name: 'Joann', email: 'joann@x.test' }];
  await app.store.put('shared_room', { id: 'R', rootType: 'company', rootOriginId: 'har', ownerEmail: 'ME@quill.test', collaborators });
});
afterEach(() => app.close());

const harlow = { entity_type: 'company', entity_id: 'har' };
const share = (to: string, confirm = false): Promise<string> => app.read('share_record', { ...harlow, to, confirm });
const notShown = /^Not sent: show the preview first/;

test('one preview allows one share, for half an hour, and outlasts a failure', async () => {
  expect(await share('ann')).toBe('Several people match "ann": Ann Lee <ann@x.test>, Joann <joann@x.test>. Which one?');
  expect(await share('ann lee', true)).toMatch(notShown);
  expect(await share('ann lee')).toContain(
    'Share company "Harlow" with Ann Lee <ann@x.test> by adding them to the existing shared account (already with Joann <joann@x.test>).',
  );
  isDown = true;
  expect(await share('ann lee', true)).toBe('Tool error: No line.');
  isDown = false;
  const both = await Promise.all([share('ANN@x.test', true), share('ANN@x.test', true)]);
  // Which of the two comes first is open.
  expect(both.toSorted()).toEqual([
    expect.stringMatching(notShown),
    'Shared company "Harlow" with ann@x.test. Invite sent · shared account R.',
  ]);

  await share('bo@x.test');
  app.now = () => Date.now() + 31 * 60_000;
  expect(await share('bo@x.test', true)).toMatch(notShown);
  expect([await share('joann@x.test'), await share('joann@x.test', true)]).toEqual([
    expect.stringContaining('Nothing to send.'),
    'Harlow is already shared with joann@x.test.',
  ]);
  expect(posted).toMatchObject([{ rootId: 'har', recipientMeta: [{ email: 'ann@x.test', invite: true }] }]);
});

test('a record and a person are found as people write them', async () => {
  await app.store.put('contact', { id: 'ben', firstName: 'Benoît', lastName: 'O’Brien', email: 'ben@x.test' });
  await app.store.put('partner', { id: 'cold', name: 'Coldline' });
  for (const to of ["benoit o'brien", 'Ben <Ben@x.test>']) expect(await share(to)).toMatch(/^PREVIEW — not sent\. .*ben@x\.test/);
  expect(await share('ann@x.test, ben@x.test')).toMatch(/^No contact named/);
  expect(await app.read('share_record', { entity_type: 'account', entity_id: 'cold', to: 'ben@x.test' })).toContain('partner "Coldline"');
});

test('what goes out is the note that was shown, also when its approval comes late', async () => {
  const note = (id: string, createdAt: string, more = {}): Promise<unknown> =>
    app.store.put('note', { id, entityType: 'company', entityId: 'har', text: id, createdAt, ...more });
  const latest = { ...harlow, latest_note: true };
  const newYearAt = (hour: number): string => new Date(2026, 0, 1, hour).toISOString();
  await note('first', newYearAt(10));
  await note('kept to the team', newYearAt(11), { internal: true });
  await note('what an AI made of it', newYearAt(12), { kind: 'ai_summary' });
  expect(await app.read('send_to_shared', latest)).toContain('\n\n"Note from 2026-01-01:\nfirst"\n\n');
  await note('second', '2026-01-03T10:00:00Z');
  expect(await app.read('send_to_shared', { ...latest, confirm: true })).toMatch(notShown);
  app.now = () => Date.now() + 86_400_000;
  const approved = await app.call('send_to_shared', { ...latest, confirm: true }, '', '', '2026-01-02T10:00:00Z');
  expect(approved.result).toBe('Sent to Joann <joann@x.test> in the "Harlow" shared account (the note).');
  expect(posted).toEqual([{ roomId: 'R', text: 'Note from 2026-01-01:\nfirst' }]);
});

test('who declined a share is neither told of nor called a part of it', async () => {
  const collaborators = [{ name: 'Joann', email: 'joann@x.test', status: 'declined' }];
  await app.store.patch('shared_room', 'R', { collaborators });
  expect(await share('joann@x.test')).toMatch(/^joann@x.test declined Harlow/);
  expect(await app.read('send_to_shared', { ...harlow, text: 'Hello' })).toContain('nobody is on it yet');
});

test('who is asked to approve reads who gets what, and is not asked for what they have', async () => {
  const foresee = async (name: string, input: ToolInput): Promise<string> =>
    (await app.use(aiTools).foresee(name, { ...harlow, ...input, confirm: true })).result;
  expect(await foresee('share_record', { to: 'ann lee', message: 'For Monday.' })).toBe(
    'shares the company Harlow with Ann Lee <ann@x.test>, who is told: “For Monday.”',
  );
  expect(await foresee('share_record', { to: 'joann@x.test' })).toBe('Harlow is already shared with joann@x.test.');
  expect(await foresee('send_to_shared', { text: 'Hello' })).toBe('sends to Joann <joann@x.test>, with whom Harlow is shared: “Hello”');
});
