import { counted } from '#core/shared/counted.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { _mqEsc } from '#packs/homes/server/door.ts';
import type { Hood } from '#packs/market/shared/neighbourhood.ts';
import type { HomeValueReport, RefiVerdict } from '../../shared/home-value.ts';

const percent = (rate: number): string => `${rate.toFixed(2)}%`;

/** What this week's rate means for them, in the words that the board uses too. */
export function refiWords(refi: RefiVerdict | undefined): string {
  if (!refi || refi.verdict === 'none') return '';
  const week = `The average 30-year rate is ${percent(refi.rateNow)} this week`;
  if (refi.verdict === 'save')
    return `${week}. Refinancing what you owe over the months you have left would save you about ${fullMoney(refi.save)} a month.`;
  if (refi.verdict === 'keep') return `${week}. Keep yours: you most likely locked ${percent(refi.theirs)}.`;
  return `${week}.`;
}

export interface HomeValueMail {
  first: string;
  address: string;
  report: HomeValueReport;
  /** What sold around it, where no value can be given. */
  hood?: Hood | undefined;
  /** HTML. */
  signature: string;
}

export function homeValueMail({ first, address, report, hood, signature }: HomeValueMail): { subject: string; body: string } {
  const { value, equity, gain, refi, assumed = [], basis } = report;
  const row = (label: string, amount: string): string =>
    `<tr><td style="padding:6px 24px 6px 0;color:#55607a">${label}</td><td style="padding:6px 0;font-weight:700">${amount}</td></tr>`;
  const figures = value
    ? [
        row('What it would bring today', `about ${fullMoney(value)}`),
        ...(gain ? [row(gain > 0 ? 'More than you paid' : 'Less than you paid', fullMoney(Math.abs(gain)))] : []),
        ...(equity && equity > 0 ? [row('Yours, after the loan', `about ${fullMoney(Math.round(equity / 1000) * 1000)}`)] : []),
      ]
    : [];
  const area =
    !value && hood?.soldYear
      ? `Around you, ${counted(hood.soldYear, 'home')} changed hands in the last 12 months${hood.medianSold ? `, half of them for more than ${fullMoney(hood.medianSold)}` : ''}.`
      : '';
  // A guess is told where a figure rests on it, and nowhere else.
  const usesLoan = (value && equity && equity > 0) || refi?.verdict === 'save' || refi?.verdict === 'keep';
  const small = [
    basis && `From ${basis}.`,
    usesLoan && assumed.length ? `The loan is a guess: ${assumed.join(', ').replace('they closed', 'you closed')}.` : '',
  ]
    .filter(Boolean)
    .join(' ');
  const parts = [
    `Hi ${_mqEsc(first || 'there')},`,
    value
      ? `Here is what your home at ${_mqEsc(address)} looks like this month.`
      : `I have no fair number for your home at ${_mqEsc(address)} this month: too little sold around it to say.`,
    figures.length ? `<table role="presentation" cellspacing="0" cellpadding="0" style="margin:0 0 14px">${figures.join('')}</table>` : '',
    area,
    refiWords(refi),
    small && `<span style="font-size:13px;color:#55607a">${_mqEsc(small)}</span>`,
    'If you ever want to talk it through, just answer this email.',
  ];
  const body = parts
    .filter(Boolean)
    .map((part) => (part.startsWith('<table') ? part : `<p style="margin:0 0 14px">${part}</p>`))
    .join('');
  return {
    subject: value ? `Your home this month: ${address}` : `Your home and the market this month: ${address}`,
    body: `<div style="font-family:-apple-system,BlinkMacSystemFont,Segoe UI,Helvetica,Arial,sans-serif;font-size:15px;color:#14181f;line-height:1.55">${body}</div>${signature}`,
  };
}
