// The shared accounts on the Shares page: by organization, and one organization's own view.
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { avatar, button, empty, icon, iconButton, logoTile, pill, row, sectionHead, tryAgain, waitingRows } from '#core/page/kit.ts';
import { panelOf } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { chatInbox } from '#ai/chat/shared/conversations.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import type { KeyChangeWarning } from '../../shared/config.ts';
import { isAccountShare, isAwaited } from '../../shared/room-rules.ts';
import {
  restoreRoom,
  sharedRooms,
  stoppedRooms,
  stopRoom,
  zoneShares,
  type SharedRoom,
  type ZoneShare,
} from '../../shared/share-routes.ts';
import { repin } from '../../shared/transport-routes.ts';
import { accountName, closeDialog, namesIn, say, showDialog, tellUndelivered } from '../pieces.ts';
import { countsOf, groupRooms, markOf, type Group, type Grouped } from './groups.ts';
import { markSeen, unreadRooms } from '../view/chat-badge.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _sharedStats: { accounts: number; orgs: number; inbound: number; pending: number };
    /** The group whose view is open. */
    _sharedLastRecip: Pick<Group, 'key'> | null;
    _saSelected: Set<string>;
    _saStopCtx: { ids: string[] } | null;
  }
}
Object.assign(on, {
  _sharedStats: { accounts: 0, orgs: 0, inbound: 0, pending: 0 },
  _sharedLastRecip: null,
  _saSelected: new Set(),
  _saStopCtx: null,
});

const foldKey = 'zovira_stopped_open';
let turn = 0;

/** The accounts in whose chat something is new. */
let unread: ReadonlySet<string> = new Set();

function chatButton({ id }: SharedRoom): Html {
  const isUnread = unread.has(id);
  return button({
    label: isUnread ? 'New in chat' : 'Chat',
    small: true,
    ...(isUnread && { kind: 'line' }),
    press: call('_saOpenRoomChat', id),
  });
}

function accountRow(room: SharedRoom, group?: Group): Html {
  const { id, title, rootType, createdAt = '', mine, accepted, draft } = room;
  const access = [...(group?.contacts.values() ?? [])].flatMap(({ name, rooms }) => (rooms.has(id) ? [name] : [])).join(', ');
  const who = mine === false ? `From ${room.ownerName || room.ownerEmail}` : phrase('Access: ', access);
  const name = title || 'Untitled';
  const tick = html`<input type="checkbox" class="sa-sel" data-room="${id}" aria-label="Select ${name}" ${on._saSelected.has(id) && 'checked'} onchange="${call('_saSelect', id, checked)}" />`;
  return row({
    mark: html`${group && tick}${logoTile({ name })}`,
    title: html`<span class="cut">${name}</span>${draft ? pill('Draft', 'amber') : pill(mine === false ? 'Shared in' : 'Shared', 'muted')}`,
    detail: html`<span>${rootType ? singularLabel(rootType, on._edtDef(rootType)) : 'Account'}</span>${who && html`<span class="cut" title="${access}">${who}</span>`}`,
    figure: nearDay(createdAt),
    press: call('_saOpenRoom', id),
    actions: html`${mine === false && !accepted && button({ label: 'Accept', small: true, kind: 'line', press: call('_roomAcceptFromModal', id, 'inbox') })}
      ${chatButton(room)}${iconButton({ label: `Stop sharing ${name}`, icon: 'close', small: true, press: call('_saStopConfirm', id) })}`,
    more: { class: 'li can-press sa-acct', 'data-room': id },
  });
}

function groupRow(group: Group): Html {
  const { key, label, isOrg, rooms, inRooms, contacts } = group;
  const { accepted, pending, firstPending } = countsOf(group);
  const waiting = firstPending
    ? html`<button type="button" class="btn small sa-pending" title="${pending.tip}" onclick="${call('_saOpenPending', firstPending)}"><span class="cut">${pending.label}</span></button>`
    : html`<span class="sm muted" title="${pending.tip}">${pending.label}</span>`;
  const people = [...contacts.values()].map((person) => `${markOf(person)} ${person.name}`);
  const unanswered = inRooms.filter((room) => !room.accepted).length;
  const numbers = [
    rooms.length && `${rooms.length} shared out`,
    inRooms.length && `${inRooms.length} shared in`,
    unanswered && `${unanswered} for you to accept`,
  ].filter(Boolean);
  return row({
    mark: isOrg ? logoTile({ name: label }) : avatar({ name: label }),
    title: label,
    detail: [...numbers, people.join(', ')].join(' · '),
    press: call('loadSharedOrg', { key }),
    actions: html`${rooms.length > 0 && html`<span class="sm muted" title="${accepted.tip}">${accepted.label}</span>${waiting}`}`,
  });
}

function zoneRow({ id, zoneId, toEmail, title = '' }: ZoneShare): Html {
  const actions = button({ label: 'Stop sharing', small: true, press: call('_saZoneUnshare', id, zoneId, toEmail, title) });
  return row({ mark: icon('globe'), title: title || 'Zone', detail: toEmail, press: call('_zvZhOpen', zoneId), actions });
}

function keyWarning({ email }: KeyChangeWarning): Html {
  return row({
    mark: icon('lock'),
    title: html`<span class="cut late">The encryption key of ${email} has changed</span>`,
    detail: 'What you share stays sealed to the key that they had before, until you trust the new one.',
    actions: button({
      label: 'Trust the new key',
      small: true,
      kind: 'line',
      press: call('_zvE2eRepin', element),
      more: { 'data-em': email },
    }),
  });
}

const part = (title: string, rows: Html[]): Html | false => rows.length > 0 && html`${sectionHead({ title, count: rows.length })}${rows}`;

function overview({ groups, unaddressed, strays }: Grouped, zones: readonly ZoneShare[]): Html {
  const share = button({ label: 'Share an account', icon: 'share', small: true, press: call('openShareAccountModal') });
  const isEmpty = !groups.length && !unaddressed.length && !strays.length;
  return html`<div id="rsOffersMount"></div>${sectionHead({ title: 'Shared accounts', count: groups.length, actions: share })}
    ${isEmpty ? empty({ text: 'No shared accounts yet. Share one, and both sides work on it live.' }) : groups.map(groupRow)}
    ${part(
      'Shared with you',
      strays.map((room) => accountRow(room)),
    )}${part(
      'Without a recipient',
      unaddressed.map((room) => accountRow(room)),
    )}
    ${part('Zones you shared', zones.map(zoneRow))}`;
}

const backButton = (): Html => button({ label: 'All shared accounts', icon: 'left', small: true, press: call('loadSharedAccounts') });
const openView = (): HTMLElement | null => document.querySelector('#saAccounts > [data-roomfill]');

function groupView(group: Group, zones: readonly ZoneShare[]): Html {
  const addresses = new Set([...group.contacts.values()].map(({ email }) => email));
  const stop = button({
    label: 'Stop sharing the ticked',
    small: true,
    disabled: !on._saSelected.size,
    press: call('_saStopConfirm'),
    more: { id: 'saStopBtn' },
  });
  const rooms = [...group.rooms, ...group.inRooms];
  return html`${sectionHead({ title: group.label, count: rooms.length, actions: [stop, backButton()] })}${rooms.map((room) => accountRow(room, group))}
    ${part('Zones you shared', zones.filter(({ toEmail }) => addresses.has(toEmail)).map(zoneRow))}`;
}

function count(rooms: readonly SharedRoom[], { groups }: Grouped): void {
  const accounts = rooms.filter(isAccountShare);
  const out = accounts.filter(({ mine }) => mine !== false);
  const pending = out.filter((room) => room.collaborators?.length && isAwaited(room)).length;
  on._sharedStats = { accounts: out.length, orgs: groups.length, inbound: accounts.length - out.length, pending };
  on._zvSharesTidy();
}

/** Draws whichever of the two is open, as things are now. */
async function drawList(): Promise<void> {
  if (!document.getElementById('saAccounts')) return;
  const own = ++turn;
  const stopped = document.createElement('div');
  const [read, shares, config, inbox] = await Promise.all([
    ask(sharedRooms, {}),
    ask(zoneShares, {}),
    ask(readConfig, {}),
    ask(chatInbox, {}),
    _saStoppedNote(stopped),
  ]);
  if (own !== turn) return;
  if (!read.ok) return drawInto('saAccounts', empty({ text: read.error, alert: true, action: tryAgain(call('loadSharedAccounts')) }));
  unread = new Set(unreadRooms(read.rooms, inbox.ok ? inbox.threads : undefined).map(({ id }) => id));
  const [grouped, zones] = [groupRooms(read.rooms), shares.ok ? shares.shares : []];
  const open = grouped.groups.find(({ key }) => key === on._sharedLastRecip?.key);
  const warnings = ('e2eKeyChangeWarnings' in config && config.e2eKeyChangeWarnings) || [];
  drawInto(
    'saAccounts',
    html`<div id="saList">${warnings.map(keyWarning)}${open ? groupView(open, zones) : overview(grouped, zones)}</div>`,
  );
  if (!open) document.getElementById('saAccounts')?.append(stopped);
  void on._rsOffersRender?.();
  count(read.rooms, grouped);
}

/** Follows a change. A shared view in the list's place does so by itself. */
export async function drawAccounts(): Promise<void> {
  if (document.getElementById('saList')) await drawList();
}

/** Opens a shared view in the list's place, from anywhere. */
export async function _saOpenRoom(roomId: string): Promise<void> {
  if (!document.getElementById('saAccounts')?.checkVisibility()) {
    on._zvSharesTabNext('main');
    await on.goPanel('shared-accounts');
  }
  const own = ++turn;
  const head = sectionHead({ title: 'Shared account', actions: backButton() });
  // The list goes at once: a change that comes in meanwhile would be drawn in it, and the view never opened.
  drawInto('saAccounts', html`${head}<div data-roomfill="${roomId}">${waitingRows({ rows: 4 })}</div>`);
  const read = await ask(sharedRooms, {});
  if (own !== turn) return;
  if (!read.ok || !read.rooms.some(({ id }) => id === roomId)) {
    say('error', 'Could not open it', read.ok ? 'That account is not shared any more.' : read.error);
    return drawList();
  }
  await on.loadSharedRoom(roomId, openView());
  document.getElementById('saAccounts')?.scrollIntoView({ block: 'start' });
}

export function loadSharedOrg(recipient: Pick<Group, 'key'> | null): Promise<void> {
  on._sharedLastRecip = recipient;
  on._saSelected.clear();
  return drawList();
}

export function loadSharedAccounts(): Promise<void> {
  return loadSharedOrg(null);
}

export function _saSelect(roomId: string, isTicked: boolean): void {
  if (isTicked) on._saSelected.add(roomId);
  else on._saSelected.delete(roomId);
  document.getElementById('saStopBtn')?.toggleAttribute('disabled', !on._saSelected.size);
}

export async function _saStoppedNote(mount: HTMLElement): Promise<void> {
  const read = await ask(stoppedRooms, {});
  if (!read.ok || !read.rooms.length) return;
  const rows = read.rooms.map((room) => {
    const { id, title, ownerEmail, mine, deletedAt } = room;
    const party = mine ? phrase(' · shared with ', namesIn(room)) : phrase(' · from ', ownerEmail);
    const words = (title || '(untitled)') + party + phrase(' · stopped ', nearDay(deletedAt));
    return html`<div class="sa-stopped-row"><span class="cut grow">${words}</span>${button({ label: 'Allow again', small: true, press: call('_saRestoreRoom', id) })}</div>`;
  });
  const fold = html`<details class="sa-stopped" ${kept(foldKey) === '1' && 'open'}><summary>Stopped shares (${rows.length})</summary>
    <p class="sm muted">Nothing from these reaches this install any more. Their content is gone; allowing one again lets the sender’s next push refill it.</p>${rows}</details>`;
  mount.insertAdjacentHTML('beforeend', fold.text);
  const drawn = mount.lastElementChild as HTMLDetailsElement;
  drawn.addEventListener('toggle', () => keep(foldKey, drawn.open ? '1' : '0'));
}

export async function _saRestoreRoom(roomId: string): Promise<void> {
  const answer = await ask(restoreRoom, { roomId });
  if (!answer.ok) return say('error', 'Could not restore', answer.error);
  const { sentTo } = answer;
  const again =
    sentTo === undefined ? 'It refills when the sender next pushes to it.' : `${counted(sentTo, 'person', 'people')} can accept it again.`;
  say('success', 'Share allowed again', again);
  tellUndelivered(answer);
  await loadSharedAccounts();
}

export async function _zvE2eRepin(pressed: HTMLButtonElement): Promise<void> {
  const email = pressed.dataset['em'];
  const caution =
    'Only do this if you have confirmed with them — by phone, in person, some channel other than zovira — that they set up a new machine. If you have not, this is how an impersonation succeeds.';
  if (!email || !(await showConfirm(`Accept a new encryption key for ${email}?`, [caution], 'Accept'))) return;
  Object.assign(pressed, { disabled: true, textContent: 'Accepting…' });
  const answer = await ask(repin, { email });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, textContent: 'Trust the new key' });
    return say('error', 'Could not accept the key', answer.error);
  }
  say('success', 'New key accepted', `Re-share with ${email} — what you sent before is still sealed to the old key.`);
  await drawAccounts();
}

/** Asks about one account, else about the ticked ones. */
export async function _saStopConfirm(roomId = ''): Promise<void> {
  const ids = roomId ? [roomId] : [...on._saSelected];
  const read = await ask(sharedRooms, {});
  const names = read.ok ? read.rooms.filter(({ id }) => ids.includes(id)).map(accountName) : [];
  on._saStopCtx = { ids };
  const body = html`<p><b>${names.join(', ')}</b></p>
    <p>The shared view and what is in it go from this computer. One that you shared ends for the others too. Your own records stay.</p>`;
  showDialog(
    { id: 'saStopModal', title: `Stop sharing ${counted(ids.length, 'account')}?`, body },
    { label: 'Stop sharing', kind: 'danger', press: call('_saStopConfirmGo') },
  );
}

export async function _saStopConfirmGo(): Promise<void> {
  if (!on._saStopCtx) return;
  const { ids } = on._saStopCtx;
  on._saStopCtx = null;
  closeDialog('saStopModal');
  const failures: string[] = [];
  for (const roomId of ids) {
    const answer = await ask(stopRoom, { roomId });
    if (!answer.ok) failures.push(answer.error);
  }
  on._saSelected.clear();
  say(failures.length ? 'warning' : 'success', `Stopped sharing ${counted(ids.length - failures.length, 'account')}`, failures[0]);
  const record = on._edOwnedReturn;
  if (record?.mountEl?.checkVisibility()) await on._openEntityPage(record.type, record.id);
  else await on._saBackToList();
}

/** Shows the list, from wherever a shared account was open. */
export async function _saBackToList(): Promise<void> {
  if (on._activePanel !== 'shared-accounts') {
    on._zvSharesTabNext('main');
    await on.goPanel('shared-accounts');
  } else await (document.getElementById('saInbox') ? on.loadSharesInbox() : loadSharedAccounts());
}

/** Where there is no page of chats, the conversation opens in the dock. */
export async function _saOpenRoomChat(roomId: string): Promise<void> {
  if (!roomId) return;
  markSeen(roomId);
  if (panelOf('chat')) {
    await on.goPanel('chat');
    on._chatOpenRoom(roomId);
    return document.getElementById(`teamChatInput_${roomId}`)?.focus();
  }
  on._zvChatOpen();
  await Promise.all([on._zvChatOpenThread(roomId), drawAccounts()]);
}
