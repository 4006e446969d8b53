import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { EventToFollow } from '../../shared/after-event.ts';

const guest = (at: number) => ({ leadId: `l${at}`, name: `Guest ${at}`, detail: '', attended: false, noShow: false });
const evening: EventToFollow = {
  event: { id: 'ev', name: 'Cold room evening', when: '2026-02-03' },
  people: { registered: Array.from({ length: 400 }, (_, at) => guest(at)), clicked: [], invited: [] },
  allSeqs: [],
  followup: null,
  noshow: null,
};
openFrame();
serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} }, '/api/start/after-event': () => ({ ok: true, ...evening }) });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

test.each([60, 390])('who marks guest %i of a long list goes on there', async (at) => {
  await on._zvsWizOpen('after_event', { eventId: 'ev' });
  const list = (): HTMLElement => document.querySelector<HTMLElement>('.wiz-people')!;
  list().scrollTop = (list().scrollHeight * at) / 400;
  const { scrollTop } = list();
  expect(scrollTop).toBeGreaterThan(1000);
  on._zvsAeMark(`l${at}`, 'came');
  expect(list().scrollTop).toBe(scrollTop);
  const marked = list().querySelector('[aria-pressed=true]')!;
  const [{ top }, frame] = [marked.getBoundingClientRect(), list().getBoundingClientRect()];
  expect(top >= frame.top - 60 && top < frame.bottom).toBe(true);
});

test('a guest who is checked in while the steps are open is no no-show, and the user’s own marks stay', async () => {
  await on._zvsWizOpen('after_event', { eventId: 'ev' });
  on._zvsAeMarkAll('rest');
  on._zvsAeMark('l1', 'came');
  Object.assign(evening.people.registered[0]!, { attended: true });
  on._zvDataApply(new Set(['lead']));
  const pressed = (): (string | null)[] =>
    [...document.querySelectorAll('.wiz-people [aria-pressed=true]')].slice(0, 3).map(({ textContent }) => textContent);
  await vi.waitFor(() => expect(pressed()).toEqual(['Came', 'Came', 'Didn’t']));
});

test('the steps of a colleague’s event say from where its guests are written to', async () => {
  Object.assign(evening, { elsewhere: true });
  await on._zvsWizOpen('after_event', { eventId: 'ev' });
  on._zvsAeMark('l2', 'came');
  on._zvsAeStep(4);
  const said = document.querySelector('.wiz-what')?.textContent;
  expect(said).toContain('1 person marked as having come. Their emails leave from the computer that published the event’s page.');
});
