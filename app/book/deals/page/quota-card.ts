import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { formFoot, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, select, textArea } from '#core/page/kit.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { longestPlan, readPayPlan, type QuotaPeriod } from '../shared/quota.ts';

const status = 'cfgQuotaStatus';
const periods = [
  { value: 'month', label: 'A month' },
  { value: 'quarter', label: 'A quarter' },
  { value: 'year', label: 'A year' },
];

export async function openQuota(place: HTMLElement): Promise<void> {
  const config = await on._cfgRead();
  const number = (label: string, id: string, value: number | undefined): Html =>
    field({ label, type: 'number', value: value || '', more: { id, min: 0, step: 'any' } });
  place.innerHTML = card({
    title: 'Quota and commission',
    body: html`${number('Quota', 'cfgQuotaAmount', config.quotaAmount)}
      ${select({ label: 'For', value: config.quotaPeriod ?? 'quarter', choices: periods, more: { id: 'cfgQuotaPeriod' } })}
      ${number('Commission, %', 'cfgCommRate', config.commissionRate)}${number('Past quota, %', 'cfgCommAccel', config.commissionAccel)}
      ${number('Base salary', 'cfgCompSalary', config.compSalary)}${number('On-target pay', 'cfgCompOTC', config.compOTC)}
      <details>
        <summary>Let the AI read your plan</summary>
        ${textArea({ label: 'Your plan', bare: true, more: { id: 'compPlanText', placeholder: 'Describe or paste it' } })}
        <div class="acts">
          ${button({ label: '✨ Fill fields', kind: 'line', small: true, press: call('_compPlanParse'), more: { id: 'compPlanParseBtn' } })}
          <input type="file" accept=".txt,.md,.csv,text/*" aria-label="A text file with your plan" onchange="${call('_compPlanFile', element)}" />
        </div>
      </details>
      ${formFoot(status, button({ label: 'Save', kind: 'line', press: call('_saveQuota') }))}`,
  }).text;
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
  const said = filled.length
    ? `Filled ${filled.map(([label]) => label).join(', ')} — review and hit Save.`
    : 'Could not find usable numbers in that text.';
  say(status, notes ? `${said} Note: ${notes}` : said, filled.length ? 'soon' : 'late');
}

async function _saveQuota(): Promise<void> {
  const number = (id: string): number => Number(typed(id)) || 0;
  const [quotaAmount, quotaPeriod] = [number('cfgQuotaAmount'), (typed('cfgQuotaPeriod') || 'quarter') as QuotaPeriod];
  const pay = {
    commissionRate: number('cfgCommRate'),
    commissionAccel: number('cfgCommAccel'),
    compSalary: number('cfgCompSalary'),
    compOTC: number('cfgCompOTC'),
  };
  const saved = quotaAmount ? `Saved — ${fullMoney(quotaAmount)} per ${quotaPeriod}.` : 'Cleared.';
  await on._cfgSave({ quotaAmount, quotaPeriod, ...pay }, status, { saved, failed: 'Could not save' });
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _compPlanFile(input: HTMLInputElement): Promise<void>;
    _compPlanParse(): Promise<void>;
    _saveQuota(): Promise<void>;
  }
}
expose({ _compPlanFile, _compPlanParse, _saveQuota });
