import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Factor, Reason, SequenceRow } from '../../shared/analysis.ts';
import { count, money, page, percent } from './state.ts';

const thin = 10;

function keepOpen(key: string, isOpen: boolean): void {
  if (isOpen) page.opened.add(key);
  else page.opened.delete(key);
}

/** A rate never stands without the number that it rests on. */
export function _epRateCell(rate: number, n: number, most: number, colour = 'var(--accent)'): Html {
  const width = Math.round((rate / Math.max(most, 0.01)) * 100);
  return html`<td class="ep-rate"><i><i style="width:${Math.min(100, width)}%;background:${colour}"></i></i>${percent(rate)} <small>n=${n}</small></td>`;
}

interface RateRow {
  label: string;
  n: number;
  replyRate: number;
  clickRate: number;
  openRate: number;
}
const shownRows = 8;
const thinMark = (n: number): Html | '' =>
  n < thin
    ? html`<small class="ep-thin" title="${n ? `Only ${counted(n, 'send')}: a hint, no proof` : 'Nothing was sent yet'}">thin</small>`
    : '';

const moreLabel = (rows: number, isOpen: boolean): string => (isOpen ? 'Show fewer' : `Show all (${rows} more)`);

export function _epTable(title: string, description: Html | string, rows: readonly RateRow[], heading: string): Html {
  if (!rows.length) return html``;
  const key = `t_${title.toLowerCase().replace(/[^a-z0-9]+/g, '')}`;
  const [reply, click] = [
    Math.max(0.01, ...rows.map(({ replyRate }) => replyRate)),
    Math.max(0.01, ...rows.map(({ clickRate }) => clickRate)),
  ];
  const line = ({ label, n, replyRate, clickRate, openRate }: RateRow, at: number): Html =>
    html`<tr data-epmore="${at >= shownRows ? key : ''}" ${at >= shownRows && !page.opened.has(key) && 'hidden'}>
      <td class="cut" title="${label}">${label} ${thinMark(n)}</td>
      ${_epRateCell(replyRate, n, reply, 'var(--green)')}${_epRateCell(clickRate, n, click)}<td>${percent(openRate)}</td>
    </tr>`;
  const more = rows.length - shownRows;
  return card({
    title,
    body: html`<p class="hint">${description}</p>
      <table class="ep-table"><thead><tr><th>${heading}</th><th>Replied</th><th>Clicked</th><th>Opened</th></tr></thead><tbody>${rows.map(line)}</tbody></table>
      ${more > 0 && button({ label: moreLabel(more, page.opened.has(key)), small: true, press: call('_epMoreToggle', key), more: { id: `epMoreBtn_${key}` } })}`,
  });
}

export function _epMoreToggle(key: string): void {
  const rows = [...document.querySelectorAll<HTMLElement>(`[data-epmore="${CSS.escape(key)}"]`)];
  const pressed = document.getElementById(`epMoreBtn_${key}`);
  if (!rows.length) return;
  const isHidden = Boolean(rows[0]!.hidden);
  for (const row of rows) row.hidden = !isHidden;
  if (pressed) pressed.textContent = moreLabel(rows.length, isHidden);
  keepOpen(key, isHidden);
}

export function drawSequences(rows: readonly SequenceRow[]): Html {
  if (!rows.length) return html``;
  const most = Math.max(0.01, ...rows.map(({ replyRate }) => replyRate));
  const sequence = (row: SequenceRow): Html => {
    const id = `epSeq_${encodeURIComponent(row.key)}`;
    const isOpen = page.opened.has(id);
    const steps = row.steps.map(
      (step) => html`<tr data-epseq="${id}" ${!isOpen && 'hidden'}>
        <td class="ep-step">Step ${step.step}${step.tplName && ` · ${step.tplName}`} ${thinMark(step.n)}</td><td>${count(step.sends)}</td>
        ${_epRateCell(step.replyRate, step.n, most, 'var(--green)')}<td>${percent(step.clickRate)}</td><td>${percent(step.openRate)}</td>
      </tr>`,
    );
    return html`<tr>
        <td><button type="button" class="ep-open" aria-expanded="${String(isOpen)}" onclick="${call('_epSeqToggle', id)}"><span id="${id}_c">${isOpen ? '▾' : '▸'}</span> ${row.label}</button></td><td>${count(row.sends)}</td>
        ${_epRateCell(row.replyRate, row.n, most, 'var(--green)')}<td>${percent(row.clickRate)}</td><td>${percent(row.openRate)}</td>
      </tr>${steps}`;
  };
  return card({
    title: 'Sequences',
    body: html`<table class="ep-table"><thead><tr><th>Sequence</th><th>Sent</th><th>Replied</th><th>Clicked</th><th>Opened</th></tr></thead><tbody>${rows.map(sequence)}</tbody></table>`,
  });
}

export function _epSeqToggle(id: string): void {
  const steps = [...document.querySelectorAll<HTMLElement>(`[data-epseq="${CSS.escape(id)}"]`)];
  const isOpening = Boolean(steps[0]?.hidden);
  for (const step of steps) step.hidden = !isOpening;
  const caret = document.getElementById(`${id}_c`);
  if (caret) caret.textContent = isOpening ? '▾' : '▸';
  caret?.parentElement?.setAttribute('aria-expanded', String(isOpening));
  keepOpen(id, isOpening);
}

const signed = (lift: number): string => `${lift > 0 ? '+' : ''}${Math.round(lift * 100)}%`;

export function drawReplyFactors(factors: readonly Factor[]): Html {
  const rows = factors.filter(({ withN, withoutN }) => withN && withoutN);
  if (!rows.length) return html``;
  const verdict = ({ significant, replyLift, p }: Factor): Html =>
    significant
      ? html`${replyLift > 0 ? 'REAL ↑' : 'REAL ↓'}`
      : html`<span class="muted" title="p=${p.toFixed(3)} — inside the margin of error">noise</span>`;
  return card({
    title: 'What moves the reply rate',
    body: html`<table class="ep-table"><thead><tr><th>Subject line</th><th>With</th><th>Without</th><th>Lift</th><th></th></tr></thead>
      <tbody>${rows.map(
        (
          one,
        ) => html`<tr><td>${one.label}</td><td>${percent(one.withReply)} <small>n=${one.withN}</small></td><td>${percent(one.withoutReply)} <small>n=${one.withoutN}</small></td>
          <td class="${one.significant ? (one.replyLift > 0 ? 'ep-up' : 'ep-down') : ''}">${signed(one.replyLift)}</td><td>${verdict(one)}</td></tr>`,
      )}</tbody></table>`,
  });
}

/** One column of close reasons, the first twelve. */
export function _rzCol(title: string, colour: string, reasons: readonly Reason[]): Html {
  if (!reasons.length) return html``;
  const line = ({ reason, deal, company, amount, date }: Reason): Html =>
    html`<p>“${reason}”<br /><small>${[deal, company, amount ? money(amount) : '', nearDay(date)].filter(Boolean).join(' · ')}</small></p>`;
  return html`<div class="ep-reasons"><h3 style="color:${colour}">${title} (${reasons.length})</h3>${reasons.slice(0, 12).map(line)}${reasons.length > 12 && html`<p>+ ${reasons.length - 12} more</p>`}</div>`;
}
