// The open pipeline: the forecast against its targets, and the quarterly review deal by deal.
import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, figure, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { isMetric, metrics } from '../shared/reps.ts';
import {
  applyQbr,
  draftQbr,
  forecast,
  printQbr,
  qbr,
  type Drafted,
  type ForecastAnswer,
  type ForecastRep,
  type QbrAnswer,
  type QbrRow,
  type StageRow,
} from '../shared/routes.ts';
import { _tdDealGrades, clearDeals, dealEnd, reportPlace } from './deals.ts';
import { account } from './read.ts';
import { _tdMoney, _tdTab } from './state.ts';

/** The review has a choice of rep of its own. */
export let _tdQbrRep = '';
export let _tdQbrData: QbrAnswer | null = null;
const drafts = new Map<string, Drafted>();
/** The deals whose blanks an AI fills right now. */
const drafting = new Set<string>();
export let _tdFc: ForecastAnswer | null = null;
export const dropForecast = (): void => void (_tdFc = null);
/** What was read before the page was last opened; it shows until it is read again. */
let [isReviewOld, isForecastOld] = [false, false];
export const renewPipeline = (): void => void ([isReviewOld, isForecastOld] = [true, true]);

const body = 'tdTab';
const tell = (kind: 'success' | 'error' | 'info', title: string, msg?: string): void => void on.showToast({ kind, title, msg });

const labels: { readonly [key: string]: string } = {
  nextSteps: 'Next step',
  risks: 'Risks',
  champion: 'Champion',
  decisionProcess: 'Decision',
};

function qbrRow(row: QbrRow): Html {
  const { oppId, companyId, company, name, rep, stage, amount, closeDate } = row;
  const { grade, report } = dealEnd({ oppId, companyId, company });
  const fields = Object.keys(labels).map((key) => {
    const said = row[key as keyof QbrRow];
    return html`<div><dt>${labels[key]}</dt><dd class="${said ? '' : 'muted'}">${said || '—'}</dd></div>`;
  });
  const isBlank = Object.keys(labels).some((key) => !row[key as keyof QbrRow]);
  return html`<article class="td-deal"><header>${grade}<button type="button" class="td-open strong" onclick="${call('_openEntityPage', 'opportunity', oppId)}">${name || 'Deal'}</button>
      <span class="cut">${account(company, companyId)}</span><span class="grow"></span><span class="muted cut">${stage}${rep && ` · ${rep}`}</span>${figure(nearDay(closeDate), closeDate < _zvTodayLocal() ? 'late' : 'muted')}<b class="num">${_tdMoney(amount)}</b></header>
    <dl class="td-fields">${fields}</dl>
    <div class="acts">${isBlank && button({ label: 'Draft the blanks', icon: 'sparkle', small: true, press: call('_tdQbrDraft', oppId) })}${report}</div>
    <div id="tdDraft_${oppId}">${draftBox(oppId)}</div></article>`;
}

/** What was drafted for a deal and is not saved yet. */
function draftBox(oppId: string): Html | '' {
  if (drafting.has(oppId)) return html`<p class="muted">Reading what is filed on this deal…</p>`;
  const drafted = drafts.get(oppId);
  if (!drafted) return '';
  return html`<div class="td-draft"><h4>Drafted from this deal’s notes — not saved</h4>
      ${Object.entries(drafted).map(([key, said]) => html`<p><b>${labels[key] ?? key}</b> ${said}</p>`)}
      <div class="acts">${button({ label: 'Save to the deal', kind: 'line', press: call('_tdQbrApply', oppId) })}${button({ label: 'Discard', press: call('_tdQbrDiscard', oppId) })}</div></div>`;
}

export function _tdQbrHtml(): Html {
  if (!_tdQbrData) return empty({ text: 'The open deals could not be read.', action: tryAgain(call('_tdQbrLoad', true)), alert: true });
  const { rows, summary, reps } = _tdQbrData;
  const { elsewhere = 0 } = summary;
  clearDeals();
  // Whose last open deal has just been closed stays on offer: there is no other way back to all.
  const names = [...new Set([...reps, _tdQbrRep])].filter(Boolean);
  const choice =
    names.length > 1 &&
    select({
      label: 'Rep',
      bare: true,
      value: _tdQbrRep,
      choices: [{ value: '', label: 'All reps' }, ...names.map((name) => ({ value: name, label: name }))],
      change: call('_tdQbrSetRep', value),
    });
  const figures = `${counted(summary.deals, 'open deal')} · ${_tdMoney(summary.amount)} · ${_tdMoney(summary.weighted)} weighted${summary.blank ? ` · ${summary.blank} without a next step` : ''}`;
  return html`<div class="tools">${choice}<span class="muted">${figures}</span><span class="grow"></span>${button({ label: 'PDF', icon: 'download', press: call('_tdQbrPdf') })}</div>
    ${reportPlace(`qbr ${_tdQbrRep}`)}${rows.length ? rows.map(qbrRow) : empty({ text: 'No deal is open.' })}
    ${rows.length < summary.deals && html`<p class="muted">These are the ${rows.length} largest.</p>`}
    ${elsewhere > 0 && html`<p class="muted">The forecast counts ${counted(elsewhere, 'more open deal')} of colleagues, not on file here.</p>`}`;
}

export async function _tdQbrLoad(force = false): Promise<void> {
  if (!_tdQbrData || force || isReviewOld) {
    const waiting = waitingRows({ title: 'Reading the open deals…', rows: 6, marks: false });
    if (_tdTab === 'qbr') drawInto(body, _tdQbrData && !force ? _tdQbrHtml() : waiting);
    const rep = _tdQbrRep;
    const answer = await ask(qbr, { rep });
    // Somebody else is looked at by now.
    if (rep !== _tdQbrRep) return;
    _tdQbrData = answer.ok ? answer : null;
    isReviewOld = false;
  }
  if (_tdTab !== 'qbr') return;
  drawInto(body, _tdQbrHtml());
  await _tdDealGrades();
}
export function _tdQbrSetRep(rep: string): Promise<void> {
  _tdQbrRep = rep;
  return _tdQbrLoad(true);
}

/** Nothing is written until somebody saves it. */
export async function _tdQbrDraft(oppId: string): Promise<void> {
  if (drafting.has(oppId)) return;
  const place = `tdDraft_${oppId}`;
  drafting.add(oppId);
  drawInto(place, draftBox(oppId));
  const answer = await ask(draftQbr, { oppId });
  drafting.delete(oppId);
  if (!answer.ok)
    return drawInto(
      place,
      html`<p class="late" role="alert">Could not draft${answer.error && ` — ${answer.error.replace(/\.$/, '')}`}.</p>`,
    );
  const { drafted, note } = answer;
  if (!Object.keys(drafted).length)
    return drawInto(place, html`<p class="muted">${note || 'Nothing on this deal supports filling those in'} — they stay blank.</p>`);
  drafts.set(oppId, drafted);
  drawInto(place, draftBox(oppId));
}
/** The list stays meanwhile, so that nobody loses their place in it. */
function readReviewAgain(): Promise<void> {
  isReviewOld = true;
  return _tdQbrLoad();
}

export function _tdQbrDiscard(oppId: string): Promise<void> {
  drafts.delete(oppId);
  return readReviewAgain();
}

export async function _tdQbrApply(oppId: string): Promise<void> {
  const fields = drafts.get(oppId);
  if (!fields) return;
  // A second press has nothing left to save.
  drafts.delete(oppId);
  const answer = await ask(applyQbr, { oppId, fields });
  if (!answer.ok) {
    drafts.set(oppId, fields);
    return tell('error', 'Could not save', answer.error);
  }
  const { wrote, refused } = answer;
  tell(
    'success',
    'Saved to the deal',
    `${counted(wrote.length, 'field')} filled in${refused.length ? ` — ${refused.length} left alone, already written by hand` : ''}`,
  );
  await readReviewAgain();
}

/** Prints what is on the screen, and not a second look at it. */
export async function _tdQbrPdf(): Promise<void> {
  if (!_tdQbrData?.rows.length) return tell('info', 'Nothing to print');
  const { rows, summary } = _tdQbrData;
  on.showToast({ id: 'tdQbrPdf', kind: 'loading', title: 'Building the PDF…', persistent: true });
  try {
    const response = await fetch(printQbr.path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ rows, summary, rep: _tdQbrRep }),
    });
    if (!response.ok) throw new Error('the server could not render it');
    const saved = await download(`QBR ${_tdQbrRep || 'open deals'} ${_zvTodayLocal()}.pdf`, await response.blob());
    on.dismissToast('tdQbrPdf');
    if (saved) tell('success', 'PDF ready', 'Saved to your downloads.');
  } catch (error) {
    on.dismissToast('tdQbrPdf');
    tell('error', 'Could not build the PDF', (error as Error).message);
  }
}

function stageRow({ stage, count, weight, amount, weighted }: StageRow, at: number, { length }: { length: number }, most: number): Html {
  const width = Math.max(1.5, (amount / most) * 100);
  const strength = Math.round(40 + (60 * (at + 1)) / length);
  return html`<div class="td-stage"><div><span class="strong">${stage}</span><span class="muted">${counted(count, 'deal')} · ${weight}%</span><span class="grow"></span>
      ${figure(_tdMoney(amount), 'muted')}<b class="num">${_tdMoney(weighted)}</b></div><i style="width:${width}%;--strength:${strength}%"></i></div>`;
}

const sum = (given: readonly number[]): number => given.reduce((total, each) => total + each, 0);

/** What a table of a year needs to know; `quarter` is the one that runs, where the year does. */
type OfYear = Pick<ForecastAnswer, 'metric' | 'reps'> & { quarter?: number };

function repRow({ name, synced, targets, actual, weighted }: ForecastRep, { metric, quarter }: OfYear): Html {
  const show = (amount: number): string => (!amount ? '—' : metric === 'revenue' ? _tdMoney(amount) : String(Math.round(amount)));
  const [reached, target] = [sum(actual), sum(targets)];
  const cells = targets.map((goal, at) => {
    const isMet = goal > 0 && (actual[at] ?? 0) >= goal;
    return html`<td class="r"><span class="num ${isMet && 'td-good'}">${show(actual[at] ?? 0)}</span> <span class="num muted">/ ${show(goal)}</span></td>`;
  });
  const expected = metric === 'revenue' && quarter !== undefined && (actual[quarter] ?? 0) + (weighted[quarter] ?? 0);
  return html`<tr><td>${name}${!synced && html` <span class="pill muted" title="No synced activity yet — the target counts toward the team number regardless">not synced</span>`}</td>${cells}
    <td class="r"><b class="num">${show(reached)}</b> <span class="num muted">/ ${show(target)}</span></td><td class="r num">${expected === false ? '' : show(expected)}</td></tr>`;
}

function targetsTable(year: OfYear): Html {
  const { reps, metric, quarter } = year;
  const total: ForecastRep = { name: 'Team', synced: true, targets: [], actual: [], weighted: [] };
  for (const field of ['targets', 'actual', 'weighted'] as const)
    total[field] = [0, 1, 2, 3].map((at) => sum(reps.map((rep) => rep[field][at] ?? 0)));
  const heads = [0, 1, 2, 3].map((at) => html`<th class="r">Q${at + 1}${at === quarter && ' · now'}</th>`);
  const expected = metric === 'revenue' && quarter !== undefined && `Q${quarter + 1} expected`;
  return html`<div class="et td-table"><table><thead><tr><th>Rep</th>${heads}<th class="r">Year</th><th class="r">${expected}</th></tr></thead>
    <tbody>${[...reps, total].map((rep) => repRow(rep, year))}</tbody></table></div>`;
}

export function _tdForecastHtml(): Html {
  if (!_tdFc) return empty({ text: 'The pipeline could not be read.', action: tryAgain(call('_tdForecastLoad', true)), alert: true });
  const { stages, reps, fy, metric, before } = _tdFc;
  const against = `${isMetric(metric) ? metrics[metric] : 'Revenue'} against targets, fiscal`;
  const most = Math.max(1, ...stages.map(({ amount }) => amount));
  const weightedAll = _tdMoney(sum(stages.map(({ weighted }) => weighted)));
  return html`${card({
    title: 'Open pipeline by stage',
    actions: html`<span class="muted">${weightedAll} weighted</span>`,
    body: stages.length ? stages.map((stage, at) => stageRow(stage, at, stages, most)) : empty({ text: 'No deal is open.' }),
  })}
    ${card({
      title: `${against} ${fy}`,
      actions: button({ label: 'Set targets', icon: 'target', small: true, press: call('_tdTargetsOpen') }),
      body: reps.length
        ? targetsTable(_tdFc)
        : empty({
            text: 'Nobody is on the team yet.',
            action: button({ label: 'Build the team', small: true, press: call('_tdRosterOpen') }),
          }),
    })}
    ${before && card({ title: `${against} ${before.fy}`, body: targetsTable({ metric, reps: before.reps }) })}`;
}

export async function _tdForecastLoad(force = false): Promise<void> {
  if (!_tdFc || force || isForecastOld) {
    const waiting = waitingRows({ title: 'Reading the pipeline…', rows: 6, marks: false });
    // It is also read after the targets were set from another tab, which stays.
    if (_tdTab === 'forecast') drawInto(body, _tdFc && !force ? _tdForecastHtml() : waiting);
    const answer = await ask(forecast, {});
    _tdFc = answer.ok ? answer : null;
    isForecastOld = false;
  }
  if (_tdTab === 'forecast') drawInto(body, _tdForecastHtml());
}
