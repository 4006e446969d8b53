import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { makeSystemPrograms, type Ran } from '#core/server/platform/system-programs.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { communications } from '#outreach/engagement/server/door.ts';
import { contactRelationship } from '#outreach/engagement/shared/contact-relationship.ts';
import { companyRelationship } from '#outreach/engagement/shared/relationship-routes.ts';
import { queueWorker } from '#outreach/sequences/server/door.ts';
import { imitatePrograms, type ProgramCall } from '../../../../services/stand-ins/system-programs.ts';
import { groupThread, homeSummary, keepTextedFile, logTexts, recentTexts, sendText, sendToGroup, textThread } from '../shared/routes.ts';
import { textSteps, type TextOutcome } from './door.ts';
import { messagesFolder } from './messages-db.ts';
import { isStopText, readInbound } from './text-steps.ts';

const schema = `
  CREATE TABLE handle (id TEXT);
  CREATE TABLE message (handle_id, date, is_from_me DEFAULT 0, text, attributedBody, service DEFAULT 'iMessage', associated_message_type DEFAULT 0);
  CREATE TABLE attachment (filename, mime_type, total_bytes, transfer_name, is_sticker);
  CREATE TABLE message_attachment_join (message_id, attachment_id);
  CREATE TABLE chat (guid, display_name, style);
  CREATE TABLE chat_handle_join (chat_id, handle_id);
  CREATE TABLE chat_message_join (chat_id, message_id, message_date);
  INSERT INTO handle VALUES ('+1 (503) 555-0148'), ('5035550148'), ('tomas@marsvik.example'), ('+15035550177'), ('+5035550148')`;

let app: TestApp;
let db: Database.Database;
let calls: ProgramCall[];
/** How the next scripts end; cleanly when none is left. */
let endings: Ran[];

beforeEach(async () => {
  endings = [];
  const mac = imitatePrograms({
    '/usr/bin/sqlite3': ({ args }) => makeSystemPrograms().run('sqlite3', args),
    '/usr/bin/sips': ({ args }) => (copyFileSync(args.at(-3)!, args.at(-1)!), ''),
    '/usr/bin/open': () => '',
    osascript: () => endings.shift() ?? '',
  });
  calls = mac.calls;
  app = await startTestApp([...features, mac.feature]);
  mkdirSync(join(messagesFolder(app), 'Attachments'), { recursive: true });
  db = new Database(join(messagesFolder(app), 'chat.db')).exec(schema);
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Castell', mobile: '5035550148', textConsent: 'yes' });
  await app.store.put('contact', { id: 'tomas', firstName: 'Tomas', email: 'Tomas@marsvik.example', phone: '503 555 0199' });
});
afterEach(() => (db.close(), app.close()));

function insert(table: string, row: { [column: string]: unknown }): number {
  const columns = Object.keys(row);
  return Number(db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`).run(Object.values(row)).lastInsertRowid);
}
const message = (row: object): number => insert('message', { handle_id: 1, date: 8e17, ...row });
const callsOf = (program: string): ProgramCall[] => calls.filter((call) => call.program.endsWith(program));
const archived = (words: string, ...length: number[]): Buffer =>
  Buffer.concat([
    Buffer.from('streamtyped NSString\x01\x94\x84\x01+', 'latin1'),
    Buffer.from(length),
    Buffer.from(words),
    Buffer.from([0x86]),
  ]);

test('a thread holds the lines of all of a number’s handles, with the words that only the archive has', async () => {
  message({ text: ' Hello ' });
  message({ handle_id: 2, is_from_me: 1, attributedBody: archived('Så bra', 7) });
  message({ attributedBody: archived('y'.repeat(300), 0x81, 44, 1) });
  message({ attributedBody: archived('\ufffc', 3) });
  message({ handle_id: 5, text: 'From abroad' });
  const rows = [
    { text: 'Hello', at: '2026-05-09T06:13:20.000Z' },
    { text: 'Så bra', fromMe: true },
    { text: 'y'.repeat(300) },
    { text: '', attachment: true },
  ];
  expect(await app.api(textThread, { contact: 'dana' })).toMatchObject({ canRead: true, phone: { display: '(503) 555-0148' }, rows });
  expect(await app.api(recentTexts, {})).toMatchObject({ texts: [{ name: 'Dana Castell', text: '(an attachment)' }] });
  expect(app.store.get('contact', 'dana')?.mobile).toBe('(503) 555-0148');
});

test('the windows hear of new texts, and the newest ones are read again', async () => {
  message({ text: 'Hello' });
  await readInbound(app);
  await app.api(recentTexts, {});
  const told: unknown[] = [];
  app.broadcast = (event) => void told.push(event);
  message({ text: 'Are you there?' });
  for (const _ of [1, 2]) await readInbound(app);
  expect(told.filter((event) => JSON.stringify(event).includes('new_texts'))).toHaveLength(1);
  expect(await app.api(recentTexts, {})).toMatchObject({ texts: [{ text: 'Are you there?' }] });
});

test('what they say in a group stays there, and a link’s preview is no file', async () => {
  const link = message({ text: 'https://marsvik.example' });
  const preview = insert('attachment', { filename: '~/Library/Messages/Attachments/5A/5A3F.pluginPayloadAttachment' });
  insert('message_attachment_join', { message_id: link, attachment_id: preview });
  const chat_id = insert('chat', { guid: 'family', style: 43 });
  insert('chat_message_join', { chat_id, message_id: message({ text: 'Dinner at 8?' }) });
  const thread = await app.api(textThread, { contact: 'dana' });
  expect(thread.ok && thread.rows.map(({ text, attachment, files }) => [text, attachment, files])).toEqual([
    ['https://marsvik.example', false, []],
  ]);
  expect(await app.api(recentTexts, {})).toMatchObject({ texts: [{ text: 'https://marsvik.example' }] });
});

test('a number of another country has its own conversation, and is answered there', async () => {
  await app.store.put('contact', { id: 'marek', firstName: 'Marek', mobile: '+47 (0)22 33 44 55', phone: '5095550121' });
  const handle_id = insert('handle', { id: '+4722334455' });
  message({ handle_id, text: 'Ring meg' });
  const thread = await app.api(textThread, { contact: 'marek' });
  expect(thread).toMatchObject({ phone: { display: '+47 (0)22 33 44 55' }, rows: [{ text: 'Ring meg' }] });
  const phone = thread.ok ? thread.phone?.digits : '';
  expect(await app.api(sendText, { contactId: 'marek', phone, text: 'Ja' })).toMatchObject({ ok: true });
  expect(callsOf('osascript')[0]?.args).toEqual(['Ja', '+4722334455', '']);
});

test('a text tries the last service first and the next after a refusal, but never after a time-out', async () => {
  message({ text: 'Hi', service: 'SMS' });
  const text = '" & (do shell script "x")';
  endings = [{ ok: false, why: 'failed', error: 'no' }];
  expect(await app.api(sendText, { contactId: 'dana', text })).toMatchObject({ ok: true });
  expect(callsOf('osascript').map(({ script, args }) => [/type is (\w+)/.exec(script!)?.[1], script?.includes('shell'), args])).toEqual([
    ['SMS', false, [text, '+15035550148', '']],
    ['RCS', false, [text, '+15035550148', '']],
  ]);
  endings = [{ ok: false, why: 'timeout', error: 'late' }];
  expect(await app.api(sendText, { contactId: 'dana', text })).toMatchObject({
    ok: false,
    error: expect.stringContaining('may have sent'),
  });
  const before = { contactId: 'dana', phone: '5035550111', text };
  expect(await app.api(sendText, before)).toMatchObject({ ok: false, error: expect.stringContaining('not their number any more') });
  expect(callsOf('osascript')).toHaveLength(3);
});

test('texted files are served from their folder alone, converted once, and never as a page of the app', async () => {
  const folder = '~/Library/Messages/Attachments';
  for (const name of ['a.heic', 'b.html']) writeFileSync(join(messagesFolder(app), 'Attachments', name), name);
  for (const filename of [`${folder}/a.heic`, `${folder}/b.html`, `${folder}/../chat.db`]) insert('attachment', { filename });
  const get = (query: string): Promise<Response> => app.request(`/api/sms/attachment?id=${query}`);
  await get('1&thumb=1');
  expect([(await get('1&thumb=1')).headers.get('content-type'), callsOf('sips').length]).toEqual(['image/jpeg', 1]);
  expect((await get('1&download=1')).headers.get('content-type')).toBe('image/heic');
  expect((await get('2')).headers.get('content-security-policy')).toContain('sandbox');
  expect([(await get('3')).status, (await get('1 OR 1')).status]).toEqual([404, 404]);
  expect(await app.api(keepTextedFile, { id: '1', contactId: 'dana' })).toMatchObject({
    document: { filename: 'a.jpg', entityId: 'dana' },
  });
  await app.api(keepTextedFile, { id: '1', contactId: 'dana' });
  expect(app.store.getAll('document')).toHaveLength(1);
});

test('a group text goes into the group of exactly these people, and else opens a new one', async () => {
  await app.store.put('contact', { id: 'ruth', firstName: 'Dr. Ruth', lastName: 'Lund' });
  await app.store.put('contact', { id: 'eva', firstName: 'Eva', phone: '503-555-0199' });
  // Tomas and Eva have one number.
  const contacts = 'dana,tomas,eva,ruth';
  function group(guid: string, handles: number[], date: number): void {
    const chat_id = insert('chat', { guid, style: 43 });
    for (const handle_id of handles) insert('chat_handle_join', { chat_id, handle_id });
    for (const kind of [0, 2000])
      insert('chat_message_join', {
        chat_id,
        message_id: message({ handle_id: 3, text: guid, associated_message_type: kind }),
        message_date: date,
      });
  }
  group('with a third', [1, 3, 4], 9);
  expect(await app.api(sendToGroup, { contacts, text: 'A & B' })).toMatchObject({ mode: 'draft', skipped: ['Dr. Ruth Lund'] });
  expect(callsOf('open')[0]?.args).toEqual(['sms:/open?addresses=+15035550148,+15035550199&body=A%20%26%20B']);
  group('newer', [1, 3], 5);
  group('older', [2, 3], 1);
  expect(await app.api(sendToGroup, { contacts, text: 'Hi' })).toMatchObject({ mode: 'sent', people: 3 });
  expect(callsOf('osascript')[0]?.args).toEqual(['Hi', 'newer']);
  expect(await app.api(groupThread, { contacts })).toMatchObject({ rows: [{ who: 'Tomas', text: 'newer' }] });
  expect(await app.api(sendToGroup, { contacts: ['dana', 'ruth'], text: 'Hi' })).toMatchObject({ error: 'No mobile number for Ruth.' });
});

function step(contactId: string, hour: number): Promise<TextOutcome> {
  app.now = () => new Date(2026, 2, 10, hour).getTime();
  const [sch, contact] = [{ id: 's', textBody: 'Hi {{FirstName}}' }, app.store.get('contact', contactId)!];
  return app.use(textSteps).runTextStep({ sch, contact, company: null, fillVars: (text) => text.replace('{{FirstName}}', 'Dana') });
}

test('a step needs consent, waits out the night and keeps to the day’s cap', async () => {
  expect(await step('tomas', 12)).toMatchObject({ status: 'skipped', reason: expect.stringContaining('no text consent') });
  expect(await step('dana', 22)).toEqual({ status: 'deferred', reason: 'quiet hours', dueAt: new Date(2026, 2, 11, 9).toISOString() });
  expect(callsOf('osascript')).toEqual([]);
  await app.store.put('company', { id: 'c', companyName: 'Marsvik' });
  await app.store.patch('contact', 'dana', { companyId: 'c', email: 'dana@marsvik.example' });
  await app.store.put('email', { id: 'last', companyId: 'c', addr: 'dana@marsvik.example', dir: 'in', date: '2026-01-02T09:00:00Z' });
  expect(await step('dana', 12)).toEqual({ status: 'sent' });
  expect(app.store.getAll('activity')).toMatchObject([{ subject: 'Text: Hi Dana', contactId: 'dana' }]);
  // What the app texts is no answer of hers.
  expect(await app.api(companyRelationship, { companyId: 'c', name: '' })).toMatchObject({ ghosted: true });
  await app.saveConfig({ textDailyCap: -3 });
  await app.store.put('scheduled_email', {
    id: 'gone',
    channel: 'text',
    status: 'sent',
    processedAt: new Date(2026, 2, 10, 9).toISOString(),
  });
  expect(await step('dana', 13)).toMatchObject({ status: 'deferred', reason: 'daily text cap (1) reached' });
});

test('a STOP in Messages ends the texts and leaves the mails; any other text is an agreement', async () => {
  await readInbound(app);
  const queued = [{ channel: 'text', status: 'pending' }, { channel: 'text', status: 'paused' }, { status: 'pending' }] as const;
  for (const [at, row] of queued.entries())
    await app.store.put('scheduled_email', { id: `q${at}`, contactId: 'dana', dueAt: '2999-01-01', ...row });
  message({ text: 'Stop!' });
  message({ text: 'Sorry, go on' });
  message({ handle_id: insert('handle', { id: '+15035550199' }), text: 'Stop by on Friday' });
  expect(await step('dana', 12)).toEqual({ status: 'skipped', reason: 'opted out of texts' });
  expect(app.store.getAll('scheduled_email').map(({ status }) => status)).toEqual(['stopped', 'stopped', 'pending']);
  expect(['dana', 'tomas'].map((id) => Boolean(app.store.get('contact', id)?.textConsentAt))).toEqual([false, true]);
});

test('who stops the texts of a sequence that has nothing else for them is in it no more', async () => {
  await readInbound(app);
  await app.store.patch('contact', 'dana', { currentSequence: 'Seq-1' });
  const row = { contactId: 'dana', sequenceId: 'Seq-1', dueAt: '2999-01-01', status: 'pending' } as const;
  await app.store.put('scheduled_email', { id: 'q1', channel: 'text', ...row });
  await app.store.put('scheduled_email', { id: 'q2', ...row });
  message({ text: 'Stop!' });
  await readInbound(app);
  expect(app.store.get('contact', 'dana')?.currentSequence).toBe('Seq-1');
  await app.store.remove('scheduled_email', 'q2');
  message({ text: 'STOP' });
  await readInbound(app);
  expect(app.store.get('contact', 'dana')?.currentSequence).toBe('');
});

test('a STOP counts from each number of a field that holds two and from an address, and a record that says no is no agreement', async () => {
  await readInbound(app);
  await app.store.put('contact', { id: 'ruth', phone: '(503) 555-0122 or 503-555-0123', textConsent: 'yes' });
  await app.store.patch('contact', 'dana', { textConsent: 'No', textConsentAt: '2026-01-02T09:00:00Z' });
  message({ handle_id: insert('handle', { id: '+15035550122' }), text: 'STOP' });
  // An iPhone may answer from its owner's address.
  message({ handle_id: 3, text: 'Stop texting me' });
  expect(await step('ruth', 12)).toEqual({ status: 'skipped', reason: 'opted out of texts' });
  expect(await step('dana', 12)).toMatchObject({ status: 'skipped', reason: expect.stringContaining('no text consent') });
  expect(await step('tomas', 12)).toEqual({ status: 'skipped', reason: 'opted out of texts' });
});

test.each([
  ['STOP 🛑', true],
  ['Stop stop stop', true],
  ['Sorry, wrong number', true],
  ['Not interested please stop texting', true],
  ['Please remove my number from your list', true],
  ['Bitte nicht mehr schreiben', true],
  ['No más mensajes por favor', true],
  ['Please take my number: 503 555 0148', false],
  ['Nicht mehr', false],
  ['Who is this? Please stop texting me!', true],
  ['don’t text me again', true],
  ['You have the wrong number', true],
  ['Friday off', false],
  ['Take me off your list', true],
  ['Don’t text me before 9', false],
  ['Stop by at 5?', false],
  ['Stop, I am driving', false],
  ['Stop. Not interested', true],
  ['Can you stop texting me?', true],
  ['I’m not interested please stop texting me', true],
  ['STOP2END', true],
  ['S T O P', true],
  ['Stop texting my phone', true],
  ['Stop bugging me', true],
  ['Next stop. Then home', false],
  ['Stop by my phone shop', false],
  ['Please stop sending the draft to Ben', false],
])('%s: no more texts is %s', (text, isStop) => expect(isStopText(text)).toBe(isStop));

test('the worker holds a text over the night, and sends it once in the morning', async () => {
  const due = {
    id: 'q',
    contactId: 'dana',
    channel: 'text',
    status: 'pending',
    textBody: 'Hi {{FirstName}}',
    dueAt: '2026-03-01',
  } as const;
  await app.store.put('scheduled_email', due);
  const statuses = [];
  for (const hour of [22, 32, 33, 34]) {
    app.now = () => new Date(2026, 2, 10, hour).getTime();
    await app.use(queueWorker).processScheduledEmails();
    statuses.push(app.store.get('scheduled_email', 'q')?.status);
  }
  expect([statuses, callsOf('osascript').map(({ args }) => args[0])]).toEqual([['pending', 'pending', 'sent', 'sent'], ['Hi Dana']]);
});

test('texts are logged once, and a text that Messages holds twice is one line', async () => {
  const at = (seconds: number): string => new Date(2026, 2, 10, 14, 5, seconds).toISOString();
  const rows = [
    { id: '2', at: at(90), fromMe: true, text: 'see  you' },
    { id: '1', at: at(0), fromMe: true, text: 'See you' },
    { at: at(300), attachment: true },
  ];
  const ofColleague = { entityType: 'contact', entityId: 'dana', kind: 'text', smsIds: ['1'], syncedFromInstall: 'inst_bo' };
  await app.store.put('note', { id: 'theirs', text: 'Texts with Dana', ...ofColleague });
  expect(await app.api(logTexts, { contactId: 'dana', rows })).toMatchObject({ logged: 3 });
  expect(await app.api(logTexts, { contactId: 'dana', rows })).toEqual({ ok: true, logged: 0, already: 3 });
  expect(await app.use(communications).lastWith(app.store.get('contact', 'dana')!)).toBe(at(300));
  expect(await app.api(contactRelationship, { contactId: 'dana' })).toMatchObject({ touches: [{ actType: 'text', date: at(300) }, {}] });
  expect(app.store.getAll('note').flatMap(({ id, text }) => (id === 'theirs' ? [] : text))).toEqual([
    'Texts with Dana Castell\nMar 10 2:05 PM — You: See you\nMar 10 2:10 PM — Dana Castell: (an attachment)',
  ]);
});

test('a home is told by its facts and its price', async () => {
  const facts = { beds: 3, baths: 'N/A', sqft: '1850.4', yearBuilt: 1780 };
  await app.store.put(tableName('property'), { id: 'p', address: '12 Pier St', city: 'Astoria', state: 'OR', ...facts });
  await app.store.put(tableName('listing'), {
    id: 'l',
    propertyRef: 'property:p',
    listPrice: '$640,000',
    status: 'Active',
    mlsNumber: '77',
  });
  const text = '12 Pier St, Astoria, OR\n3 bed · 1,850 sq ft\nListed at $640,000 · Active\nMLS 77';
  expect(await app.api(homeSummary, { type: 'listing', id: 'l' })).toMatchObject({ text });
  expect(await app.api(homeSummary, { type: 'no table', id: 'l' })).toMatchObject({ error: 'That home is not on file.' });
});
