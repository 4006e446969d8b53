import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { mail, startPage } from '../reader/testing.ts';

const { answers } = await startPage();
const find = <Kind extends HTMLElement>(selector: string): Kind => document.querySelector<Kind>(selector)!;

test('whoever reads an email finds the list as they left it, also once that email is put away', async () => {
  const identities = { meEmails: [], meDomains: [], domainCompany: {}, domainCompanyId: {} };
  const latest = { id: 'a1', subject: 'Prices', at: '2026-03-01T10:00:00Z' };
  const sender = { addr: 'ann@nordhaul.example', name: 'Ann', ids: ['a1'], latest, got: 1, sent: 0 };
  const company = { dom: 'nordhaul.example', title: 'Nordhaul', senders: [sender], count: 1, latest: latest.at, sg: null };
  answers['/api/inbox'] = { ok: true, toFile: 1, buckets: [], folderBuckets: [], folders: [], groups: [], ...identities };
  answers['/api/inbox/to-file'] = { ok: true, companies: [company], people: [] };
  answers['/api/inbox/conversation'] = { ok: true, messages: [] };
  answers['/api/inbox/message'] = {
    ok: true,
    message: mail('a', 1, { from: 'Ann <ann@nordhaul.example>', companyId: '', body: 'Hi\n\nAnn\nNord Haul AS' }),
  };
  answers['/api/inbox/archive'] = { ok: true, updated: 1, changed: ['a1'] };
  await on.goPanel('inbox');
  await on._zvInbAAcct('__unmatched__');
  void on._zvToFileNew('nordhaul.example');
  await expect.poll(() => find<HTMLInputElement>('#zvToFileNewAsk [name=name]')?.value).toBe('Nord Haul AS');
  find<HTMLDialogElement>('#zvToFileNewAsk').close();
  find('.zvF-remc').click();
  find('.zvF-card summary').click();
  const list = (): unknown[] => [find('.zvF-card details')?.hasAttribute('open'), find<HTMLInputElement>('.zvF-remc')?.checked];

  await on._zvInbAToFileOpen('a1');
  await on.loadInboxPage();
  expect(list()).toEqual([undefined, undefined]);
  find('.zvTF-back').click();
  expect(list()).toEqual([true, false]);

  await on._zvInbAToFileOpen('a1');
  answers['/api/inbox/to-file'] = { ok: true, companies: [], people: [] };
  await on._inboxArchiveIds(['a1'], true);
  expect([find('.zvTF-back'), find('.zvF-list').textContent]).toEqual([null, 'Nothing waiting. Every email has an account.']);
});

test('of many people with a personal address, each can be reached', async () => {
  const people = Array.from({ length: 61 }, (_, at) => ({
    addr: `p${at}@gmail.com`,
    name: `Person ${at}`,
    ids: [`p${at}`],
    latest: { id: `p${at}`, subject: 'Hi', at: '2026-03-01T10:00:00Z' },
    got: 1,
    sent: 0,
  }));
  answers['/api/inbox/to-file'] = { ok: true, companies: [], people };
  await on._zvInbAAcct('__unmatched__');
  await expect.poll(() => find('.zvF-list').textContent).toContain('1 more person');
  on._zvToFileMore();
  expect(find('.zvF-list').textContent).toContain('Person 60');
});

test('mail that belongs to no account, such as one’s own, does not ask to be filed', async () => {
  const bucket = { key: '__unmatched__', name: 'Unmatched', total: 1, unread: 0, lastAt: '2026-03-01T10:00:00Z', preview: 'A test' };
  const asks = async (toFile: number): Promise<boolean> => {
    answers['/api/inbox'] = { ...(answers['/api/inbox'] as object), toFile, buckets: [bucket] };
    await on.loadInboxPage();
    return find('[data-bucket=__unmatched__]').textContent.includes('file me');
  };
  expect([await asks(0), await asks(1)]).toEqual([false, true]);
});

test('an empty list of companies leads to those whose mail waits', async () => {
  answers['/api/inbox/to-file'] = { ok: true, companies: [{}, {}], people: [] };
  const offer = document.createElement('mail-records');
  offer.setAttribute('type', 'company');
  document.body.append(offer);
  await expect.poll(() => offer.textContent).toBe('File the mail of 2 companies');
});

test('a notice stands beside the reply to an email that waits to be filed', async () => {
  await page.viewport(1280, 800);
  const bucket = { key: '__unmatched__', name: 'Unmatched', total: 1, unread: 0, lastAt: '2026-03-01T10:00:00Z', preview: 'A test' };
  answers['/api/inbox'] = { ...(answers['/api/inbox'] as object), toFile: 1, buckets: [bucket] };
  answers['/api/inbox/to-file'] = { ok: true, companies: [], people: [] };
  await on._zvInbAAcct('__unmatched__');
  await on._zvInbAToFileOpen('a1');
  on.showToast({ id: 'made', title: 'Created Quayside', persistent: true });
  const boxOf = (selector: string): DOMRect => find(selector).getBoundingClientRect();
  await expect.poll(() => find('.inb-list.by-logos ~ * .zvMsgvBox')).toBeTruthy();
  await expect.poll(() => boxOf('#made').right <= boxOf('.zvMsgvBox').left).toBe(true);
  on.dismissToast('made');
});
