import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Attachment } from '../../shared/message.ts';
import { lastToast, layOut, mail, openThread, posted, startPage, texts } from '../reader/testing.ts';
import type { RailContext } from './actions.ts';

const served = await startPage();
const { answers } = served;

const file = (idx: number, name: string): Attachment => ({ idx, name, mime: '', size: 9000, inline: false, hasFile: true, filed: false });
const press = (selector: string, words = ''): void =>
  [...document.querySelectorAll<HTMLElement>(selector)].find(({ textContent }) => textContent.includes(words))!.click();

beforeEach(async () => {
  served.asked.length = 0;
  const deals = [
    { id: 'o1', name: 'Small', stage: 'Proposal', amount: '5,000' },
    { id: 'o2', name: 'Large', stage: 'Negotiation', amount: 9000 },
    { id: 'o3', name: 'Done', stage: 'Closed Won ', amount: 1 },
  ];
  const contacts = [
    { id: 'p1', firstName: 'Robert', lastName: 'Lind', name: 'Robert Lind', createdAt: '2025' },
    { id: 'p2', firstName: 'Bob', lastName: 'Lind', name: 'Bob Lind', email: 'bob@marsvik.example', createdAt: '2026' },
  ];
  const drafts = ['pending', 'sent'].map((status) => ({ status, to: 'Dana@marsvik.example', subject: status }));
  Object.assign(answers, {
    '/api/entity-opportunities/sea': { ok: true, links: deals.map((record) => ({ record })) },
    '/api/company-contacts': { ok: true, links: contacts.map((record) => ({ record })) },
    '/api/auto-drafts': { drafts },
  });
  const attachments = [file(0, 'Quote.pdf'), file(1, 'logo.png'), file(2, 'Plan.pdf')];
  layOut(served, [mail('a', 1, { attachments }), mail('a', 2), mail('b', 1, { from: 'tomas.whitlock@marsvik.example' })]);
  on._inboxWorkColFill('sea');
  await openThread('a1');
});

test('the column shows the account’s open deals, says what failed, and follows the conversation', async () => {
  await expect.poll(() => texts('#inbOppsCol :is(.rail-note, .cut)')).toEqual(['2 open · $14,000 pipeline', 'Large', 'Small']);
  await expect
    .poll(() => texts('#inbTasksCol, #inbDraftsAction .cut'))
    .toEqual(['pending', 'To Dana@marsvik.example', 'Could not load tasks.Try again']);
  await expect.poll(() => texts('#insec_wcdoc button.cut')).toEqual(['Plan.pdf', 'Quote.pdf']);
  on._inboxToggleSec('wcdoc');
  on._inboxWorkColFill('sea');
  await openThread('b1');
  await expect
    .poll(() => [texts('#insec_wcppl .cut')[0], texts('#insec_wcdoc[hidden]')])
    .toEqual(['Tomas Whitlock', ['No files in this conversation.']]);
  on._inboxToggleSec('wcdoc');
});

test('beside a person’s mail, the tasks are those of their account, also once one was made', async () => {
  Object.assign(on, { _inboxBox: 'people', _inboxCurKey: 'p1' });
  answers['/api/activities'] = { ok: true, activities: [{ id: 't1', subject: 'Ring Dana', status: 'open' }] };
  on._inboxWorkColFill('p1');
  await expect.poll(() => texts('#inbTasksCol .cut')[0]).toBe('Ring Dana');
  served.asked.length = 0;
  on._inboxCreateTask('dana@marsvik.example', 'Prices');
  press('#zvTaskNewOv .btn.primary');
  const readAgain = (): string | null | undefined =>
    served.asked.findLast(({ path, body }) => path === '/api/activities' && !body)?.query.get('companyId');
  await expect.poll(readAgain).toBe('sea');
  // It is due today unless another day is chosen.
  const dueDate = localDay(new Date());
  expect(posted(served, '/api/activities')).toMatchObject([{ activity: { subject: 'Follow up: Prices', dueDate } }]);
  on._inboxRefreshRail(on._inboxOpenMsgObj!);
  press('#insec_wcdoc button', 'File to account');
  await expect.poll(() => posted(served, '/api/inbox/file-doc')).toMatchObject([{ companyId: 'sea' }]);
  // Mail that they wrote for another account has that one beside it.
  on._inboxRefreshRail({ ...on._inboxOpenMsgObj!, companyId: 'ice' });
  await expect.poll(readAgain).toBe('ice');
  // A mail that is written here is filed by its recipient.
  expect(on._inboxOpenAccount()).toBe('');
  Object.assign(on, { _inboxBox: 'business' });
});

test('who was renamed has the new name beside the mail that still says the old one', async () => {
  on._zvPeopleInfo['dana@marsvik.example'] = { contactId: 'p1', name: 'Dani Castell Ruiz' };
  on._inboxRefreshRail(on._inboxOpenMsgObj!);
  expect(texts('#insec_wcppl .cut')[0]).toBe('Dani Castell Ruiz');
  delete on._zvPeopleInfo['dana@marsvik.example'];
});

test('what a website passes on from its form is from the visitor, who can be added', async () => {
  const body = 'Nom : Sophie Durand\nE-mail : sophie@thermofroid.example\nMessage : Un devis ?';
  layOut(served, [mail('f', 1, { from: '"Formulaire" <wordpress@site.example>', replyTo: 'sophie@thermofroid.example', body })]);
  on._inboxWorkColFill('sea');
  await openThread('f1');
  await expect.poll(() => texts('#insec_wcppl .cut')[0]).toBe('Sophie Durand');
});

test('the menu of a person offers the numbers of their signature that their record lacks, and no fax', async () => {
  const signature = 'See order 555-010-2222.\n\nDana Castell\nP: 503-555-0148 | M: 503-555-0177 | Direct: 503-555-0188 | F: 503-555-0149';
  const quoted = '\n\nOn Mon, Jan 5, 2026 at 9:00 AM Elin Quill <elin@quill.example> wrote:\n> Call me: 503-555-0111';
  layOut(served, [
    mail('a', 1, { body: signature + quoted }),
    mail('a', 2, { dir: 'out', from: 'me@x.example', body: 'Call 503-555-0100' }),
  ]);
  await openThread('a1');
  vi.stubGlobal('_phonesOpen', vi.fn());
  on._zvPeopleInfo['dana@marsvik.example'] = { contactId: 'p1', phone: '(503) 555-0177', otherPhones: ['(503) 555-0188'] };
  on._inboxPersonMenu(document.body, 'dana@marsvik.example', 'Dana Castell');
  press('.menu [role=menuitem]', 'Keep a phone number');
  expect(on._phonesOpen).toHaveBeenCalledWith({ numbers: ['(503) 555-0148'], from: 'dana@marsvik.example', companyId: 'sea' });

  const german = 'Am 05.01.2026.\n\nDana Castell\nTel.: +49 30 1234567\nMobil: 0171 2345678\nFax: 030 1234568';
  layOut(served, [mail('b', 1, { body: german })]);
  await openThread('b1');
  on._zvPeopleInfo['dana@marsvik.example'] = { contactId: 'p1', phone: '030 1234567' };
  on._inboxPersonMenu(document.body, 'dana@marsvik.example', 'Dana Castell');
  press('.menu [role=menuitem]', 'Keep a phone number');
  expect(on._phonesOpen).toHaveBeenLastCalledWith(expect.objectContaining({ numbers: ['0171 2345678'] }));
});

test('a person is looked up by the name alone, without what a directory puts behind it', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  on._zvLinkedInFind('Tom Weber (Technik)', 'Marsvik', 'person');
  expect(new URL(String(open.mock.calls[0]?.[0])).searchParams.get('keywords')).toBe('Tom Weber Marsvik');
  open.mockRestore();
});

test('a colleague who is in the organization already can join the account’s team', async () => {
  Object.assign(answers, { '/api/org/roster/add': { ok: true }, '/api/account-team': { ok: true, accountTeam: [] } });
  on._inboxMeDomains = ['quill.example'];
  on._zvPeopleInfo['idris@quill.example'] = { name: 'Idris Kahn', team: true };
  on._inboxPersonMenu(document.body, 'idris@quill.example', 'Idris Kahn');
  press('.menu [role=menuitem]', 'Add to the account team');
  await expect.poll(lastToast).toBe('Added to team & org — Idris Kahn');
  expect(posted(served, '/api/account-team')).toMatchObject([{ entityId: 'sea', op: 'add', member: { email: 'idris@quill.example' } }]);
});

test.each([
  [{ hash: 'h', companyId: 'sea', bucket: 'sea' }, 'note enrich link enroll pin '],
  [{ msgId: 'm', companyId: '__unmatched__' }, 'link '],
  [{ companyId: 'dd', enrollNoHash: true }, 'note enroll '],
])('%j is offered: %s', (given: Partial<RailContext>, keys) => {
  expect(on._zvRailActionsHtml({ hash: '', msgId: '', companyId: '', ...given }, ({ key }) => html`${key} `).text).toBe(keys);
});

test('a pin takes the conversation, and no other mail of the account', async () => {
  answers['/api/inbox/pin-company'] = { ok: true, company: 'Marsvik', count: 2 };
  press('.rail-btn', 'Pin thread here');
  await expect.poll(lastToast).toBe('Pinned to Marsvik — 2 messages will stay filed here through re-syncs.');
  expect(posted(served, '/api/inbox/pin-company')).toEqual([{ companyId: 'sea', msgIds: ['a1', 'a2'] }]);
});

test('files go to the account without the signature’s artwork, and only where there is an account', async () => {
  answers['/api/inbox/file-docs'] = { ok: true, filed: 1, already: 1 };
  press('#insec_wcdoc button', 'File all');
  await expect.poll(lastToast).toBe('Filed 1 to account (1 already there)');
  expect(texts('#insec_wcdoc .rail-done')).toHaveLength(2);
  // In the list of all mail, files go where the mail is filed.
  on._inboxCurKey = '';
  on._inboxRefreshRail({ ...on._inboxOpenMsgObj!, companyId: 'ice' });
  press('#insec_wcdoc button', 'File to account');
  await expect.poll(() => posted(served, '/api/inbox/file-doc').at(-1)).toMatchObject({ companyId: 'ice' });
  on._inboxCurKey = '__unmatched__';
  on._inboxRefreshRail({ ...on._inboxOpenMsgObj!, companyId: '' });
  await on._inboxFileAllDocs(on._inboxCurThreadHash);
  expect(lastToast()).toBe('File this thread to a company first');
  expect(posted(served, '/api/inbox/file-docs')).toMatchObject([{ companyId: 'sea', items: [{ idx: 0 }, { idx: 2 }] }]);
});

test('a note keeps its text and its day through a failed save', async () => {
  press('.rail-btn', 'Add a note');
  const typed = { zvNoteTxt: 'Rang them', zvNoteType: 'call', zvNoteDate: '2026-02-03' };
  for (const [id, value] of Object.entries(typed)) Object.assign(document.getElementById(id)!, { value });
  answers['/api/entity/note'] = { ok: false, error: 'The disk is full.' };
  await on._inboxAddNoteGo('sea');
  expect([lastToast(), texts('#zvNotePop[open]').length]).toEqual(['Note failed — The disk is full.', 1]);
  answers['/api/entity/note'] = { ok: true };
  await on._inboxAddNoteGo('sea');
  const record = { entityId: 'sea', text: 'Rang them', noteType: 'call', createdAt: new Date('2026-02-03T12:00').toISOString() };
  expect([posted(served, '/api/entity/note')[1], texts('#zvNotePop[open]')]).toMatchObject([{ record }, []]);
});

test('a conversation is linked in one request, and a bounce says so', async () => {
  answers['/api/entity-search'] = { ok: true, results: [{ id: 'p1', name: 'Robert Lind' }] };
  answers['/api/emails/link-contact'] = { ok: true, contactName: 'Robert Lind', bouncedGuess: true };
  press('.rail-btn', 'Link to a contact');
  await expect.poll(() => texts('[role=option]')).toHaveLength(1);
  press('[role=option]');
  await expect.poll(lastToast).toBe('Linked to Robert Lind — This is a bounce for their address — the address looks dead.');
  expect(posted(served, '/api/emails/link-contact')).toEqual([{ emailIds: ['a1', 'a2'], contactId: 'p1' }]);
});

test('of a conversation with others, only the mail of the person in view is linked', async () => {
  const tomas = { from: 'tomas.whitlock@marsvik.example' };
  layOut(served, [mail('c', 1), mail('c', 2, tomas), mail('c', 3)]);
  on._inboxWorkColFill('sea');
  await openThread('c1');
  answers['/api/entity-search'] = { ok: true, results: [{ id: 'p1', name: 'Robert Lind' }] };
  answers['/api/emails/link-contact'] = { ok: true, contactName: 'Robert Lind', linkedCount: 2 };
  press('.rail-btn', 'Link to a contact');
  await expect.poll(() => texts('[role=option]')).toHaveLength(1);
  press('[role=option]');
  await expect.poll(() => posted(served, '/api/emails/link-contact')).toEqual([{ emailIds: ['c1', 'c3'], contactId: 'p1' }]);
});

test('a review applies what is ticked, and leaves what would replace a value to the user', async () => {
  const proposal = (field: string, current: string): object => ({ field, value: 'New', shown: 'New', label: field, current });
  const person = { firstName: 'Ann', lastName: 'Lee' };
  const proposals = [proposal('companyCity', ''), proposal('companyIndustry', 'Fish')];
  answers['/api/company/enrich-scan'] = { ok: true, proposals, contactProposals: [{ create: true, person }] };
  answers['/api/company/enrich-apply'] = { ok: false, error: 'The disk is full.' };
  await on._zvEnrichFromThread(on._inboxCurThreadHash, 'sea');
  await on._zvEnrichApplyGo();
  expect([lastToast(), texts('#zvEnrichPop[open] :checked').length]).toEqual(['The disk is full.', 2]);
  answers['/api/company/enrich-apply'] = { ok: true, applied: ['companyCity'] };
  await on._zvEnrichApplyGo();
  expect(posted(served, '/api/company/enrich-scan')).toEqual([
    { companyId: 'sea', text: 'Sensors a\nWords 1\n\nSensors a\nWords 2', source: 'this email thread' },
  ]);
  const applied = { companyId: 'sea', fields: { companyCity: 'New' }, contacts: {}, creates: [person], source: 'this email thread' };
  expect([posted(served, '/api/company/enrich-apply'), lastToast()]).toEqual([[applied, applied], 'Account enriched — City']);
  expect(texts('#zvEnrichPop[open]')).toEqual([]);
});

test('a likely duplicate is offered as soon as it is on file', async () => {
  const before = answers['/api/company-contacts'];
  answers['/api/company-contacts'] = { ok: true, links: [], contacts: [] };
  on._inboxWorkColFill('sea');
  await expect.poll(() => texts('#inbDupReview')).toEqual(['']);
  answers['/api/company-contacts'] = before;
  on._zvDataApply(new Set(['contact']));
  await expect.poll(() => texts('#inbDupReview')).toEqual(['Review 1 possible duplicate']);
});

test('a duplicate is merged into the older record, after a count and a yes', async () => {
  answers['/api/contact/merge'] = { ok: true, movedRefs: 1, intoName: 'Robert Lind' };
  await expect.poll(() => texts('#inbDupReview')).toEqual(['Review 1 possible duplicate']);
  press('#inbDupReview button');
  press('#zvDupRow0 button', 'Merge');
  await expect.poll(() => texts('#confirmTitle')).toEqual(['Merge bob@marsvik.example into Robert Lind?']);
  expect(posted(served, '/api/contact/merge')).toEqual([{ fromId: 'p2', intoId: 'p1', dry: true }]);
  press('#confirmOkBtn');
  await expect.poll(lastToast).toBe('Merged — 1 linked record moved.');
});
