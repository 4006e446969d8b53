import { gliding } from '#core/page/gliding.ts';
import { on } from '#core/page/handlers.ts';
import { fillRows } from '#core/page/late-rows.ts';
import { rowBy } from './cache.ts';
import { detailOf, loadDetail, redrawDetail } from './detail.ts';

/** Opens a row to show all of it, or shuts it. Words that are still on their way follow. */
export function _zvNoteRowToggle(head: HTMLElement, key: string): void {
  const row = rowBy(key);
  const place = head.closest('[data-ntrow]')?.querySelector<HTMLElement>(`#${CSS.escape(`ntdet_${key}`)}`);
  if (!place || !row) return;
  if (!place.innerHTML) {
    place.innerHTML = detailOf(row).text;
    if (row._mail) void loadDetail(row).then(() => redrawDetail(row));
  }
  place.hidden = !place.hidden;
  head.ariaExpanded = String(!place.hidden);
}

const tintFor = 1200;

/** Brings a row into view, open. One that the filters hide shows alone; the filters stay as they are. */
export function _zvNoteJumpTo(id: string): void {
  const find = (): HTMLElement | null => document.querySelector<HTMLElement>(`[data-ntrow="${CSS.escape(id.replaceAll('"', ''))}"]`);
  if (!find()) fillRows(document);
  if (!find()) for (const older of document.querySelectorAll('[data-ntolder]')) on._zvNotesShowOlder(older);
  const row = find();
  if (!row) {
    on.showToast({ kind: 'info', title: 'That note is not in this view', msg: 'It may be hidden by the Yours/Team or AI filter.' });
    return;
  }
  const page = row.closest<HTMLElement>('.ed-page');
  if (page?.hidden) on._edShowPage(page.dataset['page'] ?? '');
  const fold = row.closest('.card')?.querySelector<HTMLElement>('.fold[aria-expanded=false]');
  if (fold) on._cdcFoldToggle(fold);
  row.hidden = false;
  const head = row.querySelector<HTMLElement>('[aria-expanded]');
  if (head?.ariaExpanded === 'false') head.click();
  row.scrollIntoView({ block: 'center', behavior: gliding() });
  row.classList.add('jumped');
  setTimeout(() => row.classList.remove('jumped'), tintFor);
}
