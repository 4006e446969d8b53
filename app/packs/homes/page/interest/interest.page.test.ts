import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { CardContext } from '#core/page/sections.ts';

openFrame();
const question = (at: string, answer = '') => ({
  text: `Asked ${at}`,
  by: '',
  byName: 'Ana',
  label: '',
  about: '',
  at,
  answer,
  roomId: 'R',
  zoneName: 'Whitfield',
});
const questions = [question('2026-01-01'), question('2026-01-03', 'Yes.'), question('2026-01-02')];
const person = { id: '', name: 'Someone on the zone', email: '', starred: true, zones: ['Whitfield'], requestedAt: '2026-05-02T10:00' };
const types = {
  buyer_zone: { type: 'buyer_zone' },
  on_market: { type: 'on_market', isPlace: true, fieldTypes: { listingAgent: 'ref:contact' } },
  property: { type: 'property' },
};
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types },
  '/api/zone/interest': () => ({ ok: true, zones: [], people: [person], questions }),
  '/api/room/answer': { ok: true },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
await vi.waitFor(() => expect(on._reZonesOn()).toBe(true));

async function show(type: string, section: string): Promise<string> {
  const { loadEntity, renderEntity } = on.SECTION_REGISTRY[section]!;
  const context = { type, id: 'H1' } as CardContext;
  Object.assign(context, await loadEntity?.(context));
  const drawn = String(renderEntity?.(context));
  document.body.insertAdjacentHTML('beforeend', `<main>${drawn}</main>`);
  return drawn;
}

test('a home names what waits first; an answer redraws the card, and a typed one outlives a drawing', async () => {
  expect(await show('property', 'contact_zone_questions')).toBe('');
  await show('on_market', 'contact_zone_questions');
  const host = document.querySelector<HTMLElement>('[data-zqhost]')!;
  const order = (): (string | undefined)[] =>
    [...host.querySelectorAll('.zi-question')].map((one) => /Asked [\d-]+/.exec(one.textContent)?.[0]);
  expect([host.dataset['tabBadge'], order()]).toEqual(['2', ['Asked 2026-01-02', 'Asked 2026-01-01', 'Asked 2026-01-03']]);

  // There is no answer yet that an empty box could take back.
  host.querySelector<HTMLButtonElement>('.zi-question .btn')!.click();
  expect(asked.filter(({ path }) => path === '/api/room/answer')).toEqual([]);
  const [first, second] = [...host.querySelectorAll('textarea')];
  for (const [box, text] of [
    [first, 'In 2019.'],
    [second, 'Half an answ'],
  ] as const) {
    box!.value = text;
    box!.dispatchEvent(new Event('input'));
  }
  questions[2]!.answer = 'In 2019.';
  host.querySelector<HTMLButtonElement>('.zi-question .btn')!.click();
  await vi.waitFor(() => expect(host.dataset['tabBadge']).toBe('1'));
  expect(asked.findLast(({ path }) => path === '/api/room/answer')?.body).toMatchObject({ id: 'R', at: '2026-01-02', a: 'In 2019.' });
  expect(host.querySelector('textarea')?.value).toBe('Half an answ');

  answers['/api/zone/interest'] = { ok: false, error: 'Busy.' };
  await on._ziReload(host);
  expect(order()).toHaveLength(3);
});

test('somebody without a contact is listed, and can not be ticked for a mail', async () => {
  answers['/api/zone/interest'] = { ok: true, zones: [], people: [person], questions };
  await show('on_market', 'contact_favorites');
  const box = document.querySelector<HTMLInputElement>('#zfavWrap .lb-chk')!;
  expect([box.disabled, box.title]).toEqual([true, 'Not on a contact record']);
  expect(document.querySelector('#zfavWrap')?.textContent).toContain('Whitfield · asked to see it May 2');
});
