/** The price of a home beside what sold around it. */
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, pill, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { shownForm } from '#book/records/shared/calendar-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { priceCheck, type PriceCheck } from '../../shared/home-reads.ts';

interface PriceState {
  type: string;
  id: string;
  loading: boolean;
  error: string;
  check: PriceCheck | null;
  /** The server's word for why there is none. */
  none: string;
}
export const _pcState: { [cardKey: string]: PriceState } = {};

export function holdCheck(key: string, type: string, id: string, check: PriceCheck | undefined): void {
  const known = _pcState[key];
  if (!known) _pcState[key] = { type, id, loading: false, error: '', check: check ?? null, none: '' };
  else if (check && check.at >= (known.check?.at ?? '')) {
    // Enough sales are known by now.
    if (check.at > (known.check?.at ?? '')) known.none = '';
    known.check = check;
  }
}

export async function _pcRun(key: string, force: boolean): Promise<void> {
  const state = _pcState[key];
  if (!state) return;
  Object.assign(state, { loading: true, error: '' });
  _pcPaint(key);
  const answer = await ask(priceCheck, { type: state.type, id: state.id, force });
  if (answer.ok) Object.assign(state, { loading: false, check: answer.check ?? state.check, none: answer.none ?? '' });
  else Object.assign(state, { loading: false, error: answer.error || 'could not read the county' });
  _pcPaint(key);
}

function verdict({ price, offBy }: PriceCheck): Html | undefined {
  if (!price) return undefined;
  if (Math.abs(offBy) < 3) return pill('In line', 'green');
  return offBy > 0 ? pill(`${offBy}% over`, 'amber') : pill(`${-offBy}% under`, 'green');
}

function checkHtml(check: PriceCheck): Html {
  const { price, expected, medianPerSqft, n, where, since, sales } = check;
  const basis = [counted(n, 'sale'), where, `since ${shownForm(since)}`, medianPerSqft && `${fullMoney(medianPerSqft)} a square foot`];
  return html`${row({ title: 'Such a home brings about', detail: basis.filter(Boolean).join(' · '), figure: fullMoney(expected) })}
  ${price > 0 && row({ title: html`<span class="cut">Its price</span> ${verdict(check)}`, detail: 'Asked for it, or paid for it last', figure: fullMoney(price) })}
  ${sales.map(({ address, at, price: sold, perSqft, source }) =>
    row({
      title: address,
      detail: [shownForm(at), perSqft && `${fullMoney(perSqft)} a square foot`, source === 'mls' ? 'MLS' : 'county']
        .filter(Boolean)
        .join(' · '),
      figure: fullMoney(sold),
    }),
  )}`;
}

export function _pcHtml(key: string): Html {
  const state = _pcState[key];
  if (!state) return html``;
  const { loading, error, check, none } = state;
  const again = (label: string): Html =>
    button({ label: loading ? 'Looking…' : label, small: true, disabled: loading, press: call('_pcRun', key, true) });
  const foot = html`<div class="hr-foot">${again('Check again')}</div>`;
  if (error)
    return html`${empty({ text: html`<span class="late">${error}</span>`, action: again('Try again'), alert: true })}${check && checkHtml(check)}`;
  if (none) return html`${empty({ text: none, action: again('Look again') })}${check && checkHtml(check)}`;
  return check ? html`${checkHtml(check)}${foot}` : empty({ text: 'Not compared yet.', action: again('Compare it') });
}
export const _pcPaint = (key: string): void => drawInto(`pcBody_${key}`, _pcHtml(key));
