import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const hit = {
  kind: 'note',
  refId: 'n',
  title: 'Ice',
  date: '2026-03-05',
  companyId: 'c',
  company: 'Marsvik',
  text: 'They want ice.',
  score: 0.9,
};
const status = { ok: true, job: { running: false }, counts: { note: 2 }, model: 'm', why: '', lastIndexAt: '', autoIndex: true };
serve({
  '/api/memory/status': status,
  '/api/memory/ask': {
    ok: true,
    answer: 'They want **ice** [1, 2], and soon [2].',
    cited: [
      { ...hit, kind: 'email', text: 'Ice\nFrom: Dana\n\nWe want ice.' },
      { ...hit, refId: 'o', title: 'Soon' },
    ],
    note: '',
  },
});
vi.spyOn(console, 'debug').mockReturnValue();
const { openMemory } = await import('./screen.ts');

test('each source that an answer names can be pressed, in whichever way the model wrote it', async () => {
  const place = document.createElement('section');
  document.body.append(place);
  on._zvUiMode = () => 'work';
  await openMemory(place);
  place.querySelector<HTMLInputElement>('#memQ')!.value = 'What do they want?';
  await on._memAsk();
  const answer = place.querySelector('#memAnswer')!;
  expect(answer.textContent).toBe('They want ice [1][2], and soon [2].');
  expect([answer.querySelectorAll('button').length, place.querySelectorAll('.memory-hit').length]).toEqual([3, 2]);

  expect([...place.querySelectorAll('.memory-passage')].map(({ textContent }) => textContent)).toEqual(['We want ice.', 'They want ice.']);
  on.openCompanyById = async (id) => void (on._entityDetailState = { type: 'company', id } as typeof on._entityDetailState);
  on._zvNoteJumpTo = vi.fn<typeof on._zvNoteJumpTo>();
  answer.querySelectorAll('button')[1]!.click();
  await expect.poll(() => on._zvNoteJumpTo).toHaveBeenCalledWith('o');
});
