import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { clearHot, hotList, type HotPerson } from '#outreach/automations/shared/routes.ts';

const mostShown = 10;

function hotChip({ type, id, name, email, company, hotReason }: HotPerson): Html {
  const clear = 'Not hot anymore — clear this';
  return html`<span class="hot-chip" title="${hotReason || 'Engaged'}">
    <button type="button" onclick="${call('_openEntityPage', type, id)}"><b>${name || email || 'Someone'}</b>${company && ` · ${company}`}</button>
    <button type="button" class="muted" title="${clear}" aria-label="${clear}" onclick="${call('_dashHotDismiss', type, id)}">×</button>
  </span>`;
}

let shown: readonly HotPerson[] = [];

export function _dashRenderHot(hot: readonly HotPerson[]): void {
  shown = hot;
  const strip = document.getElementById('dashHotList');
  if (!strip) return;
  strip.hidden = !hot.length;
  rewrite(strip, html`${hot.length > 0 && html`<h2>🔥 Hot</h2>${hot.slice(0, mostShown).map(hotChip)}`}`);
}

export async function _dashLoadHot(): Promise<void> {
  const answer = await ask(hotList, {});
  if (answer.ok) return _dashRenderHot(answer.hot);
  const strip = document.getElementById('dashHotList');
  // Those who were read before stay.
  if (!strip || shown.length) return;
  strip.hidden = false;
  rewrite(strip, html`<span class="muted" role="alert">Who is hot could not be read.</span>${tryAgain(call('_dashLoadHot'))}`);
}

async function markAgain({ type, id, hotAt, hotReason }: HotPerson): Promise<void> {
  const answer = await ask(saveRecord, { type, record: { id, hot: true, hotAt, hotReason }, existing: true });
  if (!answer.ok) showToast({ kind: 'error', title: 'Could not bring it back', msg: answer.error });
  await _dashLoadHot();
}

/** Its cross is small, and stands right beside the name. */
export async function _dashHotDismiss(type: HotPerson['type'], id: string): Promise<void> {
  const person = shown.find((one) => one.type === type && one.id === id);
  const cleared = await ask(clearHot, { type, id });
  if (!cleared.ok) return void showToast({ kind: 'error', title: 'Could not clear it', msg: cleared.error });
  if (person)
    offerUndo({ kind: 'info', title: `${person.name || person.email || 'Someone'} is not hot any more` }, () => markAgain(person));
  await _dashLoadHot();
}
