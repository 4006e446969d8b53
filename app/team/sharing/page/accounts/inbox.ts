// What others shared, while it waits to be added, accepted or dismissed.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, iconButton, logoTile, row, partHead, tryAgain, waitingRows } from '#core/page/kit.ts';
import { badge } from '#core/page/kit/marks.ts';
import { showConfirm } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { takeOff } from '#core/page/take-off.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { acceptItem, dismissShare, shareInbox, type ReceivedShare } from '../../shared/received.ts';
import { isAccountShare } from '../../shared/room-rules.ts';
import { sharedRooms, stopRoom, type SharedRoom } from '../../shared/share-routes.ts';
import { accountName, say } from '../pieces.ts';
import { drawAccounts } from './list.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _inboundRecordCache: Record<string, ReceivedShare>;
  }
}
Object.assign(on, { _inboundRecordCache: {} });

/** The inbox is a tab of the Shares page, and stands above the feed too. */
const places = (): Element[] => [...document.querySelectorAll('#saInbox, #suInbox')];
/** Bears the number of what waits, for the page opens on another tab. */
const tabInbox = (): HTMLElement | null => document.getElementById('saTabInbox');
let turn = 0;

export function sharedByChip(item?: { fromName?: string | undefined; fromEmail?: string | undefined } | null): Html | '' {
  if (!item) return '';
  const words = `Shared by ${item.fromName || item.fromEmail || 'a teammate'}`;
  return html`<span class="shared-glow" title="${words}">${words}</span>`;
}

const kindOf = (type: string): string => (type === 'followup' ? 'Template' : singularLabel(type, on._edtDef(type)));

function itemRow(item: ReceivedShare): Html {
  const { id, entityType, entityLabel, fromEmail, createdAt } = item;
  const [name, kind] = [entityLabel || 'Untitled', kindOf(entityType)];
  return row({
    mark: ['contact', 'lead'].includes(entityType) ? avatar({ name }) : logoTile({ name }),
    title: name,
    detail: html`<span>${kind}</span>${sharedByChip(item)}<span class="cut">${fromEmail}</span>`,
    figure: nearDay(createdAt),
    actions: html`${button({ label: 'Add', small: true, kind: 'line', press: call('_shareItemAccept', id) })}
      ${button({ label: 'Dismiss', small: true, press: call('_shareItemDismiss', id) })}`,
  });
}

function roomRow(room: SharedRoom): Html {
  const { id, ownerName: fromName, ownerEmail: fromEmail, message, createdAt } = room;
  return row({
    mark: logoTile({ name: accountName(room) }),
    title: accountName(room),
    detail: html`${sharedByChip({ fromName, fromEmail })}<span class="cut">${[fromEmail, message].filter(Boolean).join(' · ')}</span>`,
    figure: nearDay(createdAt),
    press: call('_saOpenRoom', id),
    actions: html`${button({ label: 'Accept', small: true, kind: 'line', press: call('_roomAcceptFromModal', id, 'inbox') })}
      ${button({ label: 'Decline', small: true, press: call('_saDecline', id, accountName(room)) })}`,
  });
}

function inboxHtml(items: readonly ReceivedShare[], rooms: readonly SharedRoom[], trouble?: string): Html {
  const all = button({ label: 'Accept all', small: true, press: call('_roomAcceptFromModal', rooms.map(({ id }) => id).join(), 'inbox') });
  const actions = html`${items.length > 0 && button({ label: 'Clear all', small: true, press: call('_shareItemClearAll') })}
    ${iconButton({ label: 'Look for new shares', icon: 'refresh', small: true, press: call('loadSharesInbox'), more: { id: 'saRefreshBtn2' } })}`;
  return html`${trouble && empty({ text: `New shares could not be fetched: ${trouble}`, alert: true })}
    ${rooms.length > 0 && partHead({ title: 'Accounts to accept', count: rooms.length, actions: rooms.length > 1 ? all : [] })}${rooms.map(roomRow)}
    ${partHead({ title: 'Records shared with you', count: items.length, actions })}
    ${items.length ? items.map(itemRow) : empty({ text: 'No record is waiting.' })}`;
}

export async function _loadShareInbox(): Promise<void> {
  const own = ++turn;
  const inbox = await ask(shareInbox, {});
  const read = await ask(sharedRooms, {});
  if (own !== turn) return;
  if (inbox.ok) on._inboundRecordCache = Object.fromEntries(inbox.items.map((item) => [item.id, item]));
  const rooms = read.ok ? read.rooms.filter((room) => isAccountShare(room) && room.mine === false && !room.accepted) : [];
  const content = inbox.ok
    ? inboxHtml(inbox.items, rooms, read.ok ? inbox.trouble : read.error)
    : empty({ text: `What was shared with you could not be read: ${inbox.error}`, alert: true, action: tryAgain(call('loadSharesInbox')) });
  for (const place of places()) rewrite(place, content);
  tabInbox()?.querySelector('.count')?.remove();
  tabInbox()?.insertAdjacentHTML('beforeend', badge(rooms.length + (inbox.ok ? inbox.items.length : 0)).text);
}

export async function loadSharesInbox(): Promise<void> {
  if (!places().length && !tabInbox()) return;
  for (const place of places()) if (!place.childElementCount) place.innerHTML = waitingRows({ rows: 2 }).text;
  _wireInboxTabs();
  await _loadShareInbox();
}

export function _wireInboxTabs(): void {
  const presses = { saTabMine: () => on._zvSharesTab('main'), saTabInbox: () => on._zvSharesTab('inbox'), saRefreshBtn2: loadSharesInbox };
  for (const [id, onclick] of Object.entries(presses)) Object.assign(document.getElementById(id) ?? {}, { onclick });
}

async function afterwards(): Promise<void> {
  await Promise.all([loadSharesInbox(), drawAccounts(), on.refreshSharedUpdateCount()]);
}

/** Turns down an account that somebody offers, where the user stands. */
export async function _saDecline(roomId: string, name: string): Promise<void> {
  if (
    !(await showConfirm(
      `Decline ${name}?`,
      ['It goes from your shares. Whoever shared it keeps theirs, and sees that you declined.'],
      'Decline',
    ))
  )
    return;
  const answer = await ask(stopRoom, { roomId });
  if (!answer.ok) return say('error', 'Not declined', answer.error);
  say('success', 'Declined', name);
  await afterwards();
}

export function _shareItemAccept(id: string): Promise<void> {
  return takeOff(id, async () => {
    const answer = await ask(acceptItem, { id });
    if (!answer.ok) {
      say('error', 'Add failed', answer.error || 'Failed');
      return false;
    }
    const kind = answer.entityType ? kindOf(answer.entityType).toLowerCase() : 'record';
    if (answer.createdNew) say('success', 'Added', `Added to your CRM (${kind}).`);
    else if (answer.corrected) say('success', 'Updated', 'Your copy now has their changes.');
    else say('success', 'Added', 'Already in your CRM — linked.');
    return afterwards();
  });
}

export function _shareItemDismiss(id: string): Promise<void> {
  return takeOff(id, async () => {
    const answer = await ask(dismissShare, { id });
    return answer.ok ? afterwards() : say('error', 'Dismiss failed', answer.error || 'Failed');
  });
}

export async function _shareItemClearAll(): Promise<void> {
  // More may come in while the question stands.
  const ids = Object.keys(on._inboundRecordCache);
  const lines = [`This dismisses all ${ids.length} record(s) shared with you.`, 'Anything you already added to your CRM is kept.'];
  if (!(await showConfirm('Clear all shared records?', lines, 'Clear all'))) return;
  const answer = await ask(dismissShare, { all: true, ids });
  if (!answer.ok) return say('error', 'Clear failed', answer.error || 'Failed');
  say('success', 'Cleared', `${answer.removed ?? 0} dismissed.`);
  await afterwards();
}
