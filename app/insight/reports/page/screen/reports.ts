import { call, expose } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { pageHead, tabs } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { openAccounts, readAccounts } from './accounts.ts';
import { openBuilder, reopenBuilder } from './builder.ts';
import { openDescribed, reopenDescribed } from './described.ts';
import * as handlers from './handlers.ts';
import './reports.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    _rptTab(view: View): Promise<void>;
  }
}
expose(handlers);
expose({ _rptTab });

type View = 'data' | 'saved' | 'accounts';
interface Way {
  label: string;
  open(place: HTMLElement): Promise<void>;
  /** Reads the rows again of a form that stands as it was left. */
  again(): unknown;
}
const views: Record<View, Way> = {
  data: { label: 'Records', open: openBuilder, again: reopenBuilder },
  saved: { label: 'Saved reports', open: openDescribed, again: reopenDescribed },
  accounts: { label: 'Account managers', open: openAccounts, again: readAccounts },
};
let shown: View = 'data';

/** A report that was put together stays so, whichever other tab or page is opened meanwhile. */
export async function openReports(place: HTMLElement): Promise<void> {
  const all = Object.entries(views).map(([key, { label }]) => ({ key, label }));
  const head = html`${pageHead({ title: 'Reports' })}
    ${tabs({ label: 'Reports', tabs: all, on: shown, press: (key) => call('_rptTab', key as View) })}`;
  const ways = all.map(({ key }) => html`<div data-way="${key}" class="rp-way"></div>`);
  if (!place.querySelector('#rptHead')) place.innerHTML = html`<div id="rptHead"></div>${ways}`.text;
  rewrite(place.querySelector('#rptHead')!, head);
  for (const way of place.querySelectorAll<HTMLElement>('[data-way]')) way.hidden = way.dataset['way'] !== shown;
  const way = place.querySelector<HTMLElement>(`[data-way=${shown}]`)!;
  if (way.dataset['whole']) return void (await views[shown].again());
  await views[shown].open(way);
  way.dataset['whole'] = 'yes';
}

async function _rptTab(view: View): Promise<void> {
  shown = view;
  const place = document.getElementById('panel-reports');
  if (place) await openReports(place);
}
