/** Receipts: their rows, the form under a row, the mail or file behind one, and uploads. */
import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, empty, field, figure, pill } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { request } from '#core/shared/route.ts';
import { _zvTodayLocal, localDayOf } from '#book/records/shared/calendar-day.ts';
import { dollars } from '../../shared/money.ts';
import { onOtherSide } from '../other-side.ts';
import { listReceipts, receiptFile, updateReceipt, uploadReceipt, type Receipt } from '../../shared/receipt.ts';

/** The receipts that were loaded, by their ids. */
export const _rcptCache: Record<string, Receipt> = {};

const dayOf = ({ date, at }: Receipt): string => localDayOf(date || at || '');

export function receiptLine(receipt: Receipt, press: Call = call('_rcptOpen', receipt.id)): Html {
  const { payee = '', notes, source, amount, asked = '', docId } = receipt;
  return html`<button${attributes({ type: 'button', class: 'life-receipt', onclick: press })}>
    ${figure(dayOf(receipt), 'muted')}<b class="cut grow">${payee}</b>${notes && html`<span title="${notes}">📝</span>`}${pill(source === 'upload' || docId ? 'FILE' : 'EMAIL', 'muted')}${figure(dollars(amount) || asked)}
  </button>`;
}

export async function receiptsTab(): Promise<Html> {
  const answer = await ask(listReceipts, { mode: on._zvUiMode() });
  if (!answer.ok) throw new Error(answer.error);
  for (const receipt of answer.receipts) _rcptCache[receipt.id] = receipt;
  const payee = field({ label: 'Place', bare: true, more: { id: 'rcptUpPayee', placeholder: 'Place (else the file’s name)' } });
  const rows = answer.receipts.map(
    (receipt) => html`${receiptLine(receipt, call('_rcptToggle', receipt.id))}<div id="rcptEd_${receipt.id}" hidden></div>`,
  );
  const none = answer.elsewhere ? onOtherSide() : empty({ text: 'No receipts yet — they come from your mail, or upload one.' });
  return html`<div class="row life-upload">${payee}${button({ label: '↑ Upload receipt', small: true, press: call('_rcptUploadPick', '', '') })}</div>
    ${rows.length ? rows : none}`;
}

const editorOf = (id: string): HTMLElement | null => document.getElementById(`rcptEd_${id}`);

const typedIn = new Map<string, Element>();

/** Holds on to the forms in which something was typed, while the page is drawn anew or shows another tab. */
export function keepTyped(body: Element): void {
  for (const form of body.querySelectorAll('[id^=rcptEd_]:not([hidden])')) if ([...changedFields(form)].length) typedIn.set(form.id, form);
}
export function giveBackTyped(body: Element): void {
  for (const [id, form] of typedIn) {
    const slot = body.querySelector(`#${CSS.escape(id)}`);
    slot?.replaceWith(form);
    if (slot) typedIn.delete(id);
  }
}

export function _rcptToggle(id: string): void {
  const slot = editorOf(id);
  if (!slot) return;
  slot.hidden = !slot.hidden;
  if (slot.hidden) return slot.replaceChildren();
  const { payee, amount, asked, notes, ...rest } = _rcptCache[id] ?? { id };
  const input = (name: string, placeholder: string, value: unknown): Html =>
    field({ label: placeholder, bare: true, name, value: String(value ?? ''), more: { placeholder } });
  slot.innerHTML = html`<div class="row life-edit">
    ${input('payee', 'Place', payee)}${input('amount', 'Amount', amount || asked)}${input('date', 'YYYY-MM-DD', dayOf(rest))}${input('notes', 'Notes…', notes)}
    ${button({ label: 'Save', small: true, kind: 'primary', press: call('_rcptSave', id) })}${button({ label: 'View source', small: true, press: call('_rcptOpen', id) })}
  </div>`.text;
  slot.querySelector('input')?.focus();
}

/** Where receipts show: the open record's card and sum, and the Bills page. */
async function redraw(): Promise<void> {
  if (on._entityDetailState) await on._entityDetailRefresh();
  await on._billsRenderPage();
}

export async function _rcptSave(id: string): Promise<void> {
  const form = editorOf(id);
  if (!form) return;
  const answer = await ask(updateReceipt, { id, ...Object.fromEntries(changedFields(form)) });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Save failed', msg: answer.error || 'save failed' });
  showToast({ kind: 'success', title: 'Saved' });
  _rcptToggle(id);
  await redraw();
}

/** Opens the mail that a receipt came with, else its file. */
export async function _rcptOpen(id: string): Promise<void> {
  if (!_rcptCache[id]) {
    const answer = await ask(listReceipts, {});
    const found = answer.ok && answer.receipts.find((receipt) => receipt.id === id);
    if (!found) return;
    _rcptCache[id] = found;
  }
  const { emailId, filePath } = _rcptCache[id];
  if (emailId) await on._inboxShowMessage(emailId);
  else if (filePath) window.open(request(receiptFile, { id }).path, '_blank', 'noopener');
}

function dataAddress(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener('load', () => resolve(String(reader.result)));
    reader.addEventListener('error', () => reject(reader.error));
    reader.readAsDataURL(file);
  });
}

async function upload(file: File, companyId: string, defaultPayee: string): Promise<void> {
  const typed = document.querySelector<HTMLInputElement>('#rcptUpPayee')?.value.trim();
  const payee = defaultPayee || typed || file.name.replace(/\.[^.]*$/, '');
  const data = await dataAddress(file).catch(() => '');
  const sent = { companyId, payee, name: file.name, mime: file.type, date: _zvTodayLocal(), data };
  const answer = await ask(uploadReceipt, sent);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Upload failed', msg: answer.error || 'upload failed' });
  showToast({ kind: 'success', title: 'Receipt saved', msg: answer.receipt.filePath });
  await redraw();
}

const pickerId = 'rcptPicker';

export function _rcptUploadPick(companyId: string, defaultPayee: string): void {
  document.getElementById(pickerId)?.remove();
  const picker = Object.assign(document.createElement('input'), {
    id: pickerId,
    type: 'file',
    accept: 'image/*,application/pdf',
    hidden: true,
  });
  picker.addEventListener('change', async () => {
    const [file] = picker.files ?? [];
    if (file) await upload(file, companyId, defaultPayee);
    picker.remove();
  });
  document.body.append(picker);
  picker.click();
}
