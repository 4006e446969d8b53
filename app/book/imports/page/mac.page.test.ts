import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { settingsCards } from '#core/page/settings-cards.ts';
import { openFrame, serve } from '#core/page/testing.ts';

// Some of the page looks at it as soon as it is loaded.
vi.hoisted(() => Object.defineProperty(navigator, 'platform', { value: 'MacIntel' }));
openFrame();
const served = serve({
  '/api/config': {},
  '/api/sheet/resolve': { ok: true },
  'GET /api/export/stage': { ok: true, path: '/out/exports/c1/Ann.vcf' },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const toast = (): (string | undefined)[] =>
  ['.toast-title', '.toast-msg'].map((part) => document.querySelector(`#toasts > :last-child ${part}`)?.textContent);
const asked = (path: string): unknown[] => served.asked.filter((one) => one.path === path).map(({ body }) => body);
const offer = { id: 's1', name: 'Buyers.xlsx', kind: 'companies' as const, companies: 1, people: 0, newCompanies: 0, newPeople: 0 };

test('Settings has the switch for the Spotlight stubs, and turning it on writes them', async () => {
  served.answers['/api/spotlight/rebuild'] = { ok: true, companies: 1, contacts: 2, root: '/stubs' };
  served.answers['POST /api/config'] = { ok: true };
  const place = document.body.appendChild(document.createElement('div'));
  await settingsCards()
    .find(({ label }) => label.includes('Spotlight'))
    ?.open(place);
  place.querySelector('input')?.click();
  await expect.poll(() => toast()[0]).toBe('Spotlight stubs written');
  expect(asked('/api/config')).toContainEqual({ spotlightStubs: true });
  place.remove();
});

test('a sheet is offered once in a window; closing the offer settles it, taking it does not', async () => {
  on.onEvent({ type: 'sheet_offered', offer });
  on._zvSheetOffer(offer);
  expect(document.querySelectorAll('#zvSheet-s1')).toHaveLength(1);
  expect(toast()).toEqual([
    '📊 Buyers.xlsx looks like a list',
    '1 company · all already in zovira. Import with the columns already mapped?',
  ]);
  document.querySelector<HTMLElement>('#zvSheet-s1 .acts button')?.click();
  await vi.waitFor(() => expect(toast()).toEqual(['Could not open the file', 'not here']));
  expect(asked('/api/sheet/resolve')).toEqual([]);
  on._zvSheetOffer({ ...offer, id: 's2', kind: 'both', companies: 9, people: 12, newPeople: 3, newCompanies: 2, sample: ['Acme', 'Bolt'] });
  expect(toast()[1]).toContain('12 people at 9 companies (Acme, Bolt…) · 3 new people, 2 new companies.');
  document.querySelector<HTMLElement>('#zvSheet-s2 [aria-label=Close]')?.click();
  await vi.waitFor(() => expect(asked('/api/sheet/resolve')).toEqual([{ id: 's2', status: 'dismissed' }]));
});

test('the offered sheet goes into the import as if the user had picked it', async () => {
  served.answers['/api/sheet/file'] = {};
  await on._zvSheetImportOpen('s1');
  expect([on._activePanel, on._uploadFile?.name, on._uploadEntity, on._zvSheetCur]).toEqual(['upload', 'list.xlsx', 'contact', 's1']);
});

test('an account goes to Contacts with its people only when the user says so', async () => {
  served.answers['/api/company-contacts'] = { links: [{}, {}] };
  served.answers['/api/export/contacts-app'] = { ok: true, created: 1, updated: 0, failed: 1, error: 'locked' };
  const write = async (answer: string): Promise<unknown> => {
    const written = on._zvToContactsApp('company', 'o1', 'Acme');
    await vi.waitFor(() => expect(document.getElementById('confirmMsg2')?.textContent).toBe('Also add its 2 people as contacts under it?'));
    document.querySelector<HTMLDialogElement>('#confirmModal')?.close(answer);
    await written;
    return asked('/api/export/contacts-app').at(-1);
  };
  expect(await write('ok')).toEqual({ type: 'company', id: 'o1', people: true });
  expect(toast()).toEqual(['In Contacts', 'Acme — 1 created, 1 failed (locked)']);
  expect(await write('')).toEqual({ type: 'company', id: 'o1', people: false });
  served.answers['/api/export/contacts-app'] = { ok: false, error: '' };
  await on._zvToContactsApp('contact', 'c1', 'Ann');
  expect(toast()[1]).toMatch(/^Contacts did not answer/);
});

test('a chip hands out the staged file in the shell; before it is staged, a download', async () => {
  const chip = document.createElement('button');
  on._zvExportChip(chip, { type: 'contact', id: 'c 1' });
  const handed = vi.fn();
  vi.stubGlobal('zvDragFile', handed);
  const drag = (): DragEvent => {
    const event = new DragEvent('dragstart', { cancelable: true, dataTransfer: new DataTransfer() });
    chip.dispatchEvent(event);
    return event;
  };
  expect(drag().defaultPrevented).toBe(false);
  chip.dispatchEvent(new PointerEvent('pointerenter'));
  await vi.waitFor(() => expect(drag().defaultPrevented).toBe(true));
  expect(handed).toHaveBeenCalledWith('/out/exports/c1/Ann.vcf');
});
