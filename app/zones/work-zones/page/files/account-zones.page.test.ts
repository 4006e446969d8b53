import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';
import type { AccountZones, ShareChoice } from '../../shared/files/account-share.ts';

const path = '/api/account-share';
const none: ShareChoice = { show: [], ask: [], partners: [] };
const stateWith = ({ show, ask, partners }: ShareChoice): AccountZones => ({
  ok: true,
  cid: 'Comp-1',
  name: 'Marsvik Seafood',
  zones: ['a', 'b'].map((id) => ({ id, name: id, kind: 'Work Zone', live: true, publishedAt: '' })),
  docs: ['offer', 'plan'].map((id) => ({
    id,
    name: id,
    ext: 'pdf',
    at: '',
    hasText: true,
    show: show.includes(id),
    ask: ask.includes(id),
    partners: partners.includes(id),
  })),
});
const { answers, asked } = serve({ [path]: stateWith(none) });
await import('../second-half.ts');
const { drawAccountZones } = await import('../screens.ts');

test('a save changes only what was ticked in this window, and ticks outlast an app that does not answer', async () => {
  const place = Object.assign(document.createElement('div'), { className: 'az' });
  place.dataset['az'] = 'Comp-1';
  document.body.replaceChildren(place);
  await drawAccountZones(place);
  const box = (doc: string, list: string): HTMLInputElement => place.querySelector(`[data-list="${list}"][value="${doc}"]`)!;
  box('offer', 'partners').click();
  expect([box('offer', 'show').checked, place.textContent]).toEqual([true, expect.stringContaining('Not saved yet.')]);

  answers[path] = () => Promise.reject(new Error('down'));
  await drawAccountZones(place);
  expect(box('offer', 'partners').checked).toBe(true);

  // A file came in meanwhile.
  const more = stateWith(none);
  answers[path] = { ...more, docs: [{ ...more.docs[0]!, id: 'new', name: 'new' }, ...more.docs] };
  await drawAccountZones(place);
  expect([box('new', 'show').checked, box('offer', 'show').checked, box('offer', 'partners').checked]).toEqual([false, true, true]);

  // Whoever looked at another account finds their ticks again.
  const again = place.cloneNode() as HTMLElement;
  document.body.append(again);
  await drawAccountZones(again);
  expect([...again.querySelectorAll<HTMLInputElement>(':checked')].map(({ value }) => value)).toEqual(['offer', 'offer']);
  again.remove();

  // Another window has ticked the plan meanwhile.
  answers[`GET ${path}`] = stateWith({ ...none, show: ['plan'] });
  answers[`POST ${path}`] = stateWith;
  place.querySelector<HTMLElement>('[data-az-save]')!.click();
  await expect.poll(() => place.textContent).toContain('Saved. Press Update all to send it to the 2 zones now');
  expect(asked.at(-1)?.body).toEqual({ cid: 'Comp-1', show: ['plan', 'offer'], ask: [], partners: ['offer'] });
  expect(box('plan', 'show').checked).toBe(true);

  // Once it has gone up, it asks for no update.
  answers[`GET ${path}`] = stateWith({ show: ['plan', 'offer'], ask: [], partners: ['offer'] });
  answers['/api/work-zone/publish'] = { ok: true, unchanged: false, accounts: 1, blocks: 2 };
  [...place.querySelectorAll('button')].find(({ textContent }) => textContent?.startsWith('Update all'))!.click();
  await expect.poll(() => place.querySelector('.az-said')?.textContent).toBe('');
});
