import { call, expose } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { pageHead, tabs } from '#core/page/kit.ts';
import { openAccounts } from './accounts.ts';
import { openBuilder } from './builder.ts';
import { openDescribed } from './described.ts';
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
const views: Record<View, { label: string; open(place: HTMLElement): Promise<void> }> = {
  data: { label: 'Records', open: openBuilder },
  saved: { label: 'Saved reports', open: openDescribed },
  accounts: { label: 'Account managers', open: openAccounts },
};
let shown: View = 'data';

export async function openReports(place: HTMLElement): Promise<void> {
  const all = Object.entries(views).map(([key, { label }]) => ({ key, label }));
  place.innerHTML = html`${pageHead({ title: 'Reports' })}
    ${tabs({ label: 'Reports', tabs: all, on: shown, press: (key) => call('_rptTab', key as View) })}
    <div id="rptView"></div>`.text;
  await views[shown].open(place.querySelector<HTMLElement>('#rptView')!);
}

async function _rptTab(view: View): Promise<void> {
  shown = view;
  const place = document.getElementById('panel-reports');
  if (place) await openReports(place);
}
