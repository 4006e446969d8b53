import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/start/make-list/preview': { ok: true, kind: 'contact', count: 3, withEmail: 3, sample: [], seqs: [] },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

test('who goes on while a list is counted is told to wait, and no longer than it takes', async () => {
  const text = (): string => document.getElementById('zvStartStage')!.textContent;
  await on._zvsWizOpen('make_list');
  on._zvsMlkKind('contact');
  on._zvsMlkStep(3);
  expect(text()).toContain('it still counts');
  await expect.poll(text).toContain('3 people');
  expect(text()).not.toContain('it still counts');
});

test('whose book is empty is not told to loosen a filter', async () => {
  const text = (): string => document.getElementById('zvStartStage')!.textContent;
  answers['/api/start/make-list/preview'] = { ok: true, kind: 'contact', count: 0, withEmail: 0, sample: [], seqs: [] };
  await on._zvsWizOpen('make_list');
  on._zvsMlkKind('contact');
  await expect.poll(text).toContain('0 people');
  on._zvsMlkStep(3);
  expect(text()).toContain('There is nobody on file yet.');
  on._zvsMlkFilter('hot', true);
  await expect.poll(() => (on._zvsMlkStep(3), text())).toContain('loosen the filter');
});
