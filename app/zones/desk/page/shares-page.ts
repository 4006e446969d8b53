// The frame of the Shares page: its buttons, its tabs, and the places that its parts draw into.
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pageHead, tabs } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { paint, pressing, tiles } from './drawing.ts';
import { paintBoard, readActs } from './home/board.ts';
import { home, paintHome, readHome } from './home/home.ts';
import { kindsPanel } from './kinds.ts';
import { _saLoadProspectRooms, _saRoomsRender, readZones } from './list/card.ts';

type Tab = 'home' | 'main' | 'inbox';
let tab: Tab = 'home';

const places: Record<Tab, string[]> = {
  home: ['zvZonesBoard', 'zvZonesHome'],
  main: ['zvShNumbers', 'zvZoneKinds', 'saProspectRooms', 'saEventZones', 'saEventPages', 'saAccounts'],
  inbox: ['saInbox'],
};
const amber = '#d97706';
const launchHint =
  'A page for a customer or prospect. Pick the account and the people, choose what the page starts from, then publish and invite. Straight to the builder is on the first step.';

const salesHint = 'A page for your manager: your pipeline, your forecast and your record, with the rest of the team.';

function frame(): Html {
  const actions = html`${button({ label: '+ Event Zone', press: call('_evtZoneNew') })}
    ${button({ label: '+ Customer Zone', press: call('_zvZoneLaunch'), more: { id: 'saLaunchBtn', title: launchHint } })}
    ${button({ label: '+ Sales Zone', press: call('_zvZoneFor', 'manager'), more: { id: 'zvSalesZoneBtn', title: salesHint } })}
    ${button({ label: '+ Connected Zone', press: call('_zvNzNew') })}
    ${button({ label: 'New zone', icon: 'plus', kind: 'primary', press: call('_zvZoneNewMenu', element), more: { id: 'saNewBtn' } })}`;
  const offered = [
    { key: 'home', label: 'Home' },
    { key: 'main', label: 'Shares and Zones' },
    { key: 'inbox', label: 'Inbox' },
  ];
  return html`${pageHead({ title: 'Shares', actions })}<div id="sharedAccountsMount" class="zone-desk zvst-${tab}">
    <div id="zvShTabs">${tabs({ label: 'Shares', tabs: offered, on: tab, press: (key) => call('_zvSharesTab', key) })}</div>
    ${places[tab].map((id) => html`<div id="${id}"></div>`)}</div>`;
}

/** Draws the numbers and the kinds; whoever changes one of them calls this. */
export function _zvSharesTidy(): void {
  const summary = home.answer?.summary;
  const events = on._evtRooms ?? [];
  const { accounts, orgs, inbound, pending } = on._sharedStats;
  const kinds = (['customer', 'work', 'partner', 'sales'] as const).flatMap((kind) =>
    summary?.kinds[kind] ? `${summary.kinds[kind]} ${kind}` : [],
  );
  const down = events.filter(({ token }) => !token).length;
  const numbers = tiles([
    { label: 'Zones live', value: summary?.live ?? '—', colour: '#7b6dff', note: kinds.join(' · ') },
    { label: 'People on zones', value: summary?.people ?? '—', colour: '#0ea5e9' },
    { label: 'Need you', value: summary?.needs ?? '—', colour: Boolean(summary?.needs) && amber },
    { label: 'Events live', value: events.length - down, colour: '#dc2626', note: phrase('', down > 0 && down, ' taken down') },
    { label: 'Connected zones', value: on._zvNz.zones.length, colour: '#db2777' },
    {
      label: 'Accounts shared out',
      value: accounts,
      colour: '#4f46e5',
      note: counted(orgs, 'organization') + phrase(' · ', inbound > 0 && inbound, ' shared in'),
    },
    { label: 'Waiting to accept', value: pending, colour: pending > 0 && amber },
  ]);
  paint('zvShNumbers', numbers);
  paint('zvZoneKinds', kindsPanel());
}

/** Reads again what the tab shows, without asking the service. After an act of the user's own, nothing holds the picture still. */
export async function _zvSharesRefresh(byUser = false): Promise<void> {
  await Promise.all([readHome(), tab === 'home' ? readActs() : readZones()]);
  paintHome();
  paintBoard(byUser);
  _zvSharesTidy();
}

const freshMs = 60_000;

/** Asks the service what is new; only a press asks it again within a minute. */
export async function _zvZbLoad(isPressed = true): Promise<void> {
  if (!isPressed && Date.now() - home.syncedAt < freshMs) return;
  await pressing(document.querySelector<HTMLButtonElement>('#zvZbRefresh'), 'Reading…', () => readHome(true));
  await _zvSharesRefresh(true);
}

/** Shows what is here at once, and what the service has when that has come. */
export async function loadSharesPage(): Promise<void> {
  if (!document.getElementById('panel-shared-accounts')) return;
  paint('panel-shared-accounts', frame());
  const [, mine, inbox] = document.querySelectorAll('#zvShTabs [role=tab]');
  mine?.setAttribute('id', 'saTabMine');
  inbox?.setAttribute('id', 'saTabInbox');
  if (tab === 'inbox') return void (await on.loadSharesInbox());
  void on.loadSharesInbox();
  paintBoard();
  _zvSharesTidy();
  _saRoomsRender();
  await Promise.all([_zvSharesRefresh(), on._zvNzLoad(), tab === 'main' && on.loadSharedAccounts(), on._saLoadEventPages()]);
  _zvSharesTidy();
  void (tab === 'home' ? _zvZbLoad(false) : _saLoadProspectRooms(true));
}

/** Picks the tab that the page opens on next. */
export function _zvSharesTabNext(key: string): void {
  tab = key === 'main' || key === 'inbox' ? key : 'home';
}

export function _zvSharesTab(key: string): Promise<void> {
  _zvSharesTabNext(key);
  return loadSharesPage();
}
