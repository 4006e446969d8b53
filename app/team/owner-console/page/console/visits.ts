import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { route, type Refused, type Route } from '#core/shared/route.ts';
import { stat } from './tabs.ts';

interface Counted {
  k: string;
  n: number;
}
interface Visits {
  ok: true;
  today?: number;
  d7?: number;
  d30?: number;
  byDay?: { d: string; n: number }[];
  topPages?: Counted[];
  topRefs?: Counted[];
}
const siteVisits: Route<object, Visits> = route('GET', '/api/site/visits');

function top(title: string, list: readonly Counted[] = []): Html | false {
  return (
    list.length > 0 &&
    html`<div><h3>${title}</h3>${list.slice(0, 6).map(({ k, n }) => html`<div class="row"><span class="cut grow">${k}</span><b class="num">${n.toLocaleString()}</b></div>`)}</div>`
  );
}

export function visitsHtml(answer: Visits | Refused | undefined): Html {
  if (!answer?.ok) return html`<p class="muted">${answer?.error || 'Website visits did not load.'}</p>`;
  const { today = 0, d7 = 0, d30 = 0, byDay = [], topPages, topRefs } = answer;
  const most = Math.max(1, ...byDay.map(({ n }) => n));
  const bars = byDay.map(({ d, n }) => {
    const height = Math.max(2, Math.round((n / most) * 58));
    return html`<i class="${n ? '' : 'none'}" style="height:${height}px" title="${d}: ${counted(n, 'visit')}"></i>`;
  });
  return html`<div class="own-stats">${stat('Today', today)}${stat('7 days', d7)}${stat('30 days', d30)}</div>
    <div class="own-bars">${bars}</div>
    <div class="own-tops">${top('Top pages', topPages)}${top('Where they came from', topRefs)}</div>
    ${'_siteVisitsOpen' in window && button({ label: 'Recent visits', small: true, press: call('_ownerVisitsOpen') })}`;
}

export async function drawVisits(): Promise<void> {
  drawInto('zvOwnVisits', visitsHtml(await ask(siteVisits, {})));
}
export function _ownerVisitsOpen(): void {
  (window as { _siteVisitsOpen?(): void })._siteVisitsOpen?.();
}
