import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';

const line = (title: string) => ({ title, line: 'It keeps the cold.', source: '', on: true, more: [] });
const saved = { ok: true, eligible: true, on: true, needsPublish: false };
const { answers, asked } = serve({
  '/api/room/highlights/status': { ...saved, items: [line('Cold')] },
  '/api/room/highlights/save': saved,
});
// The start page, which these join.
Object.assign(window, { _zvsAction: () => {}, _zvsView: () => {} });
await import('../builder.ts');
const { on } = await import('#core/page/handlers.ts');
const isOpen = (): boolean => document.querySelector<HTMLDialogElement>('#zvZhModal')?.open === true;
const sent = (): unknown[] => asked.filter(({ path }) => path.endsWith('/save')).map(({ body }) => body);

test('the banner keeps what another window saved, and a line that can’t be shown is not dropped without a word', async () => {
  document.body.insertAdjacentHTML('beforeend', on._zvZoneHlRow('Room-1').text);
  await expect.poll(() => document.querySelector('.zv-hl')?.textContent).toContain('1 highlight');
  answers['/api/room/highlights/status'] = { ...saved, items: [line('Cold'), line('Quick')] };
  answers['/api/room/highlights/save'] = { ...saved, items: [line('Cold'), line('Quick')] };
  await on._zvZoneHlOn('Room-1', false);
  expect(sent()).toMatchObject([{ on: false, items: [{ title: 'Cold' }, { title: 'Quick' }] }]);

  await on._zvZoneHlEdit('Room-1');
  const [, second] = document.querySelectorAll<HTMLTextAreaElement>('#zvZhModal .li');
  second!.value = 'Too short';
  await on._zvZoneHlSave('Room-1');
  expect([sent().length, isOpen()]).toEqual([1, true]);
  expect(document.getElementById('toasts')?.textContent).toContain('1 line can’t be shown yet');
  document.querySelectorAll<HTMLInputElement>('#zvZhModal .ti')[1]!.value = '';
  const more = document.querySelector<HTMLTextAreaElement>('#zvZhModal .mo')!;
  for (const points of ['Alarms by phone\nISO 9001', 'One point\n'.repeat(5), `Alarms ${'and more '.repeat(30)}`]) {
    more.value = points;
    await on._zvZoneHlSave('Room-1');
    expect([sent().length, isOpen()]).toEqual([1, true]);
  }
  expect(document.getElementById('toasts')?.textContent).toContain('Not every further point can be shown');
  more.value = 'Alarms by phone\n';
  await on._zvZoneHlSave('Room-1');
  expect([sent().length, isOpen()]).toEqual([2, false]);
});
