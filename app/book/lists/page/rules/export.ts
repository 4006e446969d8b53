import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFloat, row } from '#core/page/kit.ts';
import { showToast, tellWhile } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { systemMark } from '#book/records/shared/sheet-files.ts';
import { exportList } from '../../shared/rule-routes.ts';

function closeMenu(): void {
  document.getElementById('lrExportMenu')?.hidePopover();
}

/** Offers the forms that a list can leave in. */
export function _lrExportMenu(press: Event, listId: string, listType: string): void {
  closeMenu();
  const file = (title: string, detail: string, format: 'xlsx' | 'csv'): unknown =>
    row({ title, detail, press: call('_lrExportFile', listId, listType, format) });
  const content = html`${file('Spreadsheet (.xlsx)', 'Every account on this list, with headers', 'xlsx')}
    ${file('CSV (.csv)', 'The same, as plain text', 'csv')}
    <hr />${row({ title: 'Shareable bundle (.json)', detail: 'For importing into another zovira', press: call('_lrExport', listId, listType) })}`;
  openFloat((press.currentTarget ?? press.target) as Element, { label: 'Export the list', content }).id = 'lrExportMenu';
}

export async function _lrExportFile(listId: string, listType: string, format: 'xlsx' | 'csv'): Promise<void> {
  closeMenu();
  const answer = await tellWhile(
    { kind: 'info', title: `Building the ${format === 'csv' ? 'CSV' : 'spreadsheet'}…` },
    ask(exportList, { listId, listType: tableName(listType), format, mark: systemMark() }),
  );
  if (!answer.ok || answer.dataB64 === undefined)
    return void showToast({ kind: 'error', title: (!answer.ok && answer.error) || 'Export failed' });
  const { count = 0, dataB64, mime = 'application/octet-stream', filename = `list.${format}` } = answer;
  if (!count)
    return void showToast({ kind: 'info', title: 'Nothing on this list yet', msg: 'Add records or set a rule that matches some.' });
  if (!(await download(filename, new Blob([Uint8Array.from(atob(dataB64), (mark) => mark.charCodeAt(0))], { type: mime })))) return;
  showToast({ kind: 'success', title: `${counted(count, 'account')} exported`, msg: filename });
}

/** The name of the file that a list's bundle is saved as. */
export function bundleName(list: string): string {
  return `${list.replace(/\s+/g, '_').replace(/[^\p{L}\p{M}\p{N}_-]/gu, '') || 'list'}_zovira-list.json`;
}

/** Hands over the list in a form that another install can take in. */
export async function _lrExport(listId: string, listType: string): Promise<void> {
  closeMenu();
  const answer = await tellWhile(
    { kind: 'info', title: 'Building list bundle…' },
    ask(exportList, { listId, listType: tableName(listType) }),
  );
  if (!answer.ok || !answer.bundle) return void showToast({ kind: 'error', title: (!answer.ok && answer.error) || 'Export failed' });
  const { bundle } = answer;
  if (!bundle.accounts.length) return void showToast({ kind: 'info', title: 'No accounts on this list to share yet' });
  if (!(await download(bundleName(bundle.name), new Blob([JSON.stringify(bundle, null, 2)], { type: 'application/json' })))) return;
  showToast({ kind: 'success', title: `Exported ${counted(bundle.accounts.length, 'account')} — share this file` });
}
