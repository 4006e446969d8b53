import { ask } from '#core/page/ask.ts';
import { changedFields, isTypedIn } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import {
  button,
  empty,
  facts,
  figure,
  onPressBeside,
  openDialog,
  progress,
  select,
  textArea,
  tryAgain,
  waitingRows,
} from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped } from '#core/page/questions.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { dealRating, extractSummary, type RatedDeal, type RatingFactor, saveSummary } from '../../shared/rating-routes.ts';
import { DEAL_SUMMARY_FIELDS, type DealSummary, type SummaryField } from '../../shared/summary-fields.ts';
import { _dealMomentumSrc, _dealMsLine } from './notes.ts';
import { _oppDealDataId, rateDeal } from './state.ts';

const overlay = 'oppDealOverlay';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
/** The summary form: its deal, and the control of each field. */
export interface SummaryForm {
  oppId: string;
  q(key: string): Control | null;
  fields: readonly SummaryField[];
}

export function _dsfScope(): SummaryForm {
  const box = document.getElementById('oppDealBox');
  return { oppId: _oppDealDataId, q: (key) => box?.querySelector<Control>(`[name="${key}"]`) ?? null, fields: DEAL_SUMMARY_FIELDS };
}

function factorLine({ label, score, known }: RatingFactor): [string, Html] {
  return [
    label,
    known
      ? html`<span class="factor">${progress(label, score / 100)}${figure(score)}</span>`
      : html`<span class="muted">Nothing on file</span>`,
  ];
}

function ratingOf({ letter, score, factors, riskPenalty, note, sg, ms }: RatedDeal): Html {
  const risk: [string, Html][] = riskPenalty ? [['Risk', figure(`−${riskPenalty}`)]] : [];
  return html`<p class="rated"><b>${letter}</b>${figure(`${score}/100`)}<span class="muted">${note}</span></p>${facts([...factors.map(factorLine), ...risk])}
    ${_dealMomentumSrc(sg)}${_dealMsLine(ms)}`;
}

function control(one: SummaryField, value: string | undefined): Html {
  const shared = { label: one.label, name: one.key, value: value ?? '', over: true };
  if (one.type === 'enum') return select({ ...shared, choices: [{ value: '', label: '—' }, ...one.options] });
  return textArea({ ...shared, rows: 3 });
}

/** Draws the rating of a deal and the form of its summary. */
export async function _oppDealRender(oppId: string): Promise<void> {
  const [rating, record] = await Promise.all([ask(dealRating, { oppId }), ask(oneRecord, { type: 'opportunity', id: oppId })]);
  const box = document.getElementById('oppDealBox');
  if (!box || oppId !== _oppDealDataId) return;
  if (!rating.ok || !record.ok)
    return void (box.innerHTML = empty({
      text: 'This deal could not be read.',
      action: tryAgain(call('_oppDealRender', oppId)),
      alert: true,
    }).text);
  const { dealSummary = {} } = record.record as Opportunity;
  box.innerHTML =
    html`${ratingOf(rating)}<div class="form summary">${DEAL_SUMMARY_FIELDS.map((one) => control(one, dealSummary[one.key]))}</div>`.text;
}

export function _oppDealClose(): void {
  document.querySelector<HTMLDialogElement>(`#${overlay}`)?.close();
}

/** Opens the rating of a deal, and what its seller knows of it. */
export async function _oppDealModal(oppId: string): Promise<void> {
  _oppDealClose();
  rateDeal(oppId);
  const dialog = openDialog({
    id: overlay,
    title: 'Deal rating',
    width: 640,
    body: html`<div id="oppDealBox" class="wide">${waitingRows({ title: 'Loading…', rows: 5 })}</div>`,
    actions: [
      button({ label: 'Pull from notes', icon: 'sparkle', press: call('_oppDealPull', element) }),
      html`<span class="grow"></span>`,
      button({ label: 'Close', press: call('_dialogClose', element) }),
      button({ label: 'Save & rescore', kind: 'primary', press: call('_oppDealSave', element) }),
    ],
    closed: () => void on._entityDetailRefresh(),
  });
  keepsTyped(dialog);
  onPressBeside(dialog, () => closeOrAsk(dialog, isTypedIn(dialog)));
  await _oppDealRender(oppId);
}

const replaced = ['risks', 'objections', 'nextSteps', 'competition', 'decisionProcess'];

/** Puts what was read into the form. What the user chose of the risk stays, as does what they wrote since `before`; nothing is emptied. */
function fill(
  { q, fields }: SummaryForm,
  before: Map<string, string | undefined>,
  extracted: { readonly [key: string]: unknown },
  why: DealSummary,
): void {
  for (const { key, type } of fields) {
    const input = q(key);
    const value = String(extracted[key] ?? '');
    if (
      !input ||
      !value ||
      input.value !== before.get(key) ||
      !(type === 'enum' || replaced.includes(key)) ||
      (key === 'riskLevel' && input.value)
    )
      continue;
    input.value = value;
    if (why[key]) input.title = why[key];
  }
}

/** Has the summary filled in from what is on file about the deal; nothing is stored yet. */
export async function _oppDealPull(pressed: HTMLButtonElement): Promise<void> {
  const form = _dsfScope();
  const before = new Map(form.fields.map(({ key }) => [key, form.q(key)?.value]));
  const label = pressed.innerHTML;
  pressed.disabled = true;
  pressed.textContent = 'Pulling…';
  const answer = await ask(extractSummary, { oppId: form.oppId });
  pressed.disabled = false;
  pressed.innerHTML = label;
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not pull from notes', msg: answer.error });
  fill(form, before, answer.extracted, answer.extracted.why);
  const { notes = 0, activities = 0, documents = 0 } = answer.counts;
  on.showToast({
    kind: 'success',
    title: 'Pulled from notes — review, then Save & rescore',
    msg: `${notes} notes · ${activities} activities · ${documents} docs`,
  });
}

export async function _oppDealSave(pressed: HTMLButtonElement): Promise<void> {
  const { oppId } = _dsfScope();
  const summary: DealSummary = Object.fromEntries(changedFields(document.getElementById('oppDealBox') ?? document));
  pressed.disabled = true;
  pressed.textContent = 'Saving…';
  const answer = await ask(saveSummary, { oppId, summary });
  pressed.disabled = false;
  pressed.textContent = 'Save & rescore';
  if (answer.ok) return _oppDealRender(oppId);
  on.showToast({ kind: 'error', title: 'Could not save the summary', msg: answer.error });
}
