import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openBoard, section } from '../testing.ts';

const neighbours = window as unknown as Record<string, unknown>;
const labels = (): string[] => [...document.querySelectorAll('.menu button')].map((item) => item.firstElementChild?.nextElementSibling?.firstChild?.textContent ?? '');

beforeEach(async () => {
  localStorage.clear();
  section('hull');
  await openBoard([{ type: 'hull', enabled: true, w: 6, h: 1 }]);
});

test('the ways to share a record stand in one menu; those that nothing here can go are left out', () => {
  on._edShare();
  expect(labels()).toEqual(['Email it']);
  document.querySelector<HTMLElement>('.menu')?.hidePopover();
  const shared: unknown[] = [];
  neighbours['openShareAccountModal'] = (...given: unknown[]) => shared.push(given);
  on._entityDetailState!.record['name'] = 'The "Nautilus"';
  return expect.poll(() => (on._edShare(), labels())).toEqual(['Share with a teammate', 'Email it']).then(() => {
    document.querySelector<HTMLElement>('.menu button')?.click();
    expect(shared).toEqual([['boat', 'b-1', 'The Nautilus']]);
  });
});

test('a record’s card is written into a new mail', () => {
  const mails: Record<string, unknown>[] = [];
  neighbours['_mailCompose'] = (mail: Record<string, unknown>) => mails.push(mail);
  on._entityDetailState!.record = { id: 'b-1', name: 'Nautilus <1>', phone: '5' };
  on._zvShareEmail();
  expect(mails).toMatchObject([{ mode: 'new', subject: 'Nautilus <1>', bodyHtml: '<p>Nautilus &lt;1&gt;<br>5</p>', companyId: '', source: 'share' }]);
  on._entityDetailState!.record = { id: 'b-1' };
  on._zvShareEmail();
  expect(mails).toHaveLength(1);
});
