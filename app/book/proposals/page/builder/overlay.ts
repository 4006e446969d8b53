/** The builder of a quote. Every figure in it comes from the server, so what the seller sees is what the buyer gets. */
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog } from '#core/page/kit.ts';
import { keepsTyped, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { updateDeal } from '#book/deals/shared/deal-routes.ts';
import { proposalSheet, switches } from '../../shared/proposal.ts';
import { termOf } from '../../shared/totals.ts';
import { keepCaret, offerZones, openEditor } from './hand-over.ts';
import { _ppPaintRows, newLine } from './lines.ts';
import { _ppPreview, cancelPreview } from './preview.ts';
import { _PP, type Builder, contentOf, setBuilder, tell } from './state.ts';
import { _ppVersionsHtml } from './versions.ts';

type Switch = keyof typeof switches;
const overlay = (): HTMLDialogElement | null => document.querySelector('#ppOverlay');

function _ppChrome({ opts, data }: Builder): Html {
  const boxes = Object.entries(switches).map(([name, label]) =>
    checkbox({ label, name, checked: opts[name as Switch] !== false, change: call('_ppOptChange', element) }),
  );
  const heads = ['Item', 'Tier', 'Qty', 'Unit price', 'Disc. %', 'When'].map((head) => html`<span>${head}</span>`);
  return html`<div class="quote-edit">
      <div id="ppVerWrap">${_ppVersionsHtml()}</div>
      <div class="form">${field({ label: 'Title', over: true, value: opts.title, input: call('_ppTitle', value), more: { placeholder: 'Pricing' } })}
        ${field({ label: 'The deal’s term in months', over: true, type: 'number', value: data.opportunity.termMonths || '', change: call('_ppTerm', value), more: { id: 'ppTerm', min: 0 } })}</div>
      <div class="quote-line quote-heads" aria-hidden="true">${heads}</div><div id="ppRows"></div>
      <p class="card-foot">${button({ label: 'Add a line', icon: 'plus', small: true, press: call('_ppAddRow') })}</p>
      <p class="quote-switches"><span class="muted">Show</span>${boxes}</p>
    </div>
    <div class="quote-preview"><iframe id="ppFrame" title="The quote as the buyer gets it" sandbox=""></iframe><p id="ppTotals" role="status"></p><ul id="ppWarn" class="soon"></ul></div>`;
}

function footer(): Html {
  const tip =
    'Save this version and open a new email to the main person on the deal with the quote in it. Nothing is sent until you press Send.';
  const last = openEditor() ? { label: 'Save & insert' } : { label: 'Save & email it', title: tip };
  return html`${button({ label: 'Close', press: call('_ppLeave') })}${button({ label: 'Present', press: call('_zvPpPresent'), more: { id: 'ppPresent' } })}
    <span class="grow"><span id="ppMsg" role="status"></span></span>
    ${button({ label: 'Copy', press: call('_ppCopy') })}${button({ label: 'PDF', press: call('_ppPdf', false) })}${button({ label: 'Save to Files', press: call('_ppPdf', true) })}
    ${button({ label: 'Save as new', press: call('_ppSave', true) })}${button({ label: 'Save', kind: 'line', press: call('_ppSave') })}
    ${button({ label: last.label, kind: 'primary', press: call('_ppInsert'), more: { id: 'ppInsert', title: last.title } })}`;
}

let openings = 0;

/** Opens a deal's quote on a version, else on its newest. A first quote begins with a line for each product of the deal. */
export async function openBuilder(oppId: string, version?: number): Promise<void> {
  const opening = ++openings;
  const data = await ask(proposalSheet, { oppId, ...(version && { version }) });
  if (opening !== openings) return;
  if (!data.ok) return void showToast({ kind: 'error', title: 'The quote could not be opened', msg: data.error });
  _ppClose();
  keepCaret();
  const own = data.products.filter(({ onDeal }) => onDeal);
  const { v = 0, at, used = false, opts = {}, lines = own.length ? own.map(newLine) : [newLine()] } = data.latest ?? {};
  const builder: Builder = {
    oppId,
    data,
    version: v,
    at,
    used,
    lines,
    opts,
    html: '',
    _tierAdd: -1,
    saved: contentOf({ lines, opts }),
    isBusy: false,
  };
  setBuilder(builder);
  const closed = (): void => void (builder === _PP && _ppClose());
  const dialog = openDialog({
    id: 'ppOverlay',
    title: `Quote — ${data.opportunity.name}`,
    body: _ppChrome(builder),
    actions: footer(),
    closed,
  });
  dialog.addEventListener('keydown', (press) => {
    if (press.key !== 'Escape' || !dialog.matches('.zvPpPresent')) return;
    press.preventDefault();
    _zvPpPresent(false);
  });
  keepsTyped(dialog, hasEdits);
  _ppPaintRows();
  document.getElementById(lines[0]?.name ? 'pp-unitPrice-0' : 'pp-name-0')?.focus();
  _ppPreview();
  void offerZones();
}

export function _ppClose(): void {
  const dialog = overlay();
  setBuilder(null);
  cancelPreview();
  dialog?.removeAttribute('id');
  dialog?.close();
}

function hasEdits(): boolean {
  return _PP !== null && contentOf(_PP) !== _PP.saved;
}

async function mayDropEdits(): Promise<boolean> {
  return !hasEdits() || showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard');
}

export async function _ppLeave(): Promise<void> {
  if (await mayDropEdits()) _ppClose();
}

export async function _ppOpenVersion(version: string): Promise<void> {
  if (!(await mayDropEdits())) return drawInto('ppVerWrap', _ppVersionsHtml());
  if (_PP) await openBuilder(_PP.oppId, Number(version));
}

export function _ppOptChange({ name, checked }: HTMLInputElement): void {
  if (_PP) _PP.opts[name as Switch] = checked;
  _ppPreview();
}

export function _ppTitle(title: string): void {
  if (_PP) _PP.opts.title = title;
  _ppPreview();
}

/** The term is the deal's own, and is saved at once. */
export async function _ppTerm(typed: string): Promise<void> {
  const builder = _PP;
  if (!builder) return;
  const termMonths = termOf({ termMonths: Number(typed) });
  const answer = await ask(updateDeal, { action: 'update', oppId: builder.oppId, updates: { termMonths } });
  if (!answer.ok) return tell(answer.error, 'late');
  builder.data.opportunity.termMonths = termMonths;
  _ppPaintRows();
  _ppPreview();
}

/** Shows the document alone, for a buyer who looks at the screen. Gives whether that is so now. */
export function _zvPpPresent(wanted?: boolean): boolean {
  const isOn = overlay()?.classList.toggle('zvPpPresent', wanted) ?? false;
  document.getElementById('ppPresent')?.replaceChildren(isOn ? 'Exit presenting' : 'Present');
  return isOn;
}
