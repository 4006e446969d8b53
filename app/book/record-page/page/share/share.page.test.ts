import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { openBoard, section } from '../testing.ts';

const neighbours = window as unknown as Record<string, unknown>;
const labels = (): string[] =>
  [...document.querySelectorAll('.menu:popover-open button')].map(
    (item) => item.firstElementChild?.nextElementSibling?.firstChild?.textContent ?? '',
  );

beforeEach(async () => {
  localStorage.clear();
  for (const menu of document.querySelectorAll<HTMLElement>('.menu')) menu.remove();
  section('hull');
  await openBoard([{ type: 'hull', enabled: true, w: 6, h: 1 }]);
});

test('the menu offers the ways to share a record', () => {
  on._entityDetailState!.record['state'] = 'Booked';
  on._edShare();
  expect(labels()).toEqual(['Share with a teammate or a partner', 'Email it']);
  document.querySelector('.menu')?.remove();
  // Who can be reached has a card.
  on._entityDetailState!.record['phone'] = '503 555 0148';
  on._edShare();
  expect(labels()).toEqual(['Share with a teammate or a partner', 'vCard (.vcf)', 'Email it']);
});

test('only what an address book can hold leaves as a card, and a meeting as a calendar file', async () => {
  const files: unknown[] = [];
  for (const type of ['opportunity', 'activity']) {
    await openBoard([{ type: 'hull', enabled: true, w: 6, h: 1 }], type);
    vi.spyOn(on, '_zvExportChip').mockImplementation((_, spec) => void files.push(spec));
    on._edShare();
    files.push(labels().at(-2));
  }
  expect(files).toEqual(['Put it on a teammate’s page', { kind: 'ics', type: 'activity', id: 'b-1' }, 'Calendar file (.ics)']);
});

test('a press on the button of the open menu closes it', async () => {
  const button = page.elementLocator(document.getElementById('edShareMenu')!);
  const isOpen = (): boolean => document.querySelector('.menu:popover-open') !== null;
  await button.click();
  expect(isOpen()).toBe(true);
  await button.click();
  expect(isOpen()).toBe(false);
  await button.click();
  expect(isOpen()).toBe(true);
});

test('a record is shared by its type, its id and a name that can stand in quotes', () => {
  const shared: unknown[] = [];
  neighbours['openShareAccountModal'] = (...given: unknown[]) => shared.push(given);
  on._entityDetailState!.record['name'] = 'The "Nautilus"';
  const line = (): HTMLElement | null => document.querySelector('.menu:popover-open #edShare');
  on._edShare();
  line()?.click();
  expect(shared).toEqual([['boat', 'b-1', 'The Nautilus']]);
  delete neighbours['openShareAccountModal'];
});

test('a record’s card is written into a new mail', () => {
  const mails: Record<string, unknown>[] = [];
  neighbours['_mailCompose'] = (mail: Record<string, unknown>) => mails.push(mail);
  on._entityDetailState!.record = { id: 'b-1', name: 'Nautilus <1>', phone: '5' };
  on._zvShareEmail();
  expect(mails).toMatchObject([
    { mode: 'new', subject: 'Nautilus <1>', bodyHtml: '<p>Nautilus &lt;1&gt;<br>5</p>', companyId: '', source: 'share' },
  ]);
  on._entityDetailState!.record = { id: 'b-1' };
  on._zvShareEmail();
  expect(mails).toHaveLength(1);
});

test('a mail about what is a user’s own tells its fields, as its page writes them', async () => {
  const mails: Record<string, unknown>[] = [];
  neighbours['_mailCompose'] = (mail: Record<string, unknown>) => mails.push(mail);
  const fieldTypes = { 'Day rate': 'currency', Owner: 'ref:company' };
  const fields = ['name', 'Serial no.', 'Day rate', 'Owner', 'Manual', 'Notes'];
  const before = on._edtDef;
  on._edtDef = () => ({ type: 'boat', fields, fieldTypes, hiddenFields: ['Notes'] });
  const owner = { Owner: 'Polar: North', OwnerRef: 'company:c1' };
  on._entityDetailState!.record = {
    id: 'b-1',
    name: 'Nautilus',
    'Serial no.': 'SN-1',
    'Day rate': 560,
    Notes: 'leaks',
    ...owner,
  } as object as never;
  await on._zvShareEmail();
  on._edtDef = before;
  expect(mails[0]).toMatchObject({
    subject: 'Nautilus',
    bodyHtml: '<p>Nautilus<br>Serial no.: SN-1<br>Day rate: $560<br>Owner: Polar: North</p>',
  });
});

test('where the composer does not open, the text can be copied in case no mail program does either', async () => {
  const open = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementationOnce(() => {});
  vi.spyOn(console, 'warn').mockReturnValueOnce();
  neighbours['_mailCompose'] = () => Promise.reject(new Error('broken'));
  await on._zvShareEmail();
  expect(open).toHaveBeenCalled();
  expect(document.querySelector('#toasts')?.textContent).toContain('Copy the text');
});
