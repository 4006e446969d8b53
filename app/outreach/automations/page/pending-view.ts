/** A rule's approval in words, the same on the Automations page and in the chat dock. */
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import type { PendingView } from '../shared/pending-stale.ts';

export const plainId = (id: string): string => id.replace(/[^\w-]/g, '');

export function _zvPendOpen(press: Event, type: string, id: string): Promise<void> {
  press.stopPropagation();
  return on._edGoRecordFor(type, id);
}

export function _zvPendOpenHtml({ type = '', id = '', label }: Partial<PendingView['open'][number]>): Html | '' {
  const press = call('_zvPendOpen', event, plainId(type) || 'company', plainId(id));
  return plainId(id) ? html`<button type="button" class="pending-link" onclick="${press}">${label || 'Open'} ↗</button>` : '';
}

export function _zvPendViewBits({ view, summary }: Pick<Approval, 'view' | 'summary'>): { head: Html; sub: Html } {
  const { head, sub, why, warn, open = [] }: Partial<PendingView> = view ?? {};
  const links = open.map(_zvPendOpenHtml).filter(Boolean);
  const lines = [
    why,
    warn && html`<b class="pending-warn">⚠ ${warn}</b>`,
    links.length > 0 && links.map((link, at) => html`${at > 0 && ' · '}${link}`),
  ];
  return {
    head: html`<b>${head || summary || 'Waiting for you'}</b>`,
    sub: html`${sub}${lines.filter(Boolean).map((line) => html`<br />${line}`)}`,
  };
}
