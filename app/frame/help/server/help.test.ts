import { afterAll, expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { transport } from '#team/sharing/server/door.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import type { DocsRow } from '../shared/docs.ts';
import { isLogAsk, noteOf, outcome, payload } from '../shared/support-log.ts';
import { addToKb, askSupport, fileTicket, listTickets, mailTicket } from '../shared/support.ts';
import { _guideStateBlock, makeDocsSearch } from './docs-search.ts';
import { _supportKbSearch } from './library.ts';

const world = await startWorld(features, ['ann@quill.example'], { more: { OWNER_EMAIL: 'olga@maker.example' } });
const [app] = world.installs;
afterAll(() => world[Symbol.asyncDispose]());

const row = (p: string, s: string, b = ''): DocsRow => ({ t: `${p}/${s}`, p, n: p.toLowerCase(), s, b, h: '' });
const titles = (rows: DocsRow[]): string[] => rows.map(({ t }) => t);

test('a heading beats a long body, no page gives more than two rows, and the page on screen wins a tie', () => {
  const { _docsKbSearch } = makeDocsSearch([
    row('Long', 'Other', 'merge and more words. '.repeat(60)),
    row('Links', 'Related pages', 'merge'),
    ...['Merge a', 'Merge b', 'Merge c'].map((section) => row('One', section)),
    row('Two', 'Merge d'),
  ]);
  expect(titles(_docsKbSearch('How do I merge?'))).toEqual([
    'One/Merge a',
    'One/Merge b',
    'Two/Merge d',
    'Long/Other',
    'Links/Related pages',
  ]);
  expect(titles(_docsKbSearch('merge', 0, 'two'))).toEqual(['Two/Merge d']);
  expect(_docsKbSearch('how do I')).toEqual([]);
});

test('the rows of a screen are those of its record page, else of its panel, without cross-references', () => {
  const { _docsPageRows } = makeDocsSearch([
    row('Companies', 'Edit'),
    row('Companies', 'Related pages'),
    row('Custom record page', 'Cards'),
  ]);
  const asked = [
    _docsPageRows('contacts'),
    _docsPageRows('companies', 'boat'),
    _docsPageRows('companies', 'company'),
    _docsPageRows('inbox'),
  ];
  expect(asked.map(titles)).toEqual([['Companies/Edit'], ['Custom record page/Cards'], ['Companies/Edit'], []]);
});

test('the progress of the setup names each step and the next', () => {
  const steps = [
    { done: true, title: 'Mail', detail: '2 boxes' },
    { done: false, title: 'AI' },
  ];
  const lines = _guideStateBlock({ steps, done: 1, total: 2, next: { title: 'AI', why: 'It writes.', ask: 'Now?' } }).split('\n');
  expect(lines.slice(2)).toEqual(['  [x] Mail — 2 boxes', '  [ ] AI', '  NEXT: AI. It writes. Now?']);
});

test.each([
  ['How do I import?', 'Import: Import a spreadsheet, such as one from Excel'],
  ['how do I undo an import', 'Import: Undo a wrong list'],
  ['How do I send an email?', 'Inbox: Write and send an email'],
  ['how do I attach a file to an email', 'Inbox: Add a file to an email as an attachment'],
  ['Can I schedule an email for later?', 'Scheduled Emails: Schedule an email for later'],
  ['Why was my email not sent?', 'Scheduled Emails: Why was an email not sent?'],
  ['How do I add a new company?', 'Companies: Add a company'],
  ['How do I add a deal?', 'Opportunities: Add a deal'],
  ['How do I delete a contact?', 'Companies: Delete a record'],
  ['How do I make a sequence?', 'Sequences: Create a sequence'],
  ['How do I unsubscribe somebody?', 'Contacts: Unsubscribe somebody, or opt them out'],
  ['How do I set a reminder?', 'Activities: Add a task or a reminder'],
  ['How do I log a call?', 'Company page: Log a phone call or a meeting'],
  ['How do I connect OpenAI?', 'Settings: Connect an AI provider with its key'],
  ['What keyboard shortcuts are there?', 'Menu manager: Keyboard shortcuts'],
  ['How do I update the app?', 'Settings: Update the app'],
  ['How do I search?', 'Menu manager: Search, or find anything'],
  ['How can I remove a pack?', 'Entity types: Add or remove an industry pack'],
  ['how can I connect gmail', 'Inbox: Connect a mailbox'],
  ['Where do I restore a backup?', 'Settings: Make a backup, or restore one'],
  ['My emails are not showing up', 'Inbox: Emails are missing, or the inbox is empty'],
  ['New mail isn’t showing in my inbox', 'Inbox: Emails are missing, or the inbox is empty'],
  ['The inbox is empty', 'Inbox: Emails are missing, or the inbox is empty'],
  ['How do I add a colleague?', 'Organization: Add or invite a colleague'],
  ['How do I plan a showing?', 'Showing days: Plan a showing day'],
  ['I restored the wrong backup, how do I undo it?', 'Settings: Undo a wrong restore'],
  ['I have a new laptop. How do I move everything?', 'Settings: Move to a new computer or laptop'],
  ['How do I transfer zovira to another computer?', 'Settings: Move to a new computer or laptop'],
  ['Can I use it on two computers?', 'Settings: Use it on two computers'],
  ['How do I set up AI?', 'Settings: Connect an AI provider with its key'],
  ['How do I share a record with a colleague?', 'Sharing: Share an account or another record'],
  ['How do I find new contacts at a company?', 'Company page: Get new contacts at a company from Apollo or AI'],
  ['How do I find a contact?', 'Contacts: Find a contact'],
  ['Where is the trash?', 'Companies: Delete a record'],
  ['How do I block a sender?', 'Inbox: Mute or block somebody, or file their mail by itself'],
  ['Why do I see only 200 emails?', 'First days: Old emails, and which mail is read'],
  ['How do I add the people from my mailbox?', 'Companies: Make companies and people from your mailbox'],
  ['How do I disconnect my mailbox?', 'First days: Disconnect or remove a mailbox'],
  ['Who can see my data?', 'First days: Where your data is stored, and whether it is safe and private'],
  ['Does it send emails by itself?', 'First days: Does zovira send emails by itself?'],
  ['How do I turn off tracking?', 'Settings: Turn off email tracking or the unsubscribe footer'],
  ['How do I create an app password?', 'Inbox: Get an app password for Gmail'],
  ['Does it work offline?', 'First days: Work offline, without the internet'],
  ['How do I uninstall it?', 'First days: Start over with an empty book, or uninstall'],
  ['What is Quorvel?', 'Waiting on you: What agents are, and what “agents · dry” or a dry run means'],
  ['What is a zone?', 'Zones: What a zone is'],
  ['What are leads?', 'Leads: What a lead is, and what a contact is'],
  ['What does it cost?', 'First days: What does it cost, and is it free?'],
  ['How do I remove the example records?', 'First days: Remove the example records, or sample and demo data'],
  ['What does the relationship grade mean?', 'Company page: What the relationship grade, the fit score and other grades mean'],
  ['Where did my mail go?', 'Inbox: Where did my mail go?'],
  ['Who sees my notes?', 'First days: Are my notes and emails private?'],
  ['Can others read my notes?', 'First days: Are my notes and emails private?'],
  ['How do I make a backup?', 'Settings: Make a backup, or restore one'],
  ['Where do I put my OpenAI key?', 'Settings: Connect an AI provider with its key'],
  ['Why is the AI not working?', 'Settings: Connect an AI provider with its key'],
  ['How do I get my contacts from Excel in here?', 'Import: Import a spreadsheet, such as one from Excel'],
  ['How do I connect Google Calendar?', 'Activities: See Google Calendar, or another calendar, here'],
  ['How do I report a bug?', 'Support: Report a bug or an error, or send the app log'],
  ['Where are my files?', 'Files: Where are my files?'],
  ['How do I connect Claude?', 'Connections: Use Claude Desktop with your book'],
  ['How do I create a company?', 'Companies: Add a company'],
  ['How do I create a list?', 'Lists: Create a list of people or companies'],
  ['How do I schedule a meeting?', 'Activities: Schedule a meeting, and invite people to it'],
  ['How do I add an attachment?', 'Inbox: Add a file to an email as an attachment'],
  ['How do I connect HubSpot?', 'Import: Connect HubSpot, Salesforce or Pipeline CRM, and import from it'],
  ['How do I open a second window?', 'Menu manager: Open a page in a second window, for another screen'],
  ['connect my mail', 'Inbox: Connect a mailbox'],
  ['How do I connect Outlook?', 'Inbox: Connect a mailbox'],
  ['What is hot?', 'Dashboard: Hot people, and what hot means'],
  ['What is this page?', 'Pipeline: See the pipeline'],
  ['xylophone tuning', undefined],
])('"%s" is answered from %s', async (q, label) => {
  const found = await app.api(askSupport, { q, panel: 'pipeline', recordType: '', page: '' });
  expect(found.ok && [found.answered, found.sources[0]?.label]).toEqual([Boolean(label), label]);
});

test('a new seed replaces the seeded entries and keeps the user’s own', async () => {
  await app.api(addToKb, { kind: 'wiki', title: 'Freight terms', body: 'Ask Nordhaul' });
  await app.store.put('support_kb', { id: 'kb_seed_99', q: 'Freight of old', a: 'Gone' });
  await app.store.put('support_kb', { id: 'kb_meta_seedver', ver: 0 });
  expect(await _supportKbSearch(app, 'FREIGHT')).toEqual([{ title: 'Freight terms', body: 'Ask Nordhaul', kind: 'wiki' }]);
  expect([await _supportKbSearch(app, 'nordhaul zzz yyy'), await _supportKbSearch(app, 'of a')]).toEqual([[], []]);
});

test.each([
  ['please send my logs', true, ''],
  ['Send the app log to zovira support: it   froze', true, 'it froze'],
  ['How do I send the log?', false, undefined],
  ['send my login', false, undefined],
])('"%s" asks for the log: %s', (text, isAsk, note) => expect([isLogAsk(text), isAsk ? noteOf(text) : undefined]).toEqual([isAsk, note]));

test('a request reaches the maker without an address typed by hand, and later where the relay was away', async () => {
  await app.use(transport)._ensurePlatformConfig(true);
  await world.restartCloud(async () => expect(await app.api(fileTicket, { subject: 'It froze' })).toMatchObject({ emailed: false }));
  const listed = await app.api(listTickets, {});
  const { id } = (listed.ok && listed.tickets[0]) || { id: '' };
  // Pressed twice, it is one mail.
  for (let presses = 0; presses < 2; presses += 1) expect(await app.api(mailTicket, { id })).toEqual({ ok: true });
  const about = world.smtp.deliveries.filter(({ source }) => source.includes('It froze'));
  expect(about.map(({ to }) => to)).toEqual([['olga@maker.example']]);
  await app.store.remove('support_ticket', id);
});

test('a request is kept whether or not the relay takes it, and says which', async () => {
  await app.saveConfig({ supportEmail: 'help@maker.example' });
  const send = async (note: string) => outcome(await app.api(fileTicket, payload(note, { page: '', version: '1', agent: '' })));
  expect(await send('first\r\nBcc: eve@evil.example')).toMatchObject({ ok: true });
  expect(world.smtp.deliveries.at(-1)?.to).toEqual(['help@maker.example']);
  await world.restartCloud(async () => expect((await send('second')).text).toContain('has NOT reached'));
  await app.saveConfig({ supportEmail: '' });
  expect((await send('third')).text).toContain('no address of support is set');
  const listed = await app.api(listTickets, {});
  expect(listed.ok && listed.tickets.map(({ emailed = false }) => emailed).toSorted()).toEqual([false, false, true]);
});

test('a request names an address that support can answer, or is refused', async () => {
  const file = (email: string) => app.api(fileTicket, { subject: 'Umlauts are lost', email });
  expect(await file('ann@@quill')).toMatchObject({ ok: false, error: expect.stringContaining('ann@@quill') });
  expect(await file('Ann Lee <ann@quill.example>')).toMatchObject({ ok: true, ticket: { email: 'ann@quill.example' } });
  expect(await file('')).toMatchObject({ ok: true });
});
