// A rep's track record, on a manager's page.
import { html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import type { PageRead, ReviewDeal, SalesRecord, Sender } from '#zones/hub/shared/work.ts';
import { monthOfYear } from '../base/dates.ts';
import { card, chip, dotted, figures, fold, labelledList, line, mdHtml, meter, noteLine, table, type Content } from '../base/markup.ts';
import { wzFmtD, wzMoney } from './send.ts';

function closedDeal(
  { name, account, amount, at, won, why, reason, vs, cycle, meet, product, rp = '' }: ReviewDeal,
  reports: SalesRecord['reports'],
): Html {
  const facts = dotted(reason, vs && `against ${vs}`, cycle && counted(cycle, 'day'), meet && counted(meet, 'meeting'), product);
  const report = reports?.[rp];
  const head = html`${chip(won ? 'won' : 'lost', won ? 'good' : 'late')} ${dotted(html`<b>${name}</b>`, account)}`;
  return line(head, dotted(wzMoney(amount), wzFmtD(at)), [why, noteLine(facts), report && fold('Deal report', mdHtml(report.md))]);
}

function quarters({ quarters: all = [], deals = [], reports }: SalesRecord): Content {
  return all.map(({ key, label, won, wonAmount, lost, lostAmount, quota, current }) => {
    const share = quota > 0 && Math.floor((wonAmount * 100) / quota);
    const head = html`<b>${label}</b>${share !== false && [meter(share), `${share}% of ${wzMoney(quota)}`]}
      <span class="zp-side">${won} won, ${wzMoney(wonAmount)} · ${lost} lost, ${wzMoney(lostAmount)}</span>`;
    const closed = deals.filter(({ q }) => q === key).map((deal) => closedDeal(deal, reports));
    return fold(head, closed.length ? closed : noteLine('Nothing closed in this quarter.'), { 'data-key': key, open: current });
  });
}

function reasons(deals: readonly ReviewDeal[]): Content {
  const names = [...new Set(deals.flatMap(({ reason }) => reason || []))];
  const count = (name: string, isWon: boolean): number => deals.filter(({ reason, won }) => reason === name && won === isWon).length;
  return table(
    ['Reason', 'Won', 'Lost'],
    names.map((name) => [name, count(name, true), count(name, false)]),
  );
}

function read({ label, rep, window, at, headline, evaluation, keyAccounts, highlights, nextSteps }: PageRead, position: number): Html {
  const body = [
    html`<b>${headline}</b>`,
    mdHtml(evaluation),
    labelledList(
      'Key accounts',
      keyAccounts?.map(({ account, status }) => html`<b>${account}</b> — ${status}`),
    ),
    labelledList('Highlights', highlights),
    labelledList('Next steps', nextSteps),
  ];
  return fold(
    html`<span>${dotted(html`<b>${label}</b>`, rep || 'whole team')}</span><span class="zp-side">${dotted(window, wzFmtD(at))}</span>`,
    body,
    {
      open: position === 0,
    },
  );
}

export function trackRecord({ record = {}, forecast = [] }: Sender): Content {
  const { deals = [], acts = [], reads = [], talks = [] } = record;
  const months = (some: typeof acts): Content =>
    table(
      ['Month', 'Meetings', 'Calls', 'Emails', 'Notes'],
      some.toReversed().map(([month, ...counts]) => [monthOfYear(`${month}-01`).replace(' ', '\u00a0'), ...counts]),
    );
  return [
    forecast.length > 0 &&
      card(
        'Forecast',
        figures(
          forecast.map(({ label, amount, deals: count }) => [wzMoney(amount), count ? `${label} · ${counted(count, 'deal')}` : label]),
        ),
      ),
    card('Quarters', quarters(record)),
    card('Why deals closed', reasons(deals)),
    card('✨ AI reads', reads.map(read)),
    card('Activity', [months(acts.slice(-12)), acts.length > 12 && fold('Earlier months', months(acts.slice(0, -12)))]),
    card(
      'Conversations',
      talks.map(({ at, kind, account, title, sum, ai }) =>
        line([dotted(html`<b>${title || kind}</b>`, account), ' ', ai && chip('✨ AI')], wzFmtD(at), sum),
      ),
    ),
  ];
}
