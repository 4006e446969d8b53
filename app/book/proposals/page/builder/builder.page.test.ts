import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const tiers = [{ name: 'Watched', unit: 'a room' }, { name: 'Alone', unit: 'a site' }, { name: 'Plain' }];
const sheet = {
  ok: true,
  opportunity: { id: 'd1', name: 'Ice house', companyId: '', amount: 0, termMonths: 12 },
  products: [{ id: 'p1', name: 'Logger', tiers, onDeal: true }],
  versions: [],
};
serve({
  '/api/opportunity/proposal': sheet,
  'POST /api/opportunity/proposal': { ok: true, version: 1, at: '2026-12-30', used: false, html: '' },
});
await import('../second-half.ts');
await import('./overlay.ts');

test('the unit of a line goes along with its tier, unless the seller typed another', async () => {
  openFrame();
  await on._ppOpen('d1');
  const unitAfter = (tier: string): string => {
    on._zvPpTierPick(0, tier);
    return document.querySelector<HTMLInputElement>('#pp-unit-0')!.value;
  };
  expect(['Watched', 'Alone', 'Plain', 'Alone'].map(unitAfter)).toEqual(['a room', 'a site', '', 'a site']);
  on._ppRow(0, 'unit', 'a truck');
  expect(unitAfter('Watched')).toBe('a truck');
});

test('a line that was taken out of a quote comes back with its price', async () => {
  openFrame();
  await on._ppOpen('d1');
  on._ppRow(0, 'unitPrice', '99');
  on._ppDelRow(0);
  expect(document.querySelector('#pp-name-0')).toBeNull();
  [...document.querySelectorAll<HTMLElement>('#toasts button')].find(({ textContent }) => textContent === 'Undo')?.click();
  expect(document.querySelector<HTMLInputElement>('#pp-unitPrice-0')?.value).toBe('99');
});

test('a quote that was saved can be handed over while the page behind still reads it again', async () => {
  const shown = Promise.withResolvers<void>();
  expose({ loadEntity: () => shown.promise });
  void on._ppSave();
  const words = (): string | undefined => document.getElementById('ppMsg')?.textContent;
  await vi.waitFor(() => expect(words()).toBe('Saved as v1.'));
  void on._ppSave();
  expect(words()).toBe('Saving…');
  shown.resolve();
});

test('the caret of the mail that is being written is kept before the builder takes it', async () => {
  const editor = document.createElement('div');
  Object.assign(editor, { id: 'inbCmpBody2', contentEditable: 'true', textContent: 'Here it is:' });
  document.body.append(editor);
  const kept: (string | null | undefined)[] = [];
  expose({ _evtTargetRte: '', _evtSaveCaret: () => void kept.push(getSelection()?.anchorNode?.textContent) });
  getSelection()?.collapse(editor.firstChild, 5);
  await on._ppOpen('d1');
  expect(kept).toEqual(['Here it is:']);
  editor.remove();
});
