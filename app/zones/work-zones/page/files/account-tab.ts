import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';

/** The Zones tab of an account's page, which is filled when somebody looks at it; nothing for other records, nor for places of the user's own life. */
export function _zvAzTab(type: string, cid: string): { id: string; label: string; title: string; content: Html } | undefined {
  if (type !== 'company' || on._zvUiMode() === 'life') return undefined;
  return {
    id: '__zones',
    label: 'Zones',
    title: 'Every Work, Partner and Sales Zone this account is on, and the documents it shares in them',
    content: html`<div class="az" data-az="${cid}" data-keep="zones-of-${cid}"><p class="muted">Loading…</p></div>`,
  };
}
