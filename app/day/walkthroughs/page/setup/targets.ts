import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field } from '#core/page/kit.ts';
import type { Quota, QuotaPeriod } from '#book/deals/shared/quota.ts';
import type { FieldFormat } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { readValue, whyUnread } from '#book/records/shared/typed-field.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { readTargets, saveTargets, sumOf, type Targets } from '../../shared/targets.ts';
import { _zvsWizFlow, type FlowState, whatHappens, type Walkthrough } from '../flow.ts';
import { setupChanged } from '../guide.ts';
import { _zvsWizKit as kit } from '../kit.ts';

/** As typed. */
interface Pay {
  rate: string;
  accel: string;
  salary: string;
  otc: string;
}
interface State extends FlowState {
  o: Pay & { amount: string; period: QuotaPeriod; wasSet: boolean; progress?: Quota | undefined };
}

const payFields: readonly { key: keyof Pay; label: string; format: FieldFormat; hint?: string }[] = [
  { key: 'rate', label: 'Commission, %', format: 'percent', hint: 'What you are paid of each deal you win' },
  { key: 'accel', label: 'Past your target, %', format: 'percent', hint: 'The accelerator, if your plan has one' },
  { key: 'salary', label: 'Base salary, a year', format: 'currency' },
  { key: 'otc', label: 'On-target commission, a year', format: 'currency' },
];
const tiles = [
  { k: 'month', t: 'A month', sub: 'Resets on the 1st' },
  { k: 'quarter', t: 'A quarter', sub: 'Jan–Mar, Apr–Jun, Jul–Sep, Oct–Dec' },
  { k: 'year', t: 'A year', sub: 'Calendar year' },
];
const shown = (amount: number): string => (amount ? amount.toLocaleString('en-US') : '');

function numberField(key: keyof Pay | 'amount', label: string, state: State, hint?: string): Html {
  const input = call('_zvsTg', key, value, false);
  return field({ label, hint, value: state.o[key], input, more: { inputmode: 'decimal' } });
}

/** The first amount that can't be read is named here, or it would be saved as none. */
function unreadPay({ o }: State): string | undefined {
  const wrong = payFields.find(({ key, format }) => readValue(key, format, o[key]) === undefined);
  return wrong && whyUnread(wrong.format, o[wrong.key]);
}

function report({ quotaAmount, quotaPeriod, commissionRate, commissionAccel, progress }: Targets): Part[] {
  const parts: Part[] = [{ ok: true, text: `Your target is ${fullMoney(quotaAmount)} a ${quotaPeriod}.` }];
  const past = commissionAccel ? `, ${commissionAccel}% past the target` : '';
  if (commissionRate) parts.push({ ok: true, text: `Commission: ${commissionRate}% of what you close${past}.` });
  if (progress) {
    const { won, pct, gap, daysLeft, perDayNeeded } = progress;
    const left = daysLeft ? ` with ${kit.plural(daysLeft, 'day')} left — ${fullMoney(perDayNeeded)} a day` : '';
    parts.push({
      ok: null,
      text: `So far this ${quotaPeriod}: ${fullMoney(won)} closed-won (${pct}%), ${fullMoney(gap)} to go${left}.`,
    });
  }
  return parts;
}

const flow = _zvsWizFlow<State>({
  key: 'targets',
  said: 'your targets',
  title: 'Set your targets',
  onStep: '_zvsTgStep',
  async open() {
    const answer = await ask(readTargets, {});
    if (!answer.ok) return answer;
    const { quotaAmount, quotaPeriod, commissionRate, commissionAccel, compSalary, compOTC, set, progress } = answer;
    return {
      o: {
        amount: shown(quotaAmount),
        period: quotaPeriod,
        rate: shown(commissionRate),
        accel: shown(commissionAccel),
        salary: shown(compSalary),
        otc: shown(compOTC),
        wasSet: set,
        progress,
      },
    };
  },
  steps: [
    {
      label: 'Your number',
      title: 'How much do you want to close?',
      needs: ({ o }) =>
        readValue('amount', 'currency', o.amount) === undefined
          ? whyUnread('currency', o.amount)
          : !sumOf(o.amount) && 'Put a number in first — the target you are working toward.',
      draw: (state) =>
        html`${numberField('amount', 'Your target', state, 'Like 250,000 or 250k')}${kit.lbl('It covers')}${kit.tiles(on._zvsWizCtx(), tiles, state.o.period, '_zvsTgPeriod')}`,
    },
    {
      label: 'Your pay (optional)',
      title: 'What are you paid for it?',
      needs: unreadPay,
      draw: (state) =>
        html`${kit.help('The brief then says what you have earned. It stays on this computer; leave empty what you don’t want to say.')}
          ${payFields.map(({ key, label, hint }) => numberField(key, label, state, hint))}`,
    },
    {
      label: 'Here’s what happens',
      draw: ({ o }) =>
        whatHappens([
          `Your target ${o.wasSet ? 'becomes' : 'is set to'} ${fullMoney(sumOf(o.amount))} a ${o.period}.`,
          'Your morning brief shows how far you are and what is needed a day; Pipeline shows it above your deals.',
          payFields.some(({ key }) => o[key]) && 'Your pay is worked out beside it.',
          'You can change all of it here or in Settings.',
        ]),
      forward: () => ({ label: 'Save my target', press: call('_zvsTgGo') }),
    },
  ],
  done: { title: 'Your target is set' },
});
export const targets: Walkthrough = flow.walkthrough;

export function _zvsTgStep(to: number): void {
  flow.step(to);
}
export function _zvsTg(key: keyof State['o'] & string, typed: string, redraw?: boolean): void {
  flow.set(key, typed, redraw);
}
export function _zvsTgPeriod(period: QuotaPeriod): void {
  flow.set('period', period);
}

export function _zvsTgGo(): Promise<void> {
  return flow.press('Saving…', async ({ o }) => {
    const answer = await ask(saveTargets, {
      quotaAmount: o.amount,
      quotaPeriod: o.period,
      commissionRate: o.rate,
      commissionAccel: o.accel,
      compSalary: o.salary,
      compOTC: o.otc,
    });
    if (!answer.ok) return kit.err(answer);
    Object.assign(o, { progress: answer.progress, wasSet: true });
    void setupChanged();
    return report(answer);
  });
}
