import { expect, onTestFinished, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const member = (name: string, email: string, status = 'active'): object => ({ name, email, status, admin: false });
const members = {
  inst_self: member('Ann', 'ann@quill.example'),
  inst_lost: member('Ben', 'Ben@quill.example'),
  inst_gone: member('Cy', 'cy@quill.example', 'inactive'),
  inst_new: member('', 'ben@quill.example'),
};
const lost = { installId: 'inst_lost', name: 'Ben', email: 'ben@quill.example', by: 'Ann', at: 1, erasedAt: 0, handTo: '', restoredAt: 0 };
const { answers, asked } = serve({
  '/api/config': {},
  '/api/org/admin/lost': { ok: true, lost: [lost] },
  'POST /api/org/admin/lost-computer': { ok: false, error: 'Only an administrator can do that.' },
});
openFrame();
const { expose, on } = await import('#core/page/handlers.ts');
await import('../second-half.ts');
// What the organization's page has read.
expose({ _orgAdminData: { org: { members } }, _orgAdminLoad: () => {}, _orgRenderTeam: () => {} });
const marks = (): unknown[] => asked.filter(({ path }) => path.endsWith('/lost-computer')).map(({ body }) => body);

test('a refused mark leaves the question open; whoever has the same address is offered first, and nobody inactive', async () => {
  on._ldOpen('inst_lost', 'Ben');
  const dialog = document.querySelector<HTMLDialogElement>('#ldDlg')!;
  expect([...dialog.querySelectorAll('option')].slice(1).map(({ textContent }) => textContent)).toEqual([
    'ben@quill.example  (same email — likely the new computer)',
    'Ann · ann@quill.example',
  ]);
  dialog.querySelector('select')!.value = 'inst_new';
  const go = [...dialog.querySelectorAll('button')].at(-1)!;
  go.click();
  expect([go.disabled, go.textContent]).toEqual([true, 'Marking…']);
  await expect.poll(() => go.disabled).toBe(false);
  expect([dialog.open, go.textContent?.trim()]).toEqual([true, 'Mark lost and erase']);
  expect(marks()).toEqual([{ installId: 'inst_lost', handTo: 'inst_new' }]);

  answers['POST /api/org/admin/lost-computer'] = { ok: true };
  go.click();
  await expect.poll(() => dialog.open).toBe(false);
});

test('a new computer is named later in the list, which sends nothing while none is chosen', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="ldLostMount"></div>');
  await on._ldRenderLost();
  const set = (): HTMLButtonElement => document.querySelector<HTMLButtonElement>('#ldLostMount .field button')!;
  const before = marks().length;
  set().click();
  document.querySelector<HTMLSelectElement>('#ldTo_inst_lost')!.value = 'inst_new';
  set().click();
  await expect.poll(() => marks().slice(before)).toEqual([{ installId: 'inst_lost', handTo: 'inst_new' }]);
});

test('an erased computer names who asked for it, and keeps nothing in its window', async () => {
  const { showErased } = await import('./erased.ts');
  const { setItem } = Storage.prototype;
  onTestFinished(() => void (Storage.prototype.setItem = setItem));
  localStorage.setItem('draft', 'Marsvik');
  const wiped = { at: '', rows: 1200, files: 3, revoked: 0, oldId: '', nonce: '', acked: true, by: '', org: '' };
  const said = (more: object): string => {
    document.getElementById('ldErased')?.remove();
    showErased({ ...wiped, why: 'lost', ...more });
    return document.getElementById('ldErased')?.textContent ?? '';
  };
  expect(said({})).toContain('Your organization marked this computer lost.');
  expect(said({ org: 'Quill', why: 'offboard' })).toContain('Quill deactivated this seat.');
  expect(said({ by: '<b>Ann', org: 'Quill' })).toContain('<b>Ann at Quill marked');
  localStorage.setItem('recent', 'Marsvik');
  expect(localStorage).toHaveLength(0);
});
