import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { undoEnrich } from '../../shared/enrich-undo.ts';
import type { Filled } from '../../shared/enrich.ts';

export interface Enriched {
  name: string;
  /** The company's. */
  id: string;
  filled: Filled;
}

/** What the last report shows; its buttons name their row by its place here. */
export let _zvEnrichReport: Enriched[] = [];
let summary = '';

function rowHtml({ name, filled }: Enriched, at: number): Html {
  const undo = button({ label: 'Undo', small: true, press: call('_zvEnrichUndo', element), more: { 'data-i': at } });
  const facts = Object.entries(filled).map(([field, value]) => html`<div><dt>${labelOf(field)}</dt><dd class="cut">${value}</dd></div>`);
  return html`${row({ title: name, detail: counted(facts.length, 'field'), actions: undo })}<dl class="facts">${facts}</dl>`;
}

/** Takes in what was written on which company, to be shown when the user asks. */
export function keepReport(rows: Enriched[], tally: { [field: string]: number }, done: number, failed: number): void {
  _zvEnrichReport = rows;
  const fields = Object.values(tally).reduce((sum, count) => sum + count, 0);
  summary = `${counted(fields, 'field')} filled on ${counted(done, 'company', 'companies')}${failed ? `, ${failed} failed` : ''}`;
}

/** Shows what was written, and lets each company's part be undone. */
export function _etEnrichShow(): void {
  openDialog({
    id: 'enrichReport',
    title: 'What was written',
    width: 520,
    body: html`<p class="muted">${summary}</p><div class="enrich-rows">${_zvEnrichReport.map(rowHtml)}</div>`,
    actions: button({ label: 'Done', kind: 'primary', press: call('_dialogClose', element) }),
  });
}

export function _etEnrichReport(...report: Parameters<typeof keepReport>): void {
  keepReport(...report);
  _etEnrichShow();
}

/** Empties again what an enrichment wrote on one company, but for what was changed since. */
export async function _zvEnrichUndo(pressed: HTMLButtonElement): Promise<void> {
  const undone = _zvEnrichReport[Number(pressed.dataset['i'] ?? -1)];
  if (!undone) return;
  const show = (textContent: string, disabled: boolean): void => void Object.assign(pressed, { textContent, disabled });
  show('Undoing…', true);
  const answer = await ask(undoEnrich, { companyId: undone.id, filled: undone.filled });
  if (!answer.ok) {
    show('Undo', false);
    return void showToast({ kind: 'error', title: 'Could not undo', msg: answer.error || 'undo failed' });
  }
  show('Undone', true);
  pressed.classList.add('added');
  const { cleared, kept } = answer;
  const left = kept.length ? `; ${kept.length} kept because you edited ${kept.length === 1 ? 'it' : 'them'} since` : '';
  showToast({ kind: 'success', title: 'Enrichment undone', msg: `${counted(cleared.length, 'field')} cleared on ${undone.name}${left}` });
  void on.filterCompanyList(false);
}
