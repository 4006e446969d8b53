import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { pill } from '#core/page/kit/marks.ts';
import { otherWindows, type Peer, raise } from './bus.ts';
import { landingRole } from './open-here.ts';
import { _zvWinFrame, here } from './opened-as.ts';

const roleLabels: Record<string, string> = {
  main: 'Main app',
  inbox: 'Inbox',
  records: 'Companies',
  chat: 'Researcher',
  composer: 'New email',
};

/** A window that plays no part of its own is called after its page. */
function labelOf(role: string): string {
  return roleLabels[role] ?? (on._navLocLabel({ kind: 'panel', panel: role }) || role);
}

/** Where the records go that are opened here. */
function landing(): Html {
  if (here.role === 'records') return html`Records opened from your other windows land here.`;
  const role = landingRole();
  if (!role) return html`No other zovira window is open — records will open in this one.`;
  return html`Accounts and deals you open from here go to <b>${role === 'records' ? 'Companies' : 'the main app'}</b>.`;
}

/** Nothing else leads back to the window's own page from another, as from the settings: it has no menus. A record's page has a way of its own. */
function wayBack(): Html | false {
  const [now, before] = [on._navCur, on._navStack.at(-1)];
  if (!before || now?.kind !== 'panel' || now.panel === here.panel) return false;
  return button({ label: on._navLocLabel(before) || 'Back', icon: 'back', small: true, press: call('_navGoBack') });
}

function windowButton({ window, role, shows }: Peer): Html {
  return button({ label: labelOf(role), small: true, press: call('_zvWinRaise', role, window), more: { title: shows } });
}

/** Paints the line at the top of a window beside the main one. */
export function _zvWinBarRender(): void {
  const frame = document.querySelector('.app');
  if (!_zvWinFrame || !frame) return;
  let bar = document.getElementById('zvWinBar');
  if (!bar) {
    bar = Object.assign(document.createElement('header'), { id: 'zvWinBar' });
    frame.prepend(bar);
  }
  const news = document.getElementById('dataNote');
  bar.innerHTML =
    html`${wayBack()}${pill(labelOf(here.role))}<span class="cut">${landing()}</span><span class="grow"></span>${otherWindows().map(windowButton)}`.text;
  if (news) bar.querySelector('.cut')?.after(news);
}

export function _zvWinRaise(role: string, window: string): void {
  raise(role, window);
}
