/** The accounts that are being scored, and what holds each down. */
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, facts, openDialog, pageHead, row, sectionHead, stage } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { allAccounts, type Accounts, type NamedReading } from '../shared/account-routes.ts';

export const mostRows = 200;
const shown = new Map<string, NamedReading>();

function accountRow({ id, name, score, label, gaps, compare }: NamedReading): Html {
  return row({
    mark: html`<b class="engagement-score num">${score}</b>`,
    title: name || 'An account without a name',
    detail: gaps[0]?.text ?? compare?.text ?? '',
    actions: html`<span class="engagement-state">${stage(label, Math.ceil(Number(score) / 2), Number(score) < 5 && gaps.length ? 'risk' : 'open')}</span>`,
    press: call('_zvEngagementShow', id),
  });
}

export function accountsHtml({ accounts, scored }: Pick<Accounts, 'accounts' | 'scored'>): Html {
  for (const account of accounts) shown.set(account.id, account);
  if (!accounts.length) return empty({ text: 'No account is scored yet. One is, once it has an open deal and you have been in touch.' });
  return html`${accounts.map(accountRow)}${scored > accounts.length && empty({ text: `These are the first ${accounts.length} of ${scored}.` })}`;
}

export async function _zvEngagementOpen(place: HTMLElement): Promise<void> {
  const answer = await ask(allAccounts, { top: mostRows, soon: true });
  if (!answer.ok) throw new Error(answer.error);
  draw(place, answer);
  if (answer.back !== null) return;
  const later = await ask(allAccounts, { top: mostRows });
  if (later.ok && place.isConnected) draw(place, later);
}

function draw(place: HTMLElement, answer: Accounts): void {
  const { scored, back } = answer;
  const actions = [
    button({ label: back ? `Active again: ${back}` : 'Active again', icon: 'history', press: call('_zvEngageReturns') }),
    button({ label: 'Set your baseline', kind: 'primary', press: call('_zvEngBaseline') }),
  ];
  const head = pageHead({ title: 'Account engagement', count: scored, actions });
  rewrite(place, html`${head}<div class="engagement-list">${accountsHtml(answer)}</div>`);
}

export function _zvEngagementShow(id: string): void {
  const account = shown.get(id);
  if (!account) return;
  const { name, score, label, parts, gaps, compare, baseline } = account;
  openDialog({
    title: `${name}: ${score} of 10, ${label.toLowerCase()}`,
    width: 560,
    body: html`<div class="engagement-detail">${facts(parts.map((part) => [part.label, part.text]))}
      ${gaps.length > 0 && sectionHead({ title: 'What holds it down' })}
      ${gaps.map(({ text, todo }) => html`<p>${text}<br /><span class="muted">${todo}</span></p>`)}
      <p class="hint">${compare?.text} 5 is what a standard deal shows at the same point. Read against ${baseline.label}.</p></div>`,
    actions: [
      button({ label: 'Close', more: { type: 'submit' } }),
      button({ label: 'Open the account', kind: 'primary', press: call('_openEntityPage', 'company', id), more: { type: 'submit' } }),
    ],
  });
}
