import { afterAll, expect, test, vi } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { summarizeEntity } from '#ai/models/shared/summarize.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { askAssistant, stopAnswer } from '../shared/ask-routes.ts';
import { chatInbox, chatPeople, chatThread, closeChat, type Inbox, notifyRecipient, readChat } from '../shared/conversations.ts';
import { plan, teammates } from './org-connect.ts';
import { remindOfUnread } from './reminders.ts';
import { briefMarkdown, page, slugOf } from './write-document.ts';

const mailed: string[] = [];
let isOnline = false;
const standIns = {
  services: [
    provide(systemMail, () => ({
      _sendSystemEmail: async (_, { text = '' }) => (isOnline ? (mailed.push(text), { ok: true }) : { ok: false, error: 'No connection.' }),
    })),
    provide(pdfPrinter, () => ({ htmlToPdfBuffer: () => Promise.reject(new Error('The printer is away.')) })),
  ],
};
const app = await startTestApp([...features, standIns]);
afterAll(() => app.close());
await app.store.put('company', { id: 'harlow', companyName: 'Harlow Foods', companyCity: 'Dover' });
await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', email: 'dana@harlow.example' });
await app.store.put('contact', { id: 'dan', firstName: 'Dan', lastName: 'Ruiz' });

const say = (id: string, roomId: string, minute: number, author: object): Promise<unknown> =>
  app.store.put('room_chat', { id, roomId, text: id, createdAt: `2026-01-01T10:${String(minute).padStart(2, '0')}:00.000Z`, ...author });
const ben = { authorEmail: 'ben@example.com', authorName: 'Ben' };
const inbox = async (): Promise<Inbox> => (await app.api(chatInbox, {})) as Inbox;

test('conversations are what people wrote, unread until opened, closed until the other side writes', async () => {
  await app.saveConfig({ userEmail: 'Elin@example.com' });
  await say('one', 'r1', 1, ben);
  await say('two', 'r1', 2, { authorEmail: 'elin@EXAMPLE.com' });
  await say('three', 'r1', 3, ben);
  await say('four', 'r2', 4, { authorEmail: 'cara@example.com' });
  expect(await inbox()).toMatchObject({
    unread: 3,
    threads: [
      { roomId: 'r2', title: 'cara@example.com', lastText: 'four', unread: 1 },
      { roomId: 'r1', title: 'Ben', lastText: 'three', unread: 2 },
    ],
  });
  const thread = await app.api(chatThread, { roomId: 'r1' });
  expect(thread).toMatchObject({ title: 'Ben', messages: [{ id: 'one' }, { id: 'two' }, { id: 'three' }] });

  await app.api(readChat, { roomId: 'r1' });
  expect((await inbox()).unread).toBe(1);
  await app.api(closeChat, { roomId: 'r1' });
  await say('five', 'r1', 5, { authorEmail: 'elin@example.com' });
  expect((await inbox()).threads.map(({ roomId }) => roomId)).toEqual(['r2']);
  await say('six', 'r1', 6, ben);
  expect((await inbox()).threads[0]).toMatchObject({ roomId: 'r1', unread: 1 });
  await app.store.put('shared_room', { id: 'r1', isDm: true, deleted: true });
  expect((await inbox()).threads.map(({ roomId }) => roomId)).toEqual(['r2']);
  expect(await app.api(chatThread, { roomId: 'r1' })).toMatchObject({ ok: false, error: expect.stringContaining('removed') });
  await app.store.patch('shared_room', 'r1', { deleted: undefined });
  expect((await inbox()).threads).toHaveLength(2);
});

test('a direct conversation goes by the other person, and the user is reminded of it once, as soon as a mail can leave', async () => {
  const collaborators = [{ email: 'elin@example.com' }, { email: 'cara@example.com', name: ' Cara Voss ' }];
  await app.store.put('shared_room', { id: 'r2', isDm: true, collaborators });
  await app.api(readChat, { roomId: 'r1' });
  await app.saveConfig({ chatNotifyEmail: true });
  await remindOfUnread(app);
  isOnline = true;
  await remindOfUnread(app);
  await remindOfUnread(app);
  expect(mailed).toEqual(['1 unread message from Cara Voss']);
});

test('texts go to the number that was set last, also when an older form switches them on', async () => {
  await app.api(notifyRecipient, { roomId: 'r9', phone: '+1 503 555 0100' });
  expect(await app.api(notifyRecipient, { roomId: 'r9', enabled: true })).toMatchObject({
    recipient: { enabled: true, phone: '+1 503 555 0100', service: 'auto' },
  });
});

test('only other people with an address can be written to, however many of that name have none', async () => {
  expect(await app.api(chatPeople, { q: ' DAN' })).toMatchObject({ people: [{ name: 'Dana Lee', email: 'dana@harlow.example' }] });
  const called = (id: string, email?: string) => app.store.put('contact', { id, firstName: id, lastName: 'Schmidt', email });
  for (const id of Array.from({ length: 30 }, (_, at) => `Ada ${at}`)) await called(id);
  await called('Elin', 'ELIN@example.com');
  await called('Zoe', 'zoe@schmidt.example');
  expect(await app.api(chatPeople, { q: 'schmidt' })).toMatchObject({ people: [{ name: 'Zoe Schmidt' }] });
});

test('teammates are the active members but the user and IT; those without an accepted room are still to connect', () => {
  const members = {
    inst_me: { email: 'me@quill.example' },
    inst_laptop: { email: 'ME@quill.example' },
    inst_zoe: { email: 'Zoe@quill.example', name: ' Zoe ' },
    inst_zoe2: { email: 'zoe@quill.example' },
    inst_al: { email: 'al@quill.example' },
    inst_bo: { email: 'bo@quill.example' },
    inst_it: { email: 'it@quill.example', it: true },
    inst_gone: { email: 'gone@quill.example', status: 'inactive' },
    inst_bad: { email: 'nobody' },
    invite_1: { email: 'new@quill.example' },
  };
  const mates = teammates({ members }, 'inst_me', 'me@quill.example');
  expect(mates.map(({ installId }) => installId)).toEqual(['inst_al', 'inst_bo', 'inst_zoe']);
  expect(teammates({ members }, 'inst_it', 'it@quill.example')).toEqual([]);
  const connections = [
    { withEmail: 'AL@quill.example', status: 'accepted', roomId: 'r' },
    { withEmail: 'zoe@quill.example', status: 'accepted' },
  ];
  expect(plan(mates, connections, ['Bo@quill.example'])).toEqual([{ email: 'zoe@quill.example', name: 'Zoe', installId: 'inst_zoe' }]);
});

test('the model gets the question once, with its account and the documentation; what it searched comes back as hits', async () => {
  const model = await scriptAi(app, { tools: [{ name: 'search_records', input: { query: 'Dana' } }] }, 'Here she is.');
  const text = 'How do I import her colleagues?';
  const history = [{ role: 'assistant', content: 'A summary.' }] as const;
  const answer = await app.api(askAssistant, { text, history: [...history], context: '', about: [{ type: 'company', id: 'harlow' }] });
  expect(answer).toMatchObject({
    text: 'Here she is.',
    actions: [],
    hits: [{ entityType: 'contact', id: 'dana', entityLabel: 'Contact' }],
  });
  const { system = '', all = '' } = model.asked[0] ?? {};
  expect([system.includes('Dover'), system.includes('Import a spreadsheet'), all.split(text).length - 1]).toEqual([true, true, 1]);

  // "Remind me to call Orlick", typed on the page of Harlow
  model.say({ tools: [{ name: 'create_task', input: { subject: 'Call Orlick' } }] }, 'Done.');
  const about = [{ type: 'company', id: 'harlow' }];
  await app.api(askAssistant, { text: 'Remind me to call Orlick', history: [], context: '', about, isOther: true });
  expect((await app.store.find('activity', {})).find(({ subject }) => subject === 'Call Orlick')).not.toHaveProperty('companyId', 'harlow');

  model.say({ tools: [{ name: 'query_records', input: { entity_type: 'task', return_fields: ['dueDate'] } }] }, 'One.');
  const listed = await app.api(askAssistant, { text: 'What is there to do?', history: [], context: '' });
  expect(listed).toMatchObject({ hits: [{ entityType: 'activity', name: 'Call Orlick' }] });

  // One that broke off says so, and one that is empty is no answer.
  const go = { text: 'Go on', history: [], context: '' };
  model.say({ text: 'It began in', cut: true }, '');
  expect(await app.api(askAssistant, go)).toMatchObject({ ok: true, text: expect.stringMatching(/^It began in\n\n.*"go on"/) });
  expect(await app.api(askAssistant, go)).toMatchObject({ ok: false, error: expect.stringContaining('Try again') });

  model.say('They grow.');
  const fromWeb = await app.api(askAssistant, { ...go, webSearch: true });
  expect(fromWeb).toMatchObject({ text: 'They grow.\n\n*The web was not searched: your AI setup has no web search.*' });

  // What a model claims is put right by what its tools did.
  const [remove, gone] = ['dana', 'nobody'].map((entity_id) => ({ tools: [{ name: 'delete_record', input: { entity_id } }] }));
  model.say(gone!, 'Deleted!');
  expect(await app.api(askAssistant, go)).toMatchObject({ text: 'Deleted!\n\n*Not done: delete record.*', actions: [] });
  model.say({ tools: [...remove!.tools, ...remove!.tools] }, 'Deleted!');
  expect(await app.api(askAssistant, go)).toMatchObject({
    text: 'Deleted!\n\n*What needs your OK is not done yet.*',
    actions: [{ type: 'place', label: 'Waiting on you' }],
  });

  await app.store.put('document', { id: 'd1', entityId: 'harlow', filename: 'terms.txt', extractedText: 'Net thirty' });
  model.say('They pay late.');
  const insight = await app.api(summarizeEntity, { entityType: 'company', entityId: 'harlow', task: 'summarize' });
  expect(insight).toMatchObject({ text: 'They pay late.', contextStats: { documents: 1 } });
  expect(model.asked.at(-1)?.system).toContain('Net thirty');
});

test.each([
  [79, 'too short'],
  [80, 'The printer is away.'],
  [60_001, 'Shorten it'],
])('a document of %i characters that is not filed claims no file', async (length, why) => {
  const written = await app.use(aiTools).executeAiTool('write_document', { title: 'Review', markdown: 'x'.repeat(length) });
  expect(written).toMatchObject({ failed: true, actions: [], result: expect.stringContaining(why) });
});

test('a text that begins with its own title has it once', async () => {
  const headings = async (markdown: string): Promise<string[]> =>
    [...(await page('Müller & Söhne: Review', '', markdown)).matchAll(/<h1>(.*?)<\/h1>/g)].map(([, heading = '']) => heading);
  expect(await headings('# **Review – Müller & Söhne**\n\nAll is well.')).toEqual(['Müller &amp; Söhne: Review']);
  expect(await headings('# Summary\n\nAll is well.')).toHaveLength(2);
});

test('a brief is written out without its source marks, the newest changes first', () => {
  const brief = {
    summary: ' Sells fish. ',
    risks: ['Late [note 3 May] [Email]', { text: 'Thin [they say] margins' }, '[doc]'],
    people: [{ name: 'Dana', title: 'Buyer' }],
    timeline: [{ date: '2026-01-02T10:00', what: 'Met [call]' }, { date: '2026-03-01' }, { date: '2026-02-01', what: 'Quoted' }],
  };
  expect(briefMarkdown(brief)).toBe(
    'Sells fish.\n\n## Risks\n- Late\n- Thin [they say] margins\n\n## People\n- Dana — Buyer\n\n## What changed\n- **2026-02-01** · Quoted\n- **2026-01-02** · Met',
  );
  expect(briefMarkdown({ risks: ['Late'] })).toBe('');
  expect(['Q3 Review: Bellfield / West', '../?'].map(slugOf)).toEqual(['q3-review-bellfield-west', 'document']);
});

test('a question that is stopped ends at once, and no tool runs for it any more', async () => {
  const { promise, resolve } = Promise.withResolvers<object>();
  const model = await scriptAi(app, () => promise, 'Done.');
  const answer = app.api(askAssistant, { key: 'k1', text: 'Add Ines Roth', history: [], context: '' });
  await vi.waitFor(() => expect(model.asked).toHaveLength(1));
  await app.api(stopAnswer, { key: 'k1' });
  expect(await answer).toEqual({ ok: false, error: 'Stopped.', actions: [], hits: [] });
  resolve({ tools: [{ name: 'create_record', input: { entityType: 'contact', fields: { firstName: 'Ines' } } }] });
  expect(model.asked).toHaveLength(1);
});
