import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { formFoot, rewriteInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, select, textArea } from '#core/page/kit.ts';
import type { Config } from '#core/shared/config.ts';
import { _fieldFmtNormValue, wholeAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { longestPlan, readPayPlan, type QuotaPeriod } from '../shared/quota.ts';

const status = 'cfgQuotaStatus';
const periods = [
  { value: 'month', label: 'A month' },
  { value: 'quarter', label: 'A quarter' },
  { value: 'year', label: 'A year' },
];

const percent = (text: string): number => Number(_fieldFmtNormValue('percent', text));
/** Typed as people write them, such as 250k or 7,5: a browser's own number field would take that for 75. */
const figures = {
  cfgQuotaAmount: ['Quota', wholeAmount],
  cfgCommRate: ['Commission, %', percent],
  cfgCommAccel: ['Past quota, %', percent],
  cfgCompSalary: ['Base salary', wholeAmount],
  cfgCompOTC: ['On-target commission', wholeAmount],
} as const;
type FigureId = keyof typeof figures;
const figureIn = (id: FigureId): number => figures[id][1](typed(id)) || 0;

export async function openQuota(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  const figure = (id: FigureId, value: number | undefined): Html =>
    field({
      label: figures[id][0],
      value: value ? value.toLocaleString('en-US') : '',
      input: call('_oteRecalc'),
      more: { id, inputmode: 'decimal', class: 'num' },
    });
  place.innerHTML = card({
    title: 'Quota and commission',
    body: html`${figure('cfgQuotaAmount', config.quotaAmount)}
      ${select({ label: 'For', value: config.quotaPeriod ?? 'quarter', choices: periods, change: call('_oteRecalc'), more: { id: 'cfgQuotaPeriod' } })}
      ${figure('cfgCommRate', config.commissionRate)}${figure('cfgCommAccel', config.commissionAccel)}
      ${figure('cfgCompSalary', config.compSalary)}${figure('cfgCompOTC', config.compOTC)}
      <p>On-target earnings: <b id="cfgOteTotal"></b> <span id="cfgOteHint" class="muted"></span></p>
      <details>
        <summary>Let the AI read your plan</summary>
        ${textArea({ label: 'Your plan', bare: true, more: { id: 'compPlanText', placeholder: 'Describe or paste it' } })}
        <div class="acts">
          ${button({ label: 'Fill fields', icon: 'sparkle', kind: 'line', small: true, press: call('_compPlanParse'), more: { id: 'compPlanParseBtn' } })}
          <input type="file" accept=".txt,.md,.csv,text/*" aria-label="A text file with your plan" onchange="${call('_compPlanFile', element)}" />
        </div>
      </details>
      ${formFoot(status, button({ label: 'Save', kind: 'line', press: call('_saveQuota') }))}`,
  }).text;
  _oteRecalc();
  void on._cfgShown(status, given());
}

/** What a year pays when every target is just met, and how it hangs on what is sold. */
function _oteRecalc(): void {
  const money = (amount: number): string => `$${Math.round(amount).toLocaleString('en-US')}`;
  const [base, commission] = [figureIn('cfgCompSalary'), figureIn('cfgCompOTC')];
  const yearly = figureIn('cfgQuotaAmount') * ({ month: 12, year: 1 }[typed('cfgQuotaPeriod')] ?? 4);
  const total = base + commission;
  const parts = [
    base && commission && `${Math.round((100 * commission) / total)}% of your pay is variable`,
    yearly &&
      commission &&
      `you clear ${money(yearly)} of bookings a year at 100% — ${((100 * commission) / yearly).toFixed(1)}% of that comes back as commission`,
  ].filter(Boolean);
  const hint = total ? parts.length > 0 && html`${parts.join(' · ')}.` : 'Enter your base and on-target commission to see your OTE.';
  rewriteInto('cfgOteTotal', html`${total ? money(total) : '—'}`);
  rewriteInto('cfgOteHint', html`${hint}`);
}

async function _compPlanFile(input: HTMLInputElement): Promise<void> {
  const text = await input.files?.[0]?.text();
  if (text) setValue('compPlanText', [typed('compPlanText'), text.slice(0, longestPlan)].filter(Boolean).join('\n\n'));
}

/** Fills the fields and saves nothing. */
async function _compPlanParse(): Promise<void> {
  const text = typed('compPlanText');
  if (!text) return say(status, 'Describe or paste your plan first.', 'late');
  const done = atWork(document.querySelector<HTMLButtonElement>('#compPlanParseBtn'), 'Reading your plan…');
  const answer = await ask(readPayPlan, { text });
  done();
  if (!answer.ok) return say(status, `AI fill failed: ${answer.error || 'parse failed'}`, 'late');
  const { quotaAmount, quotaPeriod, commissionRate, commissionAccel, notes } = answer.plan;
  const read = [
    ['quota', 'cfgQuotaAmount', quotaAmount],
    ['period', 'cfgQuotaPeriod', quotaPeriod],
    ['rate', 'cfgCommRate', commissionRate],
    ['accelerator', 'cfgCommAccel', commissionAccel],
  ] as const;
  const filled = read.filter(([, , value]) => value !== undefined);
  for (const [, id, value = ''] of filled) setValue(id, value);
  _oteRecalc();
  const said = filled.length
    ? `Filled ${filled.map(([label]) => label).join(', ')} — review and hit Save.`
    : 'Could not find usable numbers in that text.';
  say(status, notes ? `${said} Note: ${notes}` : said, filled.length ? 'soon' : 'late');
}

function given(): Pick<Config, 'quotaAmount' | 'quotaPeriod'> {
  const pay = {
    commissionRate: figureIn('cfgCommRate'),
    commissionAccel: figureIn('cfgCommAccel'),
    compSalary: figureIn('cfgCompSalary'),
    compOTC: figureIn('cfgCompOTC'),
  };
  return { quotaAmount: figureIn('cfgQuotaAmount'), quotaPeriod: (typed('cfgQuotaPeriod') || 'quarter') as QuotaPeriod, ...pay };
}

async function _saveQuota(): Promise<void> {
  const unread = (Object.keys(figures) as FigureId[]).find((id) => typed(id) && !((figures[id][1](typed(id)) ?? -1) >= 0));
  if (unread) return say(status, `“${typed(unread)}” can’t be read as an amount (${figures[unread][0]}). Nothing was saved.`, 'late');
  const change = given();
  const { quotaAmount, quotaPeriod, ...pay } = change;
  const none = Object.values(pay).some(Boolean) ? 'Saved, without a quota.' : 'Cleared.';
  const saved = quotaAmount ? `Saved — ${fullMoney(quotaAmount)} per ${quotaPeriod}.` : none;
  await on._cfgSave(change, status, { saved, failed: 'Could not save' });
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _compPlanFile(input: HTMLInputElement): Promise<void>;
    _compPlanParse(): Promise<void>;
    _oteRecalc(): void;
    _saveQuota(): Promise<void>;
  }
}
expose({ _compPlanFile, _compPlanParse, _oteRecalc, _saveQuota });
