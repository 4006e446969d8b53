import { expose, wrap } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { touches } from '#core/page/panels.ts';
import { _rsBootStatus, _rsLockHubFields, _rsShareChipHtml, sharedTypes } from './chips.ts';
import * as handlers from './handlers.ts';
import './sync.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

addToHead(({ type, id }) => (sharedTypes.has(type) ? _rsShareChipHtml(type, id) : ''));
wrap('_entityDetailRefresh', 'fields of the hub', (refresh) => async () => {
  await refresh();
  _rsLockHubFields();
});
addEventListener('focusin', ({ target }) => {
  if (target instanceof Element && target.matches('.cell-edit')) _rsLockHubFields();
});
wrap('_zvDataApply', 'offers of the team', (before) => (changed) => {
  before(changed);
  if (touches(changed, ['rec_offer'])) void handlers._rsOffersRender();
  // A first offer, or the end of the membership, under open windows.
  if (touches(changed, ['rec_offer', 'sync_log'])) void _rsBootStatus();
});
void _rsBootStatus();
