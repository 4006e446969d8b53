import { expect, test, vi } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { openDialog } from '#core/page/kit.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const row = { row: 2, name: 'Harlow', web: '', status: 'known', account: 'Harlow', accountId: 'Comp-1', changes: 0 };
const preview = { ok: true, sheet: 0, sheets: [''], columns: [], rows: [row], counts: { known: 1, nearMatched: 0, new: 0 } };
serve({ '/api/documents/d1/accounts-preview': preview, '/api/documents/d1/roster': { ok: true, people: [] } });
const sheets = await import('./accounts.ts');

test('an account that is opened from a sheet is not hidden behind it', async () => {
  openFrame();
  const _edGoRecordFor = vi.fn();
  expose({ ...sheets, _edGoRecordFor });
  const sheet = openDialog({ id: 'zvTlDoc', title: 'Fair.csv', body: html`` });
  await sheets._zvRosterLoad('d1');
  const [open] = [...document.querySelectorAll<HTMLButtonElement>('#zvRosterRows button')].filter(({ title }) => title === 'Open Harlow');
  open!.click();
  await vi.waitFor(() => expect(_edGoRecordFor).toHaveBeenCalledWith('company', 'Comp-1', 'Harlow'));
  expect([sheet.open, document.querySelector('dialog[open]')]).toEqual([false, null]);
});
