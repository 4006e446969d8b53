import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { openContextMenu } from '#core/page/context-menu.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { InboxMessage } from '../../shared/message.ts';

const identities = { meEmails: ['me@quill.example'], meDomains: [], domainCompany: {}, domainCompanyId: {} };
const marsvik = { key: 'c1', companyId: 'c1', name: 'Marsvik', group: '', inCount: 3, outCount: 0, total: 3, unread: 3, lastAt: '' };
const refusal = { ok: false, error: 'The disk is full.' };

/** What the server holds, the newest first. */
let stored: InboxMessage[] = [];
function mail(id: string, day: number, more: Partial<InboxMessage> = {}): InboxMessage {
  const at = `2024-03-${day}T10:00:00Z`;
  return {
    id,
    at,
    dir: 'in',
    from: 'dana@marsvik.example',
    to: '',
    subject: id,
    messageId: `<${id}@m.example>`,
    companyId: 'c1',
    unread: true,
    ...more,
  };
}
const { answers, asked } = serve({
  '/api/config': { gmailEmail: 'me@quill.example' },
  '/api/auto-drafts': { ok: true, drafts: [] },
  '/api/inbox': { ok: true, buckets: [marsvik], folderBuckets: [], folders: [], groups: [], ...identities },
  '/api/inbox/company': () => ({
    ok: true,
    messages: stored,
    rows: stored.map(({ id }) => [id]),
    total: stored.length,
    companies: [],
    ...identities,
  }),
  '/api/inbox/conversation': { ok: true, messages: [] },
});
openFrame();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { on } = await import('#core/page/handlers.ts');
const { fetchMail, sayTrouble } = await import('../mailboxes/new-mail.ts');

const find = <Kind extends HTMLElement>(selector: string): Kind => document.querySelector<Kind>(selector)!;
const toasts = (): string => find('#toasts')?.textContent.replace(/\s+/g, ' ') ?? '';
const sentTo = (path: string): unknown[] => asked.filter((one) => one.path === `/api/inbox/${path}`).map(({ body }) => body);
const press = (element: Element, keys: MouseEventInit = {}): boolean =>
  element.dispatchEvent(new MouseEvent('click', { bubbles: true, ...keys }));

beforeEach(() => {
  for (const id of ['panel-inbox', 'toasts']) document.getElementById(id)?.remove();
  asked.length = 0;
  stored = [mail('new', 23), mail('middle', 22), mail('old', 21)];
  for (const path of ['read', 'delete', 'archive', 'flag']) answers[`/api/inbox/${path}`] = { ok: true };
});
afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
});

async function show(view: string): Promise<void> {
  Object.assign(on, { _inboxBox: view, _inboxSel: view === 'inbox' ? '' : 'c1', _inboxLastDeleted: [] });
  await on.goPanel('inbox');
}

describe('the flat list', () => {
  beforeEach(() => show('inbox'));

  test('whoever reads far down goes on at their row when hundreds of mails come in at once', async () => {
    const whole = answers['/api/inbox/company'];
    onTestFinished(() => void (answers['/api/inbox/company'] = whole));
    answers['/api/inbox/company'] = () => {
      const query = asked.at(-1)!.query;
      const offset = Number(query.get('offset'));
      const messages = stored.slice(offset, offset + Number(query.get('limit')));
      return { ok: true, messages, rows: messages.map(({ id }) => [id]), total: stored.length, companies: [], ...identities };
    };
    stored = Array.from({ length: 1000 }, (_, at) => mail(`m${at}`, 20));
    await on.loadInboxPage();
    const place = find('#inbInboxListCol');
    place.style.cssText = 'height: 440px; overflow: auto';
    const first = (): string | undefined => {
      const top = place.getBoundingClientRect().top;
      return [...place.querySelectorAll<HTMLElement>('[data-rowid]')].find((row) => row.getBoundingClientRect().top >= top - 1)?.dataset[
        'rowid'
      ];
    };
    place.scrollTop = 500 * 44;
    await expect.poll(first).toBe('m500');
    stored = [...Array.from({ length: 400 }, (_, at) => mail(`late${at}`, 23)), ...stored];
    await on.loadInboxPage();
    await expect.poll(first).toBe('m500');
    expect(place.scrollTop).toBe(900 * 44);
  });

  test('whoever has a picture shows it before their mail is opened', async () => {
    const before = answers['/api/people/enrich'];
    onTestFinished(() => void (answers['/api/people/enrich'] = before));
    const photo = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
    answers['/api/people/enrich'] = { ok: true, people: { 'elin@marsvik.example': { contactId: 'p1', photo } } };
    stored = [mail('hers', 23, { from: 'Elin Berg <elin@marsvik.example>' })];
    await on.loadInboxPage();
    await expect.poll(() => find('[data-rowid=hers] .face')?.innerHTML).toContain(photo);
  });

  test('a place of the sidebar ends a search', async () => {
    find<HTMLInputElement>('#inbSearchQ').value = 'ice';
    await on._inboxRunSearch();
    await on._zvInbAGo('sent');
    const query = asked.findLast(({ path }) => path === '/api/inbox/company')?.query;
    expect([query?.get('q'), query?.get('tab'), find<HTMLInputElement>('#inbSearchQ').value]).toEqual([null, 'sent', '']);
    await on._zvInbAGo('inbox');
  });

  test('a cursor that was left in the search box keeps no news from the lists', () => {
    find('#inbSearchQ').focus();
    expect([document.activeElement?.id, on._zvDataBusy()]).toEqual(['inbSearchQ', false]);
    find('#inbSearchQ').blur();
  });

  test('Flagged holds what was archived, too, and leads back to what was received', async () => {
    const tabs: unknown[] = [];
    for (const folder of ['__flagged__', '__flagged__']) {
      await on._inboxSetFolder(folder);
      tabs.push(asked.findLast(({ path }) => path === '/api/inbox/company')?.query.get('tab'));
    }
    expect(tabs).toEqual(['all', 'received']);
  });

  test('a folder that is made while a mail is moved takes it in', async () => {
    const later = { id: 'later', name: 'Later' };
    answers['/api/inbox/folders'] = { ok: true, folders: [later], folder: later };
    answers['/api/inbox/folder-assign'] = { ok: true };
    on._zvCtxFolderPick(undefined, 'middle');
    press(find('#zvGroupPop .inb-choices button'));
    find<HTMLInputElement>('#zvFldName').value = 'Later';
    press(find('#zvGroupPop .btn.primary'));
    await expect.poll(() => sentTo('folder-assign')).toMatchObject([{ emailId: 'middle', folderId: 'later' }]);
    expect(on._inboxBox).toBe('inbox');
  });

  test('a right-click takes the whole selection only from inside it, and a row that went is let go', async () => {
    press(find('#inbmc_old'), { ctrlKey: true });
    press(find('#inbmc_new'), { metaKey: true });
    expect([on._inboxCtxIds('new'), on._inboxCtxIds('middle')]).toEqual([['old', 'new'], ['middle']]);
    stored = stored.slice(0, 2);
    await on.loadInboxPage();
    expect([on._inboxFlatSelIds(), find('#inbFlatSelN').textContent]).toEqual([['new'], '1 selected']);
    find('#inbSearchQ').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    expect(on._inboxFlatSelIds()).toEqual(['new']);
    find('#inbmc_new').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    expect(on._inboxFlatSelIds()).toEqual([]);
  });

  test('beside an open mail stands the account that it was filed under since, and that it needs no reply', async () => {
    stored = [mail('filed', 24, { unread: false })];
    answers['/api/inbox/message'] = { ok: true, message: { ...stored[0], bodyHtml: '<p>When do you come?</p>' } };
    await on.loadInboxPage();
    await on._inboxOpenMsg('filed');
    const beside = (): string[] => [find('#inbInboxRailCol').dataset['account'] ?? '', find('.zvNR-chip')?.textContent.trim()];
    await expect.poll(beside).toEqual(['c1', 'Needs reply no reply needed']);
    stored = [mail('filed', 24, { unread: false, companyId: 'c2', noreply: true })];
    await on.loadInboxPage();
    expect(beside()).toEqual(['c2', 'No reply needed undo']);
  });

  test('a mail that is opened keeps its width while what is known of its account is on its way', async () => {
    answers['/api/inbox/message'] = { ok: true, message: { ...stored[0], bodyHtml: '<p>When do you come?</p>' } };
    find('#panel-inbox').style.width = '1400px';
    const widths: number[] = [];
    const width = (): number => widths.push(find('.zvR-head').offsetWidth);
    document.addEventListener('inbox-opened', width, { once: true });
    await on._inboxOpenMsg('new');
    await expect.poll(() => find('#inbInboxRailCol .rail')).toBeTruthy();
    width();
    expect(widths).toEqual([widths[1], widths[1]]);
  });

  test('the second half of a double click discards no second draft', async () => {
    answers['/api/drafts/delete'] = { ok: true };
    for (const id of ['first', 'next']) await on._inboxDeleteDraft(id);
    expect(asked.filter(({ path }) => path === '/api/drafts/delete').map(({ body }) => body)).toEqual([{ id: 'first' }]);
  });

  test('a draft that was discarded comes back as it was written', async () => {
    const written = { to: 'ann@a.example', subject: 'Prices', bodyHtml: '<p>Half an hour of work</p>' };
    answers['/api/drafts/read'] = { ok: true, draft: { id: 'own', kind: 'user_draft', ...written } };
    answers['/api/drafts/delete'] = answers['/api/drafts/save'] = { ok: true };
    // It may come right after another.
    await expect.poll(() => on._inboxDeleteDraft('own').then(toasts)).toContain('Draft discarded');
    find('#toasts .acts button').click();
    await expect.poll(() => asked.find(({ path }) => path === '/api/drafts/save')?.body).toMatchObject(written);
  });

  test('mail that no list holds can become a company or a lead, and a name that was typed holds', async () => {
    answers['/api/inbox/message'] = {
      ok: true,
      message: mail('waiting', 1, { from: 'Dr. Ada Berg <ada@mail.nordhaul.example>', companyId: '' }),
    };
    const make = async (what: 'company' | 'lead', typed: string): Promise<void> => {
      on._inboxFileIds(undefined, ['waiting']);
      find<HTMLInputElement>('#zvSetThisPop input').value = typed;
      await on._inboxFileNew(what);
    };
    const shown = (...ids: string[]): string[] => ids.map((id) => find<HTMLInputElement>(`#${id}`).value);
    await make('company', 'Nordic Haulage');
    expect(shown('newCoName', 'newCoUrl')).toEqual(['Nordic Haulage', 'nordhaul.example']);
    // The mail may lie elsewhere by mistake, and so may all that its sender wrote.
    const record = { id: 'c9', companyName: 'Nordic Haulage', companyUrl: 'https://www.nordhaul.example' };
    answers['/api/entity/company'] = { ok: true, id: 'c9', record };
    await on.saveNewEntity();
    await expect
      .poll(() => asked.filter(({ path }) => path === '/api/inbox/tag-bulk').map(({ body }) => body))
      .toEqual([{ messageIds: ['waiting'], companyId: 'c9', learnDomain: true }]);
    await make('lead', '');
    expect(shown('newLeadFirst', 'newLeadEmail', 'newLeadCompany')).toEqual(['Dr. Ada', 'ada@mail.nordhaul.example', 'Nordhaul']);
    // No letter greets "info@" by the name of its firm.
    await on._zvLeadFromMail({ email: 'info@nordeis.example', name: 'Nordeis' });
    expect(shown('newLeadFirst', 'newLeadCompany')).toEqual(['', 'Nordeis']);
    // Its people say how the name is written, below their mail or before their address.
    for (const signed of [
      { body: 'See you.\n\nIda\nBergen Cold Storage' },
      { from: '"Bergen Cold Storage" <ida@bergencoldstorage.example>' },
    ]) {
      const message = mail('signed', 1, { from: 'Ida Vik <ida@bergencoldstorage.example>', companyId: '', ...signed });
      answers['/api/inbox/message'] = { ok: true, message };
      await make('lead', '');
      expect(shown('newLeadCompany')).toEqual(['Bergen Cold Storage']);
    }
  });

  test('a new account for the sender of a row is called as they sign, and gets the mail', async () => {
    const body = 'The doors come on Monday.\n\nIda Vik\nSales | Bergen Cold Storage';
    stored = [mail('signed', 24, { from: 'Ida Vik <ida@bergencoldstorage.example>', body })];
    await on.loadInboxPage();
    openContextMenu(
      { clientX: 0, clientY: 0 },
      { target: find('[data-rowid=signed]'), selection: '', picture: undefined, link: undefined },
    );
    for (const label of ['Add sender to…', 'A new account…'])
      press([...document.querySelectorAll('.menu button')].find(({ textContent }) => textContent === label)!);
    await expect.poll(() => find<HTMLInputElement>('#newCoName')?.value).toBe('Bergen Cold Storage');
    const record = { id: 'c8', companyName: 'Bergen Cold Storage', companyUrl: 'bergencoldstorage.example' };
    answers['/api/entity/company'] = { ok: true, id: 'c8', record };
    await on.saveNewEntity();
    await expect.poll(() => sentTo('tag-bulk')).toEqual([{ messageIds: ['signed'], companyId: 'c8', learnDomain: true }]);
  });

  test('Undo brings back the last batch alone, once, and can be tried again after a failure', async () => {
    await on._inboxDeleteIds(['old']);
    await on._inboxDeleteIds(['new', 'middle']);
    answers['/api/inbox/delete'] = refusal;
    await Promise.all([on._inboxUndoDelete(), on._inboxUndoDelete()]);
    answers['/api/inbox/delete'] = { ok: true };
    await on._inboxUndoDelete();
    await on._inboxUndoDelete();
    const undo = { messageIds: ['new', 'middle'], undo: true };
    expect(sentTo('delete').slice(2)).toEqual([undo, undo]);
    expect(toasts()).toMatch(/Could not bring it back The disk is full.*Back in your inbox 2 messages.*Nothing to bring back/);
  });

  test('Undo of an archived conversation leaves its older mails in the archive', async () => {
    answers['/api/inbox/archive'] = { ok: true, updated: 1, changed: ['new'] };
    await on._inboxArchiveIds(['old', 'new'], true);
    // A double press finds nothing left to archive.
    answers['/api/inbox/archive'] = { ok: true, updated: 0, changed: [] };
    await on._inboxArchiveIds(['old', 'new'], true);
    await on._inboxUndoClear();
    expect(sentTo('archive').slice(1)).toEqual([
      { messageIds: ['old', 'new'], archived: true },
      { messageIds: ['new'], archived: false },
    ]);
  });

  test('Undo above the list brings back what left it last, also where that was done and not archived', async () => {
    answers['/api/inbox/archive'] = { ok: true, updated: 1, changed: ['old'] };
    await on._inboxArchiveIds(['old'], true);
    answers['/api/inbox/done'] = { ok: true, updated: 1 };
    await on._inboxDoneIds('new', true);
    await on._inboxUndoClear();
    expect([sentTo('archive').length, sentTo('done').at(-1)]).toEqual([1, { messageIds: ['new'], done: false }]);
  });

  test('Undo brings back what a bar archived last, and not what its row archived before', async () => {
    answers['/api/inbox/archive'] = { ok: true, updated: 1, changed: ['old'] };
    await on._inboxArchiveIds(['old'], true);
    find('[data-rowid=new]').dispatchEvent(new MouseEvent('click', { bubbles: true, ctrlKey: true }));
    answers['/api/inbox/archive'] = { ok: true, updated: 1, changed: ['new'] };
    await on._inboxSrchArchiveSel();
    [...document.querySelectorAll<HTMLElement>('#toasts button')].findLast(({ textContent }) => textContent === 'Undo')!.click();
    await expect.poll(toasts).toContain('Brought 1 back');
    expect(sentTo('archive').at(-1)).toEqual({ messageIds: ['new'], archived: false });
  });

  test.each([
    ['read', () => on._inboxMarkMsgs(['new'], false)],
    ['archive', () => on._inboxArchiveIds(['new'], true)],
    ['flag', () => on._inboxFlagSet('new', 'var(--red)')],
    ['delete', () => on._inboxDeleteIdsCsv('new')],
  ])('a refused %s says why, claims nothing, and leaves the row as it was', async (path, act) => {
    answers[`/api/inbox/${path}`] = refusal;
    const before = find('#inbmc_new').outerHTML;
    await act();
    expect([toasts(), document.querySelector('.toast.success')]).toEqual([expect.stringContaining('The disk is full.'), null]);
    expect([find('#inbmc_new').outerHTML, on._inboxBuckets[0]?.unread]).toEqual([before, 3]);
  });

  test('a message that is held twice lowers its bucket’s count once', () => {
    on._inboxThreadMsgs = [mail('new', 23)];
    on._inboxMarkReadLocal(['new'], false);
    on._inboxMarkReadLocal(['new'], false);
    expect([on._inboxBuckets[0]?.unread, find('#inbmc_new').matches('.new'), find('#inboxTabInbox').title]).toEqual([
      2,
      false,
      'Inbox (2)',
    ]);
  });
});

describe('a bucket', () => {
  beforeEach(() => show('business'));
  const open = (): string => find('[data-thread].on [role=button]').textContent;
  const row = (title: string): HTMLElement =>
    [...document.querySelectorAll<HTMLElement>('[data-thread]')].find((one) => one.textContent.includes(title))!;

  test('a company’s star is the one of its own page, and goes with it', async () => {
    answers['POST /api/config'] = { ok: true };
    await on._inboxToggleFav('c1', null, 'Marsvik');
    const saved = asked.findLast(({ path, body }) => path === '/api/config' && body)?.body;
    expect([saved, on._inboxFavs()]).toEqual([{ starredCompanies: ['Marsvik'] }, []]);
    await on._inboxToggleFav('em:dana', null, '');
    expect(on._inboxFavs()).toEqual(['em:dana']);
  });

  test('the open conversation stays open through new mail, and the newest takes its place when it goes', async () => {
    expect(open()).toBe('new');
    press(row('old'));
    stored = [mail('other', 25), mail('answer', 24, { subject: 'Re: old', inReplyTo: '<old@m.example>' }), ...stored];
    await on.loadInboxPage();
    expect([open(), on._inboxOpenMsgId]).toEqual(['old', 'answer']);
    stored = stored.filter(({ subject }) => !subject.includes('old'));
    await on.loadInboxPage();
    expect(open()).toBe('other');
  });

  test('whoever adds a person from a mail that had no account goes on reading it, where it now is', async () => {
    const [all, own] = [answers['/api/inbox'] as object, answers['/api/inbox/company']];
    onTestFinished(() => void Object.assign(answers, { '/api/inbox': all, '/api/inbox/company': own }));
    const unmatched = { ...marsvik, key: '__unmatched__', companyId: '', name: 'Unmatched' };
    answers['/api/inbox'] = { ...all, buckets: [unmatched, marsvik] };
    const asks = mail('asks', 20, { companyId: '', from: 'ines@quay.example', body: 'Two, please.\nInes\nQuay Fish Works' });
    const other = mail('other', 19, { companyId: '', from: 'paul@fair.example' });
    answers['/api/inbox/company'] = () => {
      const key = asked.at(-1)!.query.get('companyId');
      const messages = [...stored, asks, other].filter(({ companyId }) => (companyId || '__unmatched__') === key);
      return { ok: true, messages, rows: messages.map(({ id }) => [id]), total: messages.length, companies: [], ...identities };
    };
    answers['/api/inbox/message'] = () => ({ ok: true, message: asks });
    answers['/api/inbox/add-contact'] = () => {
      asks.companyId = 'c1';
      return { ok: true, already: false, contact: { id: 'ines', name: 'Ines', companyId: 'c1', company: 'Marsvik' } };
    };
    await on._inboxShowBucket('__unmatched__');
    await expect.poll(() => on._inboxOpenMsgObj?.id).toBe('asks');
    await on._inboxAddContact('paul@quay.example', 'Paul', '');
    // Whoever is in copy works where the sender does, and their signature says what that is called.
    expect(asked.map(({ body }) => body)).toContainEqual(
      expect.objectContaining({ email: 'paul@quay.example', company: 'Quay Fish Works' }),
    );
    await on._inboxAddContact('ines@quay.example', 'Ines', '');
    await expect.poll(() => [on._inboxCurKey, on._inboxOpenMsgObj?.id]).toEqual(['c1', 'asks']);
  });

  test('the head of the open conversation follows an account that was renamed elsewhere', async () => {
    const before = answers['/api/inbox'] as object;
    onTestFinished(() => void (answers['/api/inbox'] = before));
    const head = (): string | undefined => find('[id^=thco_]')?.textContent.trim();
    await expect.poll(head).toBe('↗ Marsvik');
    answers['/api/inbox'] = { ...before, buckets: [{ ...marsvik, name: 'Marsvik Nord' }] };
    await on.loadInboxPage();
    await expect.poll(head).toBe('↗ Marsvik Nord');
  });

  test('a sender can be muted also where the user has written last', async () => {
    const reply = { dir: 'out', from: 'me@quill.example', to: 'dana@marsvik.example', subject: 'Re: new' } as const;
    stored = [mail('reply', 25, { ...reply, inReplyTo: '<new@m.example>' }), ...stored];
    await on.loadInboxPage();
    answers['/api/inbox/mute'] = { ok: true, hidden: 3 };
    openContextMenu({ clientX: 20, clientY: 20 }, { target: row('new'), selection: '' });
    press(
      [...document.querySelectorAll<HTMLElement>('#zvCtxMenu > button')].find(({ textContent }) => textContent.includes('Mute sender'))!,
    );
    await expect.poll(() => sentTo('mute')).toEqual([{ email: 'dana@marsvik.example' }]);
  });

  test('the menu of a ticked conversation acts on all that are ticked, and mutes its own sender', async () => {
    stored = [mail('new', 23), mail('middle', 22, { from: 'tom@marsvik.example' }), mail('old', 21)];
    await on.loadInboxPage();
    for (const title of ['new', 'middle']) row(title).querySelector<HTMLElement>('[data-thrsel]')!.click();
    const choose = (label: string): void => {
      openContextMenu({ clientX: 20, clientY: 20 }, { target: row('middle'), selection: '' });
      press([...document.querySelectorAll<HTMLElement>('#zvCtxMenu > button')].find(({ textContent }) => textContent.includes(label))!);
    };
    choose('Archive');
    await expect.poll(() => sentTo('archive')).toMatchObject([{ messageIds: ['new', 'middle'] }]);
    answers['/api/inbox/mute'] = { ok: true, hidden: 1 };
    for (const title of ['new', 'middle']) row(title).querySelector<HTMLInputElement>('[data-thrsel]')!.checked = true;
    choose('Mute sender');
    await expect.poll(() => sentTo('mute')).toEqual([{ email: 'tom@marsvik.example' }]);
  });

  test('a company that is to go into a group not made yet goes there once it is', async () => {
    answers['/api/inbox/groups'] = { ok: true, groups: [{ id: 'vip', name: 'VIP' }], folders: [], group: { id: 'vip', name: 'VIP' } };
    answers['/api/inbox/group-assign'] = { ok: true };
    on._inboxGroupPick(undefined, 'c1');
    find<HTMLInputElement>('#zvGrpNewName').value = 'VIP';
    find('#zvGroupPop .btn.primary').click();
    await expect.poll(() => sentTo('group-assign')).toEqual([{ companyId: 'c1', groupId: 'vip' }]);
    expect(on._inboxBox).toBe('business');
  });

  test('a conversation that is marked unread is new by its last received mail alone', async () => {
    const read = { unread: false, subject: 'Dock' };
    const answered = (id: string, day: number, to: string): InboxMessage =>
      mail(id, day, { ...read, dir: 'out', from: 'me@quill.example', to: 'dana@marsvik.example', inReplyTo: `<${to}@m.example>` });
    stored = [
      answered('a2', 25, 'q2'),
      mail('q2', 24, { ...read, inReplyTo: '<a1@m.example>' }),
      answered('a1', 23, 'q1'),
      mail('q1', 22, read),
    ];
    await on.loadInboxPage();
    openContextMenu({ clientX: 20, clientY: 20 }, { target: row('Dock'), selection: '' });
    press([...document.querySelectorAll('#zvCtxMenu > button')].find(({ textContent }) => textContent.includes('Mark unread'))!);
    await expect.poll(() => sentTo('read').at(-1)).toEqual({ messageIds: ['q2'], unread: true });
    await expect.poll(toasts).toContain('Marked unread 1 message');
    asked.length = 0;
    on._inboxBarRun('unread', row('Dock').dataset['thread']!, '', new MouseEvent('click'));
    await expect.poll(() => sentTo('read')).toEqual([{ messageIds: ['q2'], unread: true }]);
  });

  test('what the user sent can neither be unread nor spam', async () => {
    stored = [mail('sent', 25, { dir: 'out', from: 'me@quill.example', to: 'dana@marsvik.example' })];
    await on.loadInboxPage();
    openContextMenu({ clientX: 20, clientY: 20 }, { target: row('sent'), selection: '' });
    expect(find('#zvCtxMenu').textContent).not.toMatch(/unread|spam/);
  });

  test('a conversation whose mails were archived or deleted is not open for the answers that the user sent in it', async () => {
    const out = { dir: 'out', from: 'me@quill.example', to: 'dana@marsvik.example' } as const;
    stored = [
      mail('reply', 25, { ...out, subject: 'Re: old' }),
      mail('left', 24, { ...out, subject: 'Re: Deleted question' }),
      ...stored.map((message) => ({ ...message, archived: message.id === 'old' })),
    ];
    await on.loadInboxPage();
    expect([find('#insec_thrarch').textContent, find('#insec_thrsent').textContent]).toEqual([
      expect.stringContaining('old2'),
      expect.stringContaining('Deleted question'),
    ]);
  });

  test('an answer to an invitation waits for no answer', async () => {
    const out = { dir: 'out', from: 'me@quill.example', to: 'dana@marsvik.example' } as const;
    stored = [
      mail('offer', 25, { ...out, subject: 'Our offer' }),
      mail('rsvp', 24, { ...out, subject: 'Accepted: Site visit' }),
      ...stored,
    ];
    await on.loadInboxPage();
    expect([find('#insec_throne').textContent, find('#insec_thrsent').textContent]).toMatchObject([
      expect.stringMatching(/^(?!.*Site visit).*Our offer/s),
      expect.stringContaining('Site visit'),
    ]);
  });

  function drag(across: number, down = 0): HTMLElement {
    const face = row('old');
    for (const [type, clientX, clientY] of [
      ['pointerdown', 0, 0],
      ['pointermove', across, down],
      ['pointerup', across, down],
    ] as const) {
      face.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX, clientY }));
    }
    press(face);
    return face;
  }

  test.each([
    ['a short drag springs back', 20, 0, '', 'new'],
    ['a longer one uncovers the action', -60, 0, 'translateX(-76px)', 'new'],
    ['one at 45 degrees is no swipe', 60, 60, '', 'old'],
  ])('%s', (_, across, down, transform, opened) => {
    expect([drag(across, down).style.transform, open(), sentTo('archive')]).toEqual([transform, opened, []]);
  });

  test('a long drag runs its action at once; a trackpad only uncovers it', async () => {
    drag(200);
    await vi.waitFor(() => expect(toasts()).toContain('Cleared 1 from inbox'));
    expect(sentTo('archive')).toEqual([{ messageIds: ['old'], archived: true }]);
    vi.useFakeTimers();
    const face = row('middle');
    face.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }));
    face.dispatchEvent(new WheelEvent('wheel', { bubbles: true, deltaX: 900 }));
    vi.advanceTimersByTime(130);
    expect([face.style.transform, sentTo('delete')]).toEqual(['translateX(-76px)', []]);
  });

  test('a row stays under the finger where the page is drawn larger', () => {
    const face = row('old');
    const [zoom, before] = [face.currentCSSZoom, document.body.style.zoom];
    document.body.style.zoom = '2';
    for (const [type, clientX] of [
      ['pointerdown', 0],
      ['pointermove', 60 * zoom],
    ] as const) {
      face.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX }));
    }
    const { transform } = face.style;
    face.dispatchEvent(new PointerEvent('pointercancel', { bubbles: true }));
    document.body.style.zoom = before;
    expect(transform).toBe('translateX(30px)');
  });

  test('the bar changes its style also where no conversation is open', async () => {
    stored = [];
    await on.loadInboxPage();
    const words = (): number => document.querySelectorAll('#inbBarSlot .zvAbLbl').length;
    expect(words()).toBeGreaterThan(0);
    on._inboxBarStyleCycle();
    expect(words()).toBe(0);
  });

  test('an archived conversation is swiped back to the inbox', async () => {
    stored = stored.map((message) => ({ ...message, archived: message.id === 'old' }));
    await on.loadInboxPage();
    drag(200);
    await expect.poll(() => sentTo('archive')).toEqual([{ messageIds: ['old'], archived: false }]);
  });

  test('a company that a search found is not called unfiled when the inbox could not be read', async () => {
    const before = answers['/api/inbox'];
    answers['/api/inbox'] = refusal;
    await on._inboxSearchOpenCompany('c7');
    answers['/api/inbox'] = before;
    expect(toasts()).not.toContain('Not filed to that company yet');
  });

  test('Snooze holds for all rows that are picked', async () => {
    stored = [mail('q1', 24, { subject: 'Dock' }), mail('q2', 23, { subject: 'Ice' }), mail('q3', 22, { subject: 'Nets' })];
    answers['/api/reply-triage/action'] = { ok: true, until: '2026-03-05T09:00:00Z' };
    await on.loadInboxPage();
    for (const subject of ['Dock', 'Ice']) row(subject).querySelector<HTMLInputElement>('[data-thrsel]')!.checked = true;
    openContextMenu({ clientX: 20, clientY: 20 }, { target: row('Dock'), selection: '' });
    const line = (words: string): Element =>
      [...document.querySelectorAll('.menu button')].find(({ textContent }) => textContent.includes(words))!;
    press(line('Snooze…'));
    press(line('In 1 week'));
    const snoozed = (): unknown[] => asked.filter(({ path }) => path === '/api/reply-triage/action').map(({ body }) => body);
    await expect.poll(() => snoozed().length).toBe(2);
    expect(snoozed()).toEqual(['q1', 'q2'].map((id) => ({ action: 'snooze', id, days: 7 })));
  });

  test('a snoozed mail leaves the count of replies at once', async () => {
    answers['/api/reply-triage/action'] = { ok: true, until: '2026-03-05T09:00:00Z' };
    answers['/api/reply-triage'] = { ok: true, items: [], total: 4 };
    await on._zvRL.refresh();
    answers['/api/reply-triage'] = { ok: true, items: [], total: 3 };
    document.documentElement.dataset['zvInboxLook'] = 'a';
    await on._zvRowSnooze('new', 7);
    delete document.documentElement.dataset['zvInboxLook'];
    await expect.poll(() => on._zvRL.state.total).toBe(3);
  });
});

test('among people, who is no contact is renamed by the label of their firm, and not at all at a free provider', async () => {
  const before = answers['/api/inbox'];
  const stranger = (email: string, name: string): object => ({ ...marsvik, key: `em:${email}`, companyId: '', name });
  answers['/api/inbox'] = {
    ...(before as object),
    buckets: [stranger('ann@harlow.example', 'Ann Lee'), stranger('bo@gmail.com', 'Bo')],
    domainCompany: { 'harlow.example': 'Harlow' },
    domainCompanyId: { 'harlow.example': 'h1' },
  };
  await show('people');
  const pencils = [...document.querySelectorAll<HTMLElement>('[data-bucket] [aria-label=Rename]')];
  expect(pencils.map((one) => one.closest<HTMLElement>('[data-bucket]')?.dataset['bucket'])).toEqual(['em:ann@harlow.example']);
  press(pencils[0]!);
  expect(find<HTMLInputElement>('#zvLblInp').value).toBe('Harlow');

  // The open conversation names the account too.
  const [_inboxBubbleRepaint, drawn] = [vi.fn(), on._inboxBubbleRepaint];
  Object.assign(window, { _inboxBubbleRepaint, _inboxOpenMsgObj: { id: 'm1' } });
  answers['/api/inbox/rename-label'] = { ok: true, domainLabels: { 'harlow.example': 'Harlow Ltd' } };
  await on._inboxRenameLabelGo('harlow.example');
  expect(_inboxBubbleRepaint).toHaveBeenCalledOnce();
  Object.assign(window, { _inboxBubbleRepaint: drawn, _inboxOpenMsgObj: null });
  answers['/api/inbox'] = before;
});

test('mail of an account that was deleted no longer bears its name', async () => {
  const before = answers['/api/inbox'];
  const ofHarlow = (name: string, id: string): void => {
    answers['/api/inbox'] = { ...(before as object), domainCompany: { 'harlow.example': name }, domainCompanyId: { 'harlow.example': id } };
  };
  ofHarlow('Harlow & Sons', 'h1');
  await show('business');
  expect([on._inboxDomainCompany, on._inboxDomainCompanyId]).toMatchObject([
    { 'harlow.example': 'Harlow & Sons' },
    { 'harlow.example': 'h1' },
  ]);
  ofHarlow('', '');
  await show('business');
  expect({ ...on._inboxDomainCompany, ...on._inboxDomainCompanyId }).not.toHaveProperty(['harlow.example']);
  answers['/api/inbox'] = before;
});

test('among people, the tabs count what they count elsewhere', async () => {
  const before = answers['/api/inbox'];
  const unreadBuckets = [
    { key: 'c1', group: 'g1', unread: 3 },
    { key: '__bulk__', group: '', unread: 4 },
    { key: 'folder:f', group: '', unread: 2 },
  ];
  answers['/api/inbox'] = { ...(before as object), groups: [{ id: 'g1', name: 'Harbor' }], unreadBuckets };
  stored = [mail('new', 23, { bucket: 'c1', party: 'c1' })];
  await show('people');
  const counts = (): string[] =>
    [...document.querySelectorAll<HTMLElement>('.zvTabBtn')].flatMap(({ title }) => /.*\d.*/.exec(title)?.[0] ?? []);
  expect(counts()).toEqual(['Inbox (7)', 'Folders (2)', 'Harbor (3)']);
  on._inboxMarkReadLocal(['new'], false);
  expect(counts()).toEqual(['Inbox (6)', 'Folders (2)', 'Harbor (2)']);
  answers['/api/inbox'] = before;
});

test('the others have their names again once the open account is gone', async () => {
  const before = answers['/api/inbox'];
  await show('business');
  const isSlim = (): boolean => find('.inb-list').matches('.by-logos');
  expect(isSlim()).toBe(true);
  answers['/api/inbox'] = { ...(before as object), buckets: [{ ...marsvik, key: 'c2', companyId: 'c2' }] };
  await on.loadInboxPage();
  expect(isSlim()).toBe(false);
  answers['/api/inbox'] = before;
});

test('the mail of another account takes the place of what was open, and says so while it is on its way', async () => {
  const before = answers['/api/inbox/company'];
  onTestFinished(() => void (answers['/api/inbox/company'] = before));
  await show('business');
  const coming = Promise.withResolvers<unknown>();
  answers['/api/inbox/company'] = () => coming.promise;
  const opened = on._inboxLoadThread('c2');
  await vi.waitFor(() => expect(find('#inbThrListCol').textContent).toBe(''));
  expect(find('#inbReadPane [role=status]')).not.toBeNull();
  coming.resolve(refusal);
  await opened;
  expect(find('#inbReadPane').textContent).toContain('The disk is full.');
});

test('companies don’t pass for people when these can’t be read', async () => {
  const before = answers['/api/inbox'];
  await show('business');
  answers['/api/inbox'] = refusal;
  await on._inboxSetBox('people');
  expect([find('#inbBucketHead').textContent, document.querySelectorAll('[data-bucket]').length]).toEqual([
    expect.stringContaining('The disk is full.'),
    0,
  ]);
  answers['/api/inbox'] = before;
  await on._inboxSetBox('business');
  expect(document.querySelectorAll('[data-bucket]')).toHaveLength(1);

  // Nor people for companies, when the user goes back before they have come.
  const person = { ...marsvik, key: 'em:ann@harlow.example', companyId: '' };
  answers['/api/inbox'] = async () => {
    answers['/api/inbox'] = before;
    await on._inboxSetBox('business');
    return { ...(before as object), buckets: [person] };
  };
  await on._inboxSetBox('people');
  expect(find('[data-bucket]').dataset['bucket']).toBe('c1');
  answers['/api/inbox'] = before;
});

test('a saved arrangement of the action bar wins; what it doesn’t know drops out, what is new comes last', () => {
  localStorage.setItem(
    'zovira_inbox_baritems',
    JSON.stringify([{ k: 'spam' }, { k: 'gone' }, null, { k: 'reply', on: false }, { k: 'spam', on: false }]),
  );
  on._inboxBarMove('spam', -1);
  expect(on._inboxBarItems().slice(0, 3)).toEqual([
    { k: 'spam', on: true },
    { k: 'reply', on: false },
    { k: 'replyall', on: true },
  ]);
  expect(on._inboxBarItems().at(-1)?.on).toBe(false);
});

test.each([
  ['work', {}, 'me@quill.example,__presync__'],
  ['life', {}, 'me@gmail.com'],
  ['work', { 'me@gmail.com': 'both' }, ''],
  ['life', { 'me@gmail.com': 'work' }, '__none__'],
  ['life', { __presync__: 'both' }, 'me@gmail.com,__presync__'],
])('in %s mode with the tags %o the mailbox filter is “%s”', (mode, modeAccounts, filter) => {
  localStorage.setItem('zovira_mode', mode);
  on._zvCfgCache = {
    gmailEmail: 'Me@quill.example',
    extraInboxes: [{ email: 'me@gmail.com' }, { email: 'me@quill.example' }],
    modeAccounts,
  };
  expect(on._modeAcctCsv()).toBe(filter);
});

test('whose one mailbox counts as personal is told where its mail shows, also beside imported mail', async () => {
  localStorage.setItem('zovira_mode', 'work');
  on._zvCfgCache = { gmailEmail: 'ann.agent@gmail.com' };
  on._extraInboxes = null;
  await show('business');
  expect(document.querySelectorAll('[data-bucket]')).toHaveLength(1);
  expect(find('#inbElsewhere').textContent).toContain('The mail of ann.agent@gmail.com counts as personal and shows under Life.');
  on._zvCfgCache = { gmailEmail: 'ann.agent@gmail.com', modeAccounts: { 'ann.agent@gmail.com': 'both' } };
  await on.loadInboxPage();
  expect(find('#inbElsewhere').textContent).toBe('');
});

test('the press on new mail leads to what was received, also where the list was left on what was sent', async () => {
  await show('inbox');
  await on._inboxSetTab('sent');
  on._mailSideIds = { work: ['new', 'middle'], life: [] };
  await on._inboxNewMailClick();
  expect(find('#inbFlatHead [aria-pressed=true]').textContent.trim()).toBe('Received');
});

test('a star or a folder that comes from another window shows in the lists at once', async () => {
  const before = answers['/api/config'];
  await show('business');
  answers['/api/config'] = { gmailEmail: 'me@quill.example', starredCompanies: ['Marsvik'] };
  on.onEvent({ type: 'config_changed' });
  await expect.poll(() => find('[data-bucket] .inb-star')).not.toBeNull();
  answers['/api/config'] = before;
});

test('what a sync brought stands for a moment, and why no mail comes until it is mended', async () => {
  await show('inbox');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const said = (): string => find('#inboxSyncMsg').textContent;
  answers['/api/inbox/sync'] = { ok: true, added: 3, skipped: 2 };
  for (const [mailTrouble, left] of [
    [{}, ''],
    [{ 'me@quill.example': 'The password was refused.' }, 'me@quill.example: The password was refused. Mail settings'],
  ] as const) {
    sayTrouble({ gmailEmail: 'me@quill.example', mailTrouble });
    await on._inboxSync();
    expect(said()).toBe('+3 new, 2 skipped (not a contact)');
    vi.advanceTimersByTime(60_000);
    expect([said(), find('#inbTrouble').innerText]).toEqual(['', left]);
  }
});

test('a mailbox that lets the app in no more is told of once, wherever the user is, until it does again', async () => {
  const refused = ['me@quill.example'];
  const answer = { ok: false, added: 0, inbox: { ok: false, count: 0, inIds: [] }, refused };
  answers['/api/inbox/sync'] = answer;
  await fetchMail();
  expect(toasts()).toMatch(/The mail of me@quill.example can’t be read .*The settings say why, and what helps.* Mail settings/);
  on.dismissToast('mailRefused-me@quill.example', 'user');
  await expect.poll(toasts).toBe('');
  await fetchMail();
  expect(toasts()).toBe('');

  answers['/api/inbox/sync'] = { ...answer, ok: true, refused: undefined };
  await fetchMail();
  answers['/api/inbox/sync'] = answer;
  await fetchMail();
  expect(toasts()).toContain('can’t be read');
  // The sync that follows a new password clears it from the settings.
  on.onEvent({ type: 'config_changed' });
  await expect.poll(toasts).toBe('');
});

test('the test of the feeds tells what comes next and which feed failed; a linked address is not linked again', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  await on._calSettingsOpen(place);
  const events = [
    { summary: 'Past', start: '2001-01-01T09:00' },
    { summary: 'Fair', start: '2999-05-04' },
    { summary: 'Holiday', start: new Date(2999, 4, 5).toISOString(), allDay: true },
    { summary: 'Call', start: new Date(2999, 4, 6, 14).toISOString() },
  ];
  answers['/api/calendar/busy'] = { ok: true, configured: true, events, errors: ['Outlook: 404'] };
  await on._calFeedTest();
  expect(find('#calFeedStatus').textContent).toBe(
    '✓ 4 events in the next 7 days — next: Fair (05-04) · Holiday (05-05) · Call (05-06 14:00) · ⚠ Outlook: 404',
  );

  answers['/api/calendar/busy'] = { ok: true, configured: true, events: [], errors: ['Outlook: 404'] };
  await on._calFeedTest();
  expect(find('#calFeedStatus').textContent).toBe('✗ Outlook: 404');

  answers['/api/config'] = { gmailEmail: 'one@gmail.com', extraInboxes: [{ email: 'two@gmail.com' }] };
  await on._extraInboxOpen(place);
  find<HTMLInputElement>('#exInPass').value = 'secret';
  for (const linked of ['Two@Gmail.com', 'One@Gmail.com']) {
    find<HTMLInputElement>('#exInEmail').value = linked;
    find('#toasts')?.replaceChildren();
    await on._extraInboxAdd();
    expect([toasts(), asked.filter(({ body }) => body)]).toEqual([expect.stringContaining('That inbox is already linked'), []]);
  }
});

test('whoever is connected to Google and signs in to another account is shown that one, once it is', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  vi.spyOn(window, 'open').mockReturnValue(null);
  const place = document.body.appendChild(document.createElement('div'));
  answers['/api/google/auth-url'] = { ok: true, url: 'https://google.example' };
  answers['/api/google/status'] = { connected: true, email: 'old@gmail.com', connectedAt: '2026-01-05' };
  await on._calSettingsOpen(place);
  const connecting = on._googleConnect();
  const line = (): string => find('#googleConnStatus').textContent;
  await expect.poll(() => vi.advanceTimersByTimeAsync(2000).then(line)).toContain('Complete the Google consent');
  answers['/api/google/status'] = { connected: true, email: 'new@gmail.com', connectedAt: '2026-03-02' };
  await expect.poll(() => vi.advanceTimersByTimeAsync(2000).then(line)).toBe('✓ Connected as new@gmail.com');
  await connecting;
  place.remove();
});

test('a calendar that Google has ended is told of once, wherever the user is, and can be renewed or removed', async () => {
  answers['/api/google/status'] = { connected: false, lost: true, email: 'me@gmail.com' };
  on.onEvent({ type: 'config_changed' });
  await expect.poll(toasts).toMatch(/Google ended the connection to your calendar .* Calendar settings/);
  on.dismissToast('googleLost', 'user');
  await expect.poll(toasts).toBe('');
  const place = document.body.appendChild(document.createElement('div'));
  await on._calSettingsOpen(place);
  expect([find('#googleConnStatus').textContent, find('#googleDisconnect').hidden]).toEqual([
    expect.stringContaining('Press Connect Google'),
    false,
  ]);
  place.remove();
  expect(toasts()).toBe('');
  answers['/api/google/status'] = { connected: true, email: 'me@gmail.com' };
});

test('a mail that a search still finds opens in the reader, and leads to its account once it is gone', async () => {
  const opened: string[] = [];
  Object.assign(window, { openCompanyById: async (id: string) => void opened.push(id) });
  await on.goPanel('inbox');
  answers['/api/inbox/message'] = () => ({ ok: true, message: mail('old', 21, { bodyHtml: '' }) });
  await on._memOpenEmailWhenReady('old', { companyId: 'c1' });
  expect(opened).toEqual([]);
  answers['/api/inbox/message'] = { ok: false, error: 'That mail is gone.' };
  await on._memOpenEmailWhenReady('gone', { companyId: 'c1' });
  expect([opened, toasts()]).toEqual([['c1'], expect.stringContaining('Could not jump straight to that message.')]);
});

test('the mailbox that is unlinked is the one whose row was pressed, also where another window changed the list', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const linked = (...emails: string[]): object => ({ extraInboxes: emails.map((email) => ({ email })) });
  answers['GET /api/config'] = linked('one@gmail.com', 'two@gmail.com');
  await on._extraInboxOpen(place);
  answers['GET /api/config'] = linked('two@gmail.com', 'new@gmail.com');
  on._extraInboxes = [{ email: 'two@gmail.com' }, { email: 'new@gmail.com' }] as typeof on._extraInboxes;
  answers['POST /api/config'] = { ok: true };
  find('#extraInboxList button').click();
  await vi.waitFor(() => find('#confirmOkBtn').click());
  await expect
    .poll(() => asked.findLast(({ path, body }) => path === '/api/config' && body)?.body)
    .toEqual(linked('two@gmail.com', 'new@gmail.com'));

  // What is told of one goes once it is mended.
  const told = (): string => find('#extraInboxList').textContent;
  answers['GET /api/config'] = { ...linked('two@gmail.com'), mailTrouble: { 'two@gmail.com': 'Wrong password' } };
  on.onEvent({ type: 'config_changed' });
  await expect.poll(told).toContain('It can’t be read: Wrong password');
  answers['GET /api/config'] = linked('two@gmail.com');
  on.onEvent({ type: 'config_changed' });
  await expect.poll(told).not.toContain('Wrong password');
  delete answers['GET /api/config'];
  delete answers['POST /api/config'];
});
