// The Activity tab: one category of the team's work, with its charts, its rows and what an AI makes of them.
import { ask } from '#core/page/ask.ts';
import { drawInto, rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { counted } from '#core/shared/counted.ts';
import type { CallRow } from '../shared/calls.ts';
import type { Panel, PanelDeal } from '../shared/panels.ts';
import { metrics, type Metric } from '../shared/reps.ts';
import { aiReads, aiSummary, teamActivity, type ActivityAnswer, type AiRead, type PastRead, type WinLossRow } from '../shared/routes.ts';
import { _tdDealGrades, clearDeals, dealEnd, reportPlace } from './deals.ts';
import { _tdAiReadHtml, _zvTeamCallsHtml, dayOf } from './read.ts';
import { _tdActMetric, _tdMoney, _tdRep, _tdTab, _tdViewQS, set, viewOf } from './state.ts';

let held: { key: string; answer: ActivityAnswer } | null = null;
/** The rendered read of each view. */
const reads = new Map<string, Html>();
/** The views that an AI reads right now. */
const reading = new Set<string>();
interface Shown {
  view: string;
  content: Html;
}
/** What stands in the place of a view's read: an earlier one, or why there is none. It outlives a redraw, as its list of past reads does. */
let instead: Shown | undefined;
let past: (Shown & { isList?: boolean }) | undefined;

export const callsOnScreen = (): readonly CallRow[] => (held?.answer.panel.kind === 'calls' ? held.answer.panel.rows : []);
export const dropActivity = (): void => void (held = null);
/** What was read before something changed; it shows until it is read again. */
let isOld = false;
export const renewActivity = (): void => void (isOld = true);
const metricNow = (): Metric => _tdActMetric || 'calls';
const viewNow = (): string => _tdViewQS(metricNow());
const show = (metric: Metric, amount: number): string => (metric === 'revenue' ? _tdMoney(amount) : amount.toLocaleString('en-US'));

function winLossRow({ label, won, lost, unit }: WinLossRow): Html | '' {
  if (won === null && lost === null) return '';
  const side = (amount: number | null): string =>
    amount === null ? '—' : unit === '$' ? _tdMoney(amount) : `${amount.toLocaleString('en-US')}${unit}`;
  return html`<tr><td>${label}</td><td class="r num td-good">${side(won)}</td><td class="r num late">${side(lost)}</td></tr>`;
}

const chips = (given: readonly { label: string; n: number }[]): Html =>
  given.length
    ? html`<div class="td-pills">${given.map(({ label, n }) => html`<span class="chip">${label} · ${n}</span>`)}</div>`
    : html`<p class="muted td-pad">nothing recorded</p>`;

function dealRow(deal: PanelDeal): Html {
  const { company, name, stage, from, rep, amount, at } = deal;
  const { grade, report } = dealEnd(deal);
  return row({
    title: html`<b class="cut">${company || '(no account)'}</b><span class="cut">· ${name}</span>`,
    detail: [from ? `${from} → ${stage}` : stage, rep].filter(Boolean).join(' · '),
    figure: amount ? _tdMoney(amount) : '',
    detailFigure: dayOf(at),
    mark: grade,
    actions: html`${report}`,
  });
}

/** The rows behind the charts, as their kind asks. */
export function _tdPanelHtml(panel: Panel, scope: string): Html {
  switch (panel.kind) {
    case 'calls':
      return _zvTeamCallsHtml(panel, scope);
    case 'pipeline': {
      const stages = panel.stages.map(({ stage, n }) => ({ label: stage, n }));
      const moved = metricNow() === 'won' || metricNow() === 'revenue' ? 'Won' : 'Moved on';
      const part = (title: string, count: number, deals: readonly PanelDeal[]): Html =>
        card({ title, count, body: deals.length ? deals.map(dealRow) : empty({ text: 'None in this time.' }) });
      return html`${chips(stages)}${reportPlace(`activity ${viewNow()}`)}${part(moved, panel.advancedN, panel.advanced)}${part('New deals', panel.createdN, panel.created)}`;
    }
    case 'contacts': {
      const rows = lateRows(panel.rows, ({ name, jobTitle, company, at, rep }) =>
        row({ title: name || '(no name)', detail: [jobTitle, company, rep].filter(Boolean).join(' · '), figure: dayOf(at) }),
      );
      return html`${chips(panel.accounts)}${card({ title: 'New contacts', count: panel.total, body: panel.total ? rows : empty({ text: 'None in this time.' }) })}`;
    }
    case 'leads': {
      const rows = lateRows(panel.rows, ({ name, company, source, at, rep }) =>
        row({ title: name || '(no name)', detail: [company, source, rep].filter(Boolean).join(' · '), figure: dayOf(at) }),
      );
      return html`${chips(panel.sources)}${card({ title: 'Leads converted', count: panel.total, body: panel.total ? rows : empty({ text: 'None in this time.' }) })}`;
    }
    case 'notes': {
      const rows = lateRows(panel.rows, ({ title, text, company, at, rep }) =>
        row({
          title: title || text.slice(0, 120) || 'Note',
          detail: [company, rep, title && text.slice(0, 140)].filter(Boolean).join(' · '),
          figure: dayOf(at),
        }),
      );
      return card({
        title: 'Notes',
        count: panel.total,
        actions: html`<span class="muted">${panel.evaluated} read by AI</span>`,
        body: panel.total ? rows : empty({ text: 'None in this time.' }),
      });
    }
    case 'sequencing': {
      const rows = panel.sequences.map(({ name, sent, steps, reps }) =>
        row({
          title: name || 'Written by hand',
          detail: [name && counted(steps, 'step'), reps.join(', ')].filter(Boolean).join(' · '),
          figure: sent.toLocaleString('en-US'),
        }),
      );
      return card({ title: 'Emails sent', count: panel.total, body: rows.length ? rows : empty({ text: 'None in this time.' }) });
    }
  }
}

function readNow(): Html {
  const view = viewNow();
  if (instead?.view === view) return instead.content;
  if (reading.has(view)) return quiet(`Reading ${_tdRep || 'the team'}…`);
  return reads.get(view) ?? quiet('An AI reads the rows of this view and says what they come to.');
}

function readButton(): Html {
  const [view, id] = [viewNow(), 'tdAiRun'];
  return reading.has(view)
    ? button({ label: 'Reading…', small: true, disabled: true, more: { id } })
    : button({
        label: reads.has(view) ? '↻ Re-read' : 'Read with AI',
        icon: 'sparkle',
        small: true,
        press: call('_tdAiSummary', element),
        more: { id },
      });
}

function readBox(): Html {
  const list = past?.view === viewNow() && past.content;
  const actions = html`${readButton()} ${button({ label: 'Earlier reads', icon: 'clock', small: true, press: call('_tdAiHistory') })}`;
  const body = html`<div id="tdAiRead">${readNow()}</div><div${attributes({ id: 'tdAiPast', hidden: !list })}>${list}</div>`;
  return card({ title: 'What it comes to', actions, body });
}

export function _tdActHtml(): Html {
  const now = metricNow();
  const pills = html`<div class="chips td-metrics">${Object.entries(metrics).map(([key, label]) => chip({ label, on: key === now, press: call('_tdActPick', key as Metric) }))}</div>`;
  if (!held)
    return html`${pills}${empty({ text: 'The team’s activity could not be read.', action: tryAgain(call('_tdActLoad', true)), alert: true })}`;
  const { metric, bars, winLoss, panel, windowLabel } = held.answer;
  clearDeals();
  const chart = on.zvChart.bars(
    bars.map(({ name, value }) => ({ label: name, value, text: show(metric, value) })),
    { none: 'Nobody is on the team yet.' },
  );
  const compared = winLoss.map(winLossRow).filter(Boolean);
  const table = html`<div class="et td-table"><table><thead><tr><th></th><th class="r">Won</th><th class="r">Lost</th></tr></thead><tbody>${compared}</tbody></table></div>`;
  return html`${pills}<div class="td-pair">${card({ title: metrics[metric], actions: html`<span class="muted">${windowLabel}</span>`, body: html`<div class="td-pad">${chart}</div>` })}
    ${card({ title: 'Won beside lost', body: compared.length ? table : empty({ text: 'No deal was closed in this time.' }) })}</div>
    ${readBox()}${_tdPanelHtml(panel, _tdRep)}`;
}

export function _tdActRender(): void {
  if (_tdTab !== 'activity') return;
  rewriteInto('tdTab', _tdActHtml());
  void _tdDealGrades();
}

export async function _tdActLoad(force = false): Promise<void> {
  const key = viewNow();
  if (force || isOld || held?.key !== key) {
    if (!force && held?.key === key) _tdActRender();
    else drawInto('tdTab', waitingRows({ title: 'Reading team activity…', rows: 6, marks: false }));
    const answer = await ask(teamActivity, viewOf(metricNow()));
    // The user may look at something else by now.
    if (key !== viewNow()) return;
    held = answer.ok ? { key, answer } : null;
    isOld = false;
  }
  _tdActRender();
}

export function _tdActPick(metric: Metric): Promise<void> {
  set({ metric });
  return _tdActLoad();
}

const quiet = (words: string): Html => html`<p class="muted td-pad">${words}</p>`;
const problem = (words: string): Html => html`<p class="late td-pad" role="alert">${words}</p>`;

function showInstead(view: string, content?: Html): void {
  if (content) instead = { view, content };
  else if (instead?.view === view) instead = undefined;
  if (view === viewNow()) drawInto('tdAiRead', readNow());
}

export async function _tdAiSummary(pressed: HTMLButtonElement): Promise<void> {
  const [view, who] = [viewNow(), _tdRep || 'the team'];
  reading.add(view);
  Object.assign(pressed, { disabled: true, textContent: 'Reading…' });
  showInstead(view);
  const answer = await ask(aiSummary, viewOf(metricNow()));
  reading.delete(view);
  if (!answer.ok) showInstead(view, problem(answer.error || 'Failed'));
  else if ('empty' in answer) {
    const window = answer.windowLabel || 'this window';
    showInstead(view, quiet(`Nothing to read for ${who} over ${window} — no call summaries, closed deals or evaluated notes.`));
  } else {
    reads.set(view, _tdAiReadHtml(answer));
    showInstead(view);
  }
  if (view !== viewNow()) return;
  // The tab may have been drawn anew since the press.
  const run = document.getElementById('tdAiRun');
  if (run) run.outerHTML = readButton().text;
  if (answer.ok && past?.view === view && past.isList) await readPast(view);
}

const when = (at: string | undefined): string => (at ? new Date(at).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' }) : '');

function pastRow({ id, runAt, label, sources = 0, model }: PastRead): Html {
  return row({
    title: when(runAt),
    detail: label ?? '',
    figure: counted(sources, 'item'),
    detailFigure: model ?? '',
    press: call('_tdAiOpen', id),
  });
}

function showPast(view: string, content: Html, isList = false): void {
  past = { view, content, isList };
  const place = view === viewNow() && document.getElementById('tdAiPast');
  if (!place) return;
  place.hidden = false;
  drawInto('tdAiPast', content);
}

async function readPast(view: string): Promise<void> {
  showPast(view, quiet('Loading past reads…'));
  const answer = await ask(aiReads, viewOf(metricNow()));
  if (!answer.ok) return showPast(view, problem(answer.error || 'Failed'));
  const { reads: rows = [] } = answer;
  const none = quiet('No earlier reads of this view yet — the first one is stored the moment you run it.');
  showPast(view, rows.length ? html`<h4 class="td-pad">Past reads of this view</h4>${rows.map(pastRow)}` : none, true);
}

/** A second press puts the list away, with what was opened of it. */
export async function _tdAiHistory(): Promise<void> {
  const view = viewNow();
  if (past?.view !== view || !past.isList) return readPast(view);
  past = undefined;
  showInstead(view);
  const place = document.getElementById('tdAiPast');
  if (place) place.hidden = true;
}

export async function _tdAiOpen(id: string): Promise<void> {
  const view = viewNow();
  showInstead(view, quiet('Opening…'));
  const answer = await ask(aiReads, { id });
  const read: AiRead | undefined = answer.ok ? answer.read : undefined;
  if (!read) return showInstead(view, problem((!answer.ok && answer.error) || 'Not found'));
  const old = html`<p class="soon td-pad">Showing a stored read from ${when(read.runAt)} — re-read for the current numbers.</p>`;
  showInstead(view, html`${old}${_tdAiReadHtml(read)}`);
}
