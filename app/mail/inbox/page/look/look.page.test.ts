import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { elin, lastToast, layOut, mail, openThread, posted, startPage, texts } from '../reader/testing.ts';
import { ensureStrip, relDue } from './strip.ts';

const served = await startPage();
const { answers } = served;
const find = <Kind extends HTMLElement>(selector: string): Kind => document.querySelector<Kind>(selector)!;

function open(messages: InboxMessage[]): void {
  layOut(served, messages);
  on._inboxWorkColFill('sea');
}

beforeEach(() => {
  served.asked.length = 0;
  document.documentElement.dataset['zvInboxLook'] = 'a';
  Object.assign(on, { _inboxLastSent: {}, _inboxDomainCompanyId: {}, _inboxCompanyParents: {}, _zvPeopleInfo: {} });
  answers['/api/entity-opportunities/sea'] = { ok: true, links: [] };
  answers['/api/inbox/mark'] = { ok: true };
});

const tile = (label: string): string[] => texts('#zvBStats > *').filter((words) => words.startsWith(label));

test.each<[string, Partial<InboxMessage>, string]>([
  ['their unanswered mail waits', {}, '1 reply'],
  ['one of the user’s own side does not', { from: 'Rolf <rolf@quorvel.example>' }, 'Nothing'],
  ['nor a newsletter', { mailClass: 'Bulk' }, 'Nothing'],
  ['nor one that was answered', { replied: true }, 'Nothing'],
  ['nor a bare invitation', { body: ' ', segments: [], attMeta: [{ name: 'invite.ICS', mime: '', size: 1, inline: false }] }, 'Nothing'],
  ['an invitation with words waits', { attMeta: [{ name: 'invite.ics', mime: '', size: 1, inline: false }] }, '1 reply'],
])('%s', (_, given, waiting) => {
  open([mail('a', 1, { from: elin }), mail('a', 2, given)]);
  expect(tile('Waiting on you')[0]).toContain(waiting);
});

test('who waits is called by their first name, however their mail program writes it', () => {
  open([mail('a', 1, { from: '"Keller, Anna" <anna.keller@marsvik.example>' })]);
  expect(tile('Waiting on you')[0]).toContain('Anna, since');
});

test('an answer under another subject counts for that very address alone', () => {
  Object.assign(on, { _inboxLastSent: { 'ana@marsvik.example': '2027-01-01T00:00:00Z' } });
  open([mail('a', 1)]);
  expect(tile('Waiting on you')[0]).toContain('1 reply');
  Object.assign(on, { _inboxLastSent: { 'dana@marsvik.example': '2026-03-01T10:00:00Z' } });
  on._zvInbAScreens.run();
  expect(tile('Waiting on you')[0]).toContain('1 reply');
  Object.assign(on, { _inboxLastSent: { 'dana@marsvik.example': '2026-03-01T10:00:01Z' } });
  on._zvInbAScreens.run();
  expect(tile('Waiting on you')[0]).toContain('All answered');
});

test('“no reply needed” holds at once, and goes back when it could not be saved', async () => {
  open([mail('a', 1)]);
  const hash = await openThread('a1');
  expect(texts('.zvNR-chip')).toEqual(['Needs reply no reply needed']);
  answers['/api/inbox/mark'] = { ok: false, error: 'The disk is full.' };
  const saving = on._zvNeedsReplyMark(hash, true);
  expect([texts('.zvNR-chip'), tile('Waiting on you')[0]]).toEqual([['No reply needed undo'], expect.stringContaining('Nothing')]);
  await saving;
  expect([texts('.zvNR-chip'), lastToast()]).toEqual([['Needs reply no reply needed'], 'Not saved — The disk is full.']);
  expect(posted(served, '/api/inbox/mark')).toEqual([{ id: 'a1', flag: 'noreply' }]);
});

test('the largest open deal shows, a failed read says so, and pressing it asks again', async () => {
  answers['/api/entity-opportunities/sea'] = undefined;
  on._zvInbAStripAgain();
  open([mail('a', 1)]);
  await expect.poll(() => tile('Open deal')[0]).toContain('Could not be read');
  const deal = (id: string, amount: number, stage: string): object => ({ record: { id, amount, stage, name: id } });
  answers['/api/entity-opportunities/sea'] = {
    ok: true,
    links: [deal('o1', 5000, 'Proposal'), deal('o2', 12_000, 'Qualified'), deal('o3', 90_000, ' closed WON ')],
  };
  find('#zvBStats > :last-child').click();
  await expect.poll(() => tile('Open deal')[0]).toMatch(/\$12,000.*Qualified · \+1 more/s);
});

test('the strip names the account that a mail is filed under, and shows no other account’s next task', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="inboxFlat"></div><section id="zvInbStrip"></section>');
  const bucket = (companyId: string, name: string): object => ({ key: companyId, companyId, name, unread: 0, group: '' });
  Object.assign(on, { _inboxBox: 'inbox', _inboxBuckets: [bucket('bay', 'Bay Foods'), bucket('yard', 'Dry Dock')], _inboxCurKey: '' });
  const task = { id: 't', subject: 'Call them', dueDate: '2026-03-10' };
  answers['/api/activities'] = {
    ok: true,
    activities: [{ ...task, id: 'o', subject: 'Old', status: 'Completed', dueDate: '2026-01-01' }, task],
  };
  const read = (companyId: string): void => {
    const message = mail('a', 1, { from: 'Dana Castell <dana@gmail.com>', companyId });
    Object.assign(on, { _inboxOpenMsgObj: message, _inboxOpenMsgId: message.id });
    ensureStrip();
  };
  const segments = (): string => texts('#zvInbStrip .zvS-v').join(' | ');
  answers['/api/entity-opportunities/bay'] = { ok: true, links: [] };
  read('bay');
  await expect.poll(segments).toBe('Bay Foods | None | Dana | None | Call them');
  // What is known stands while it is read again.
  on._zvInbAStripAgain();
  expect(segments()).toBe('Bay Foods | None | Dana | None | Call them');
  read('yard');
  expect(segments()).toBe('Dry Dock | … | Dana | None | …');
  // A search that began among the companies shows its mail in the same list.
  on._inboxBox = 'business';
  ensureStrip();
  expect(find('#zvInbStrip').hidden).toBe(false);
  for (const id of ['inboxFlat', 'zvInbStrip']) document.getElementById(id)?.remove();
  Object.assign(on, { _inboxBox: 'business', _inboxBuckets: [], _inboxOpenMsgObj: null, _inboxOpenMsgId: '' });
});

test('nobody is called new before the book was asked who they are', async () => {
  answers['/api/people/enrich'] = { ok: true, people: { 'dana@marsvik.example': { contactId: 'c1' }, 'ivo.berg@ferry.example': null } };
  layOut(served, [mail('a', 1, { companyId: 'ferry' }), mail('b', 1, { companyId: 'ferry', from: 'ivo.berg@ferry.example' })]);
  on._inboxCurKey = 'ferry';
  on._zvInbAScreens.run();
  const offered = (): string[] => on._zvInbANewPeople('ferry').map(({ email }) => email);
  expect(offered()).toEqual([]);
  await expect.poll(offered).toEqual(['ivo.berg@ferry.example']);
});

test('somebody new is offered until they are added or dismissed', async () => {
  const newsletter = mail('d', 1, { from: 'Marsvik News <news@marsvik.example>', mailClass: 'bulk' });
  open([mail('a', 1), mail('b', 1, { from: 'ivo.berg@ferry.example' }), mail('c', 1, { from: 'noreply@marsvik.example' }), newsletter]);
  find('#columns').insertAdjacentHTML('beforeend', '<aside id="zvNewPeople"></aside>');
  on._zvInbAScreens.run();
  await expect.poll(() => texts('#zvNewPeople p, #zvNewPeople b')).toEqual(['2 new people on this mail', 'Ivo Berg', 'Dana Castell']);
  on._zvCol2Dismiss('dana@marsvik.example');
  expect(texts('#zvNewPeople p')).toEqual(['Someone new on this mail']);
  expect(on._zvInbANewPeople('sea').map(({ email }) => email)).toEqual(['ivo.berg@ferry.example']);
  expect(localStorage.getItem('zovira_people_dismissed')).toBe('["dana@marsvik.example"]');
});

test('the open list of people says at once who has become a contact', () => {
  open([mail('a', 1)]);
  find('#zvBStats button').click();
  const tags = (): string[] => texts('#zvBPeople .zvP-tag');
  expect(tags()).toContain('new');
  Object.assign(on, { _zvPeopleInfo: { 'dana@marsvik.example': { contactId: 'c1' } } });
  on._zvInbAScreens.run();
  expect([tags().includes('new'), tags().includes('contact')]).toEqual([false, true]);
  find('#zvBPeople').hidePopover();
});

test.each([
  ['2026-03-09', '1d late'],
  ['2026-03-10', 'Today'],
  ['2026-03-11', 'Tomorrow'],
  ['2026-03-16', 'Mon'],
  ['2026-03-17', 'Mar 17'],
  ['soon', ''],
])('what is due on %s is “%s”', (due, words) => expect(relDue(due, new Date('2026-03-10T18:00'))).toBe(words));

test('a contact moves only to an account that their domain belongs to, and never to a parent or from one', () => {
  Object.assign(on, { _inboxCompanyParents: { yard: 'sea', sea: 'group' } });
  const ok = (home: string, from: string, to: string): boolean => on._zvMoveHereOk([], home, from, to);
  expect([
    ok('sea', 'x', 'sea'),
    ok('y', 'x', 'sea'),
    ok('sea', 'group', 'sea'),
    ok('sea', 'yard', 'sea'),
    ok('em:a', 'x', 'em:a'),
  ]).toEqual([true, false, false, false, false]);
});

test.each([
  ['Sign in at www.mybank.co.uk', 'https://evil.co.uk/mybank.co.uk', 'mybank.co.uk'],
  ['help.mybank.co.uk', 'https://www.mybank.co.uk/', ''],
  ['Press here', 'https://evil.example', ''],
  ['Offer 2.10.pdf', 'https://marsvik.sharepoint.com/x', ''],
  ['Müller GmbH & Co.KG, St.Gallen', 'https://mueller.example', ''],
  ['www.mybank.co.uk', 'https://eur01.safelinks.protection.outlook.com/?url=https%3A%2F%2Fmybank.co.uk%2F&data=1', ''],
  ['Invoice.pdf at mybank.com', 'https://evil.example', 'mybank.com'],
])('a link that says “%s” and leads to %s names another site: %s', async (words, address, site) => {
  expect(await on._zvLinkGuard.mismatch(words, address)).toBe(site);
});

test.each([
  ['HTTPS://www.Ferry.example/go?to=https://ferry.example/b&c', 'https://www.ferry.example/go?to=https://ferry.example/b&c'],
  ['https://evil.example@ferry.example/evil.example', 'https://evil.example@ferry.example/evil.example'],
])('before %s opens, all of it is shown, with its site in bold', async (address, shown) => {
  await on._zvLinkAsk(address, '', 'thief@evil.example');
  const [place, site] = ['.link-address', '.link-address b'].map((one) => document.querySelector(one)?.textContent);
  expect([place, site]).toEqual([shown, 'ferry.example']);
  document.querySelector<HTMLDialogElement>('#zvLinkGuard')?.close();
});

test('a stranger’s link asks first, on a middle click too; a trusted sender’s and the user’s own open at once', async () => {
  const opened: unknown[] = [];
  window.open = (address) => (opened.push(address), null);
  const body = 'See https://ferry.example/a';
  open([mail('a', 1, { body }), mail('a', 2, { from: elin, body })]);
  await openThread('a1');
  const press = (at: number, kind = 'click'): boolean => {
    const link = document.querySelectorAll<HTMLElement>('.bub a')[at]!;
    link.addEventListener(kind, (event) => event.preventDefault(), { once: true });
    const event = new MouseEvent(kind, { bubbles: true, cancelable: true, button: kind === 'auxclick' ? 1 : 0 });
    link.dispatchEvent(event);
    return document.getElementById('zvLinkGuard') !== null;
  };
  const theirs = [...document.querySelectorAll('.bub a')].findIndex((link) => !link.closest('.mine'));
  expect(press(1 - theirs)).toBe(false);
  expect(press(theirs, 'auxclick')).toBe(true);
  on._zvLinkGo(true);
  expect(opened).toEqual(['https://ferry.example/a']);
  await expect.poll(() => document.getElementById('zvLinkGuard')).toBe(null);
  expect(press(theirs)).toBe(false);
});
