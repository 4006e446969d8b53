import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { clearHot, hotList, type HotPerson } from '#outreach/automations/shared/routes.ts';

const mostShown = 10;

function hotChip({ type, id, name, email, company, hotReason }: HotPerson): Html {
  const clear = 'Not hot anymore — clear this';
  return html`<span class="hot-chip" title="${hotReason || 'Engaged'}">
    <button type="button" onclick="${call('_openEntityPage', type, id)}"><b>${name || email || 'Someone'}</b>${company && ` · ${company}`}</button>
    <button type="button" class="muted" title="${clear}" aria-label="${clear}" onclick="${call('_dashHotDismiss', type, id)}">×</button>
  </span>`;
}

export function _dashRenderHot(hot: readonly HotPerson[]): void {
  const strip = document.getElementById('dashHotList');
  if (!strip) return;
  strip.hidden = !hot.length;
  rewrite(strip, html`${hot.length > 0 && html`<h2>🔥 Hot</h2>${hot.slice(0, mostShown).map(hotChip)}`}`);
}

export async function _dashLoadHot(): Promise<void> {
  const answer = await ask(hotList, {});
  if (answer.ok) _dashRenderHot(answer.hot);
}

export async function _dashHotDismiss(type: HotPerson['type'], id: string): Promise<void> {
  const cleared = await ask(clearHot, { type, id });
  if (cleared.ok) await _dashLoadHot();
  else showToast({ kind: 'error', title: 'Could not clear it', msg: cleared.error });
}
