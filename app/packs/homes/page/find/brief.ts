/** A buyer who came by the agent's link, wherever such buyers are listed. */
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, pill, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { FindRow } from '../../shared/find/find.ts';

export const sendLabel = 'Build & send their Rudi Zadu';

export function buyerRow({ id, name, contactId, matches, at, sentAt, count, words, hasAgent }: FindRow): Html {
  const day = new Date(at).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
  const facts = [matches ? `${counted(matches, 'home')} fit` : 'No fits yet', day, words && `“${words}”`].filter(Boolean).join(' · ');
  const send = button({ label: sendLabel, small: true, kind: 'primary', press: call('_findSend', id, element) });
  return row({
    title: html`<span class="cut">${name}</span> ${hasAgent && pill('Has an agent', 'red')}${count > 1 && pill('Wrote again', 'amber')}`,
    detail: facts,
    press: call('_openEntityPage', 'contact', contactId),
    actions: sentAt ? pill('Sent', 'green') : send,
    more: { 'data-find-row': id },
  });
}

/** Those who wait for their page, first among the extras of the morning. */
export function _findBriefHtml(buyers: readonly FindRow[]): Html {
  const waiting = buyers.filter(({ sentAt }) => !sentAt);
  if (!waiting.length) return html``;
  return card({ title: 'New buyers from your link', count: waiting.length, body: waiting.map(buyerRow) });
}
