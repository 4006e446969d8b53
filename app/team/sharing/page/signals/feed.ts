// The page of Shared Activities: what waits, and what others did.
import { ask } from '#core/page/ask.ts';
import { drawInto, rewriteInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, pageHead, row, partHead, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { clearFeed, markRead, sharedFeed, type FeedRow } from '../../shared/received.ts';
import { say } from '../pieces.ts';

function feedRow({ ownerName, actionType, category, color, entityType, entityId, entityLabel, message, read, createdAt }: FeedRow): Html {
  // A record that still waits in the inbox is not in the book, and has no page.
  const leads = entityType && entityId && actionType !== 'record_shared';
  return row({
    mark: avatar({ name: ownerName }),
    title: html`<span class="cut">${entityLabel || category}</span>${!read && html`<span class="su-new" role="img" aria-label="New"></span>`}`,
    detail: html`<span class="su-category" style="--k:${color}">${category}</span><span class="cut">${[ownerName, message].filter(Boolean).join(' · ')}</span>`,
    figure: on._trackAgo(createdAt),
    ...(leads && { press: call('_suOpenEntity', entityType, entityId, entityLabel) }),
  });
}

/** What is shown counts as seen. */
export async function loadSharedFeed(): Promise<void> {
  if (!document.getElementById('suFeed')) return;
  const answer = await ask(sharedFeed, {});
  if (!answer.ok)
    return drawInto(
      'suFeed',
      empty({ text: `The activity could not be read: ${answer.error}`, alert: true, action: tryAgain(call('loadSharedFeed')) }),
    );
  const { updates } = answer;
  const actions = button({ label: 'Clear', small: true, disabled: !updates.length, press: call('_clearSharedActivity') });
  const rows = updates.length
    ? updates.map(feedRow)
    : empty({ text: 'Nothing yet. What others share with you, and add to a shared account, is told here.' });
  rewriteInto('suFeed', html`${partHead({ title: 'Activity', count: updates.length, actions })}${rows}`);
  const newest = updates.find(({ read }) => !read);
  if (newest && on._activePanel === 'shared') await ask(markRead, { seenAt: newest.createdAt });
}

export async function openSharedActivities(place: HTMLElement): Promise<void> {
  const actions = button({ label: 'Shared accounts', icon: 'share', press: call('_saBackToList') });
  if (!place.querySelector('#suFeed'))
    place.innerHTML =
      html`${pageHead({ title: 'Shared Activities', actions })}<div class="share-page"><div id="suInbox"></div><div id="suFeed"></div></div>`.text;
  void on.loadSharesInbox();
  await loadSharedFeed();
}

export async function _clearSharedActivity(): Promise<void> {
  const lines = [
    'This clears the activity log and removes non-share items like transport test pings and telemetry.',
    'Your real shared records are kept.',
  ];
  if (!(await showConfirm('Clear shared activity?', lines, 'Clear'))) return;
  const answer = await ask(clearFeed, {});
  if (!answer.ok) say('error', 'Clear failed', answer.error);
  await Promise.all([loadSharedFeed(), on.loadSharesInbox(), on.refreshSharedUpdateCount()]);
}

export async function _fetchEntityRecord(type: string, id: string): Promise<AnyRecord> {
  const answer = isTableName(type) ? await ask(oneRecord, { type, id }) : undefined;
  return answer?.ok ? answer.record : { id };
}

export async function _suOpenEntity(type: string, id: string, label = ''): Promise<void> {
  if (!type || !id) return;
  if (type === 'shared_room') await on._saOpenRoom(id);
  else if (type === 'connection') on.goPanel('chat');
  else await on._openEntityPage(type, id, { name: label, ...(await _fetchEntityRecord(type, id)) });
}
