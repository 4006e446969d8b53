import { ask } from '#core/page/ask.ts';
import { html, type Html } from '#core/page/html.ts';
import { mortgageRates, type MortgageRates, type RateRow } from '../../shared/slots.ts';

const freshMs = 1_800_000;
let held: { at: number; rates: MortgageRates } | undefined;
let asking: Promise<MortgageRates | undefined> | undefined;

/** The rates of the last half hour, asked for once however many widgets show them; older ones where no newer can be had. */
export function _ratesGet(): Promise<MortgageRates | undefined> {
  if (held && Date.now() - held.at < freshMs) return Promise.resolve(held.rates);
  asking ??= ask(mortgageRates, {}).then((answer) => {
    asking = undefined;
    if (answer.ok && answer.rates) held = { at: Date.now(), rates: answer.rates };
    return held?.rates;
  });
  return asking;
}

/** A rise is amber and a fall green, for the number is what a buyer pays. */
export function _ratesArrow(now: number | undefined, previous: number | undefined): Html {
  const change = previous === undefined || previous === null ? NaN : Number(now) - previous;
  if (!Number.isFinite(change) || Math.abs(change) <= 0.001) return html`<span class="num muted">—</span>`;
  return html`<span class="num ${change > 0 ? 'soon' : 'done'}">${change > 0 ? '▲' : '▼'}${Math.abs(change).toFixed(2)}</span>`;
}

const unsurveyed = 'Freddie Mac stopped surveying ARM rates in 2022 — only the APR is published';

function rateRow(label: string, row: RateRow | undefined): Html | undefined {
  if (!row) return undefined;
  const { rate = 0, prev, apr = 0, aprPrev } = row;
  const cell = rate > 0 ? html`<td class="num">${rate.toFixed(2)}%</td>` : html`<td class="muted" title="${unsurveyed}">n/a</td>`;
  const change = rate > 0 ? _ratesArrow(rate, prev) : _ratesArrow(apr, aprPrev);
  return html`<tr><td>${label}</td>${cell}<td class="num">${apr > 0 ? `${apr.toFixed(2)}%` : '—'}</td><td>${change}</td></tr>`;
}

function _ratesDay(day: string): string {
  return new Date(`${day}T12:00`).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
}

export function _ratesHtml(rates: MortgageRates | undefined, isCompact = false): Html {
  if (!rates?.thirty) return html`<p class="muted">Rates are not available right now.</p>`;
  const { thirty, fifteen, arm5, arm7, asOf, aprPending } = rates;
  const rows = [rateRow('30-yr fixed', thirty), rateRow('15-yr fixed', fifteen)];
  if (!isCompact) rows.push(rateRow('5-yr ARM', arm5), rateRow('7-yr ARM', arm7));
  const source = isCompact ? '' : ' · rate: Freddie Mac · APR: FFIEC average prime offer rate';
  const pending = aprPending ? ' · this week’s APR is not out yet' : '';
  return html`<table class="slot-rates"><thead><tr><th></th><th>Rate</th><th>APR</th><th>Week</th></tr></thead><tbody>${rows}</tbody></table>
    <p class="muted">Week of ${_ratesDay(asOf)}${source}${pending} · national averages</p>`;
}

export async function fillRates(index: number): Promise<void> {
  const rates = await _ratesGet();
  const place = document.getElementById(`dashRates${index}`);
  if (place) place.innerHTML = _ratesHtml(rates, true).text;
}
