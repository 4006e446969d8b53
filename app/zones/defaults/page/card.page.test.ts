import { expect, test, vi } from 'vitest';
import { serve } from '#core/page/testing.ts';

const resources = [
  { id: 'd1', name: 'Preisübersicht.pdf', group: 'Pricing' },
  { id: 'd2', name: 'Security.pdf', group: 'Other' },
];
const defaults = { show: [], ask: [] as string[], partners: [], promptsOff: ['risks'], promptsTeam: [] };
const sent: unknown[] = [];
let refusal = 'The disk is full.';
serve({
  'GET /api/zone-defaults': () => ({ ok: true, defaults, resources, prompts: ['Risks'], live: true }),
  'POST /api/zone-defaults': (body: object) => {
    sent.push(body);
    return refusal ? { ok: false, error: refusal } : { ok: true, defaults: body, resources, prompts: ['Risks'], live: true };
  },
});
await import('./second-half.ts');
const { _zvZdDraw, _zvZdFilter } = await import('./handlers.ts');

const at = (selector: string): HTMLInputElement => document.querySelector(selector)!;

test('ticks follow the filter and one another, and outlive a redraw of the list and a refused save', async () => {
  const drawList = (): void => {
    document.body.innerHTML = '<div id="saProspectRooms"><p>Zones</p></div>';
    _zvZdDraw();
  };
  drawList();
  at('#zvZdCard h2 button').click();
  await vi.waitFor(() => at('#zvZdOnly').click());
  expect(at('#zvZdNone').hidden).toBe(false);
  at('#zvZdOnly').click();
  at('[value=d2][data-column=partners]').click();
  at('[value=d2][data-column=show]').click();
  at('#zvZdQuery').value = ' UBERSICHT';
  _zvZdFilter();
  at('[data-all=partners]').click();
  drawList();

  at('#zvZdSave').click();
  await vi.waitFor(() => expect(at('#zvZdMsg').textContent).toBe('Could not save: The disk is full.'));
  refusal = '';
  // Another window ticks a resource meanwhile.
  defaults.ask.push('d2');
  at('#zvZdSave').click();
  await vi.waitFor(() => expect(at('#zvZdMsg').textContent).toContain('press Update on a zone'));
  expect(sent[1]).toEqual({ show: ['d1'], ask: ['d2'], partners: ['d1'], promptsOff: ['Risks'], promptsTeam: [] });

  // Opened again, it knows of what came since; a tick that waits to be saved stays.
  resources.push({ id: 'd3', name: 'Insurance.pdf', group: 'Other' });
  const reopen = (): void => [1, 2].forEach(() => at('#zvZdCard h2 button').click());
  reopen();
  await vi.waitFor(() => at('[value=d3][data-column=ask]').click());
  reopen();
  expect(at('[value=d3][data-column=ask]').checked).toBe(true);
});
