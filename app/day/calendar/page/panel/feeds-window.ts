import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, row } from '#core/page/kit.ts';
import { changeFeeds, googleFeedId, type ShownFeed } from '../../shared/feeds.ts';
import { _actState } from './entries.ts';
import { loadActivitiesPanel } from './screen.ts';
import { swatch } from './views.ts';
import { closeButton, closeWindow, openWindow } from './window.ts';

function feedRow({ id, name, color, error }: ShownFeed): Html {
  const isGoogle = id === googleFeedId;
  const remove = iconButton({ label: `Remove ${name}`, icon: 'trash', small: true, press: call('_actFeedRemove', id) });
  const state = isGoogle ? 'Connected in Settings' : 'Synced';
  return row({
    title: name,
    detail: error ? html`<span class="late">${error}</span>` : state,
    mark: swatch(color),
    actions: html`${!isGoogle && remove}`,
    more: { class: 'li cal-feed' },
  });
}

/** None are told only where they were read. */
function noFeeds(): Html {
  const { isReading, feedFailure } = _actState;
  if (feedFailure) return empty({ text: 'Your calendars could not be read.', alert: true });
  return empty({ text: isReading ? 'Your calendars are still being read.' : 'No calendar is synced yet.' });
}

export function _actOpenFeeds(): void {
  const feeds = _actState.feeds.filter(({ isOwn }) => !isOwn);
  openWindow({
    title: 'Synced calendars',
    body: [
      feeds.length ? html`${feeds.map(feedRow)}` : noFeeds(),
      field({ label: 'Name', more: { id: 'actFeedName', placeholder: 'Work', autofocus: true } }),
      field({
        label: 'Address',
        hint: 'The ICS link of a published calendar. It is only read.',
        more: { id: 'actFeedUrl', placeholder: 'https://…' },
      }),
    ],
    actions: [
      closeButton('Close'),
      button({ label: 'Add calendar', kind: 'primary', press: call('_actFeedAdd'), more: { id: 'actFeedAddBtn', type: 'submit' } }),
    ],
  });
}

function showAdding(isAdding: boolean): void {
  const control = document.getElementById('actFeedAddBtn');
  if (control) Object.assign(control, { disabled: isAdding, textContent: isAdding ? 'Adding…' : 'Add calendar' });
}

export async function _actFeedAdd(): Promise<void> {
  const feed = { name: typed('actFeedName'), url: typed('actFeedUrl') };
  if (!feed.url) return void on.showToast({ kind: 'error', title: 'Paste a calendar URL' });
  showAdding(true);
  const answer = await ask(changeFeeds, { action: 'add', feed });
  showAdding(false);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not add', msg: answer.error || 'Failed' });
  closeWindow();
  on.showToast({ kind: 'success', title: 'Calendar added — syncing…' });
  await loadActivitiesPanel(true);
  _actOpenFeeds();
}

export async function _actFeedRemove(id: string): Promise<void> {
  if (!(await on.showConfirm('Remove this calendar?', ['Its events will stop showing in your calendar.'], 'Remove'))) return;
  const answer = await ask(changeFeeds, { action: 'remove', id });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not remove', msg: answer.error });
  await loadActivitiesPanel(true);
  _actOpenFeeds();
}
