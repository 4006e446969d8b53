import { html, type Html } from '#core/page/html.ts';
import { figure, progress } from '#core/page/kit.ts';
import { fmtAmount } from '../../shared/money.ts';
import type { Quota } from '../../shared/quota.ts';

const toDate = { month: 'MTD', quarter: 'QTD' } as const;

function commission({ commRate, commAccel, commPeriod, commYtd, period }: Quota): Html {
  const model = commRate ? `${commRate}%${commAccel ? ` / ${commAccel}% accel` : ''}` : 'OTC model';
  const soFar = period !== 'year' && `${fmtAmount(commPeriod)} ${toDate[period]}`;
  const earned = [soFar, `${fmtAmount(commYtd)} YTD`].filter(Boolean).join(' · ');
  return html`<div><dt>Commission (${model})</dt><dd>${figure(earned)}</dd></div>`;
}

function pay({ projectedPay, ote }: Quota): Html {
  return html`<div><dt>My pay</dt><dd>${figure(`${fmtAmount(projectedPay)} earned YTD${ote ? ` · ${fmtAmount(ote)} on-target` : ''}`)}</dd></div>`;
}

/** Where the user stands against the target; nothing while none is set. */
export function quotaCard(quota: Quota | undefined): Html {
  if (!quota?.amount) return html``;
  const { amount, won, pct, period, commRate, otc, salary } = quota;
  const heading = `Quota this ${period}`;
  return html`<dl class="${pct >= 100 ? 'quota met' : 'quota'}">
    <div><dt>${heading}</dt><dd>${figure(`${fmtAmount(won)} / ${fmtAmount(amount)} · ${pct}%`)}${progress(heading, pct / 100)}</dd></div>
    ${(commRate > 0 || otc > 0) && commission(quota)}${(salary > 0 || otc > 0) && pay(quota)}
  </dl>`;
}
