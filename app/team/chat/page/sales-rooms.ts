// The page of the Sales Rooms, and a room within the page of chats.
import './sales-rooms.css';
import { ask } from '#core/page/ask.ts';
import { drawInto, rewriteInto, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, openDialog, pageHead, tabs, tryAgain } from '#core/page/kit.ts';
import { keep as remember, kept } from '#core/page/kept.ts';
import { panelOf } from '#core/page/panels.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import type { Refused } from '#core/shared/route.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { activityList } from '#day/calendar/shared/activity-routes.ts';
import { syncConnections, type Connection } from '#team/sharing/shared/connections.ts';
import { isStopped } from '#team/sharing/shared/room-rules.ts';
import { sharedRooms } from '#team/sharing/shared/share-routes.ts';
import { createRoom, getRoom, type Board } from '../shared/sales-room.ts';
import { boardHtml } from './board.ts';
import {
  _chatLeftState,
  _warRoomActive,
  _warRoomTabSel,
  _wrCreateCand,
  _wrPageActive,
  _wrPageData,
  _wrPageRooms,
  _wrPendingRoom,
  _chatKeep,
} from './state.ts';

export { _wrAvatarHtml, _wrGoalsSection, _wrPointsChart, _wrRevenueChart, _wrRewardsSection } from './board.ts';
export { _wrGoalsSave, _wrSettingsOpen } from './room-settings.ts';

const lastRoom = 'zovira_wrLastRoom';
const createId = 'wrCreateOverlay';

const unread = (text: string, again: Call): Html =>
  empty({ text: html`<span class="late">${text}</span>`, action: tryAgain(again), alert: true });

export async function openSalesRooms(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#warRoomPageMount')) place.innerHTML = html`<div id="warRoomPageMount"></div>`.text;
  await loadWarRoomPage();
}

export async function _warRoomGoToPage(roomId: string): Promise<void> {
  _chatKeep.pending(roomId);
  if (roomId) remember(lastRoom, roomId);
  await (panelOf('warroom') ? on.goPanel('warroom') : loadWarRoomPage());
}

async function readRooms(): Promise<boolean> {
  const answer = await ask(sharedRooms, {});
  if (answer.ok) _chatKeep.salesRooms(answer.rooms.filter((room) => room.rootType === 'team' && !isStopped(room)));
  return answer.ok;
}

export async function loadWarRoomPage(): Promise<void> {
  const mount = document.getElementById('warRoomPageMount');
  if (!mount) return;
  const wanted = _wrPendingRoom || kept(lastRoom);
  _chatKeep.pending('');
  if (!mount.childElementCount) mount.innerHTML = empty({ text: 'Loading Sales Rooms…' }).text;
  const isRead = await readRooms();
  const head = {
    title: 'Sales Rooms',
    actions: button({ label: 'New Sales Room', icon: 'plus', kind: 'line', press: call('_wrCreateOpen') }),
  };
  if (!isRead)
    return void (mount.innerHTML = html`${pageHead(head)}${unread('Could not load Sales Rooms.', call('loadWarRoomPage'))}`.text);
  const [first] = _wrPageRooms;
  if (!first) {
    _chatKeep.salesRoom('');
    const text = 'A Sales Room shows who leads, and how far the team’s goals are. Pick its members among your connections.';
    return void (mount.innerHTML = html`${pageHead(head)}${empty({ text })}`.text);
  }
  rewrite(mount, html`${pageHead(head)}<div id="wrTop"></div><div class="wr-body" id="wrBody"></div>`);
  await _wrPageOpen((_wrPageRooms.find(({ id }) => id === wanted) ?? first).id);
}

const addPeople = (roomId: string): Html => button({ label: 'Add people', small: true, press: call('_chatAddPeople', roomId) });

function drawTop(): void {
  const given = _wrPageRooms.map(({ id, title = 'Sales Room' }) => ({ key: id, label: title }));
  const settings =
    _wrPageData?.iManage && button({ label: 'Settings', icon: 'settings', small: true, press: call('_wrSettingsOpen', _wrPageActive) });
  const travel = button({
    label: kept('zovira_trackTravel') === '1' ? 'ON' : 'OFF',
    small: true,
    press: call('_wrTravelToggleClick', element),
    more: { title: 'Count the distance that you travel' },
  });
  rewriteInto(
    'wrTop',
    html`<div class="wr-top">${tabs({ label: 'Sales Rooms', tabs: given, on: _wrPageActive, press: (key) => call('_wrPageOpen', key) })}<span class="grow"></span>
      <span class="muted">Travel</span>${travel}${_wrPageData?.iManage && addPeople(_wrPageActive)}${settings}</div>`,
  );
}

export async function _wrPageOpen(roomId: string): Promise<void> {
  if (roomId === _wrPageActive && document.getElementById('wrBoardCol')) {
    // It stands as it was left.
    on._teamChatStart(roomId);
    return _wrPageRefreshBoard(roomId);
  }
  _chatKeep.salesRoom(roomId);
  remember(lastRoom, roomId);
  drawTop();
  drawInto(
    'wrBody',
    html`<div id="wrBoardCol" role="region" aria-label="Leaderboard" tabindex="0">${empty({ text: 'Loading leaderboard…' })}</div>
      <div id="wrChatCol"><h3>💬 Team chat</h3>${on._teamChatHtml(roomId)}</div>`,
  );
  on._teamChatStart(roomId);
  await _wrPageRefreshBoard(roomId);
}

type Reads = [board: Board | Refused, planned: number];

/** With `again` the user's own numbers are not sent once more. */
async function read(roomId: string, again: boolean): Promise<Reads> {
  const today = _zvTodayLocal();
  const [board, list] = await Promise.all([ask(getRoom, { roomId, again }), ask(activityList, { from: today, to: today, mode: 'work' })]);
  return [board, list.ok ? list.activities.length : 0];
}

export async function _wrPageRefreshBoard(roomId: string, again: boolean = false): Promise<void> {
  const [board, planned] = await read(roomId, again);
  if (roomId !== _wrPageActive) return;
  if (!board.ok) return drawInto('wrBoardCol', unread('Failed to load.', call('_wrPageRefreshBoard', roomId)));
  _chatKeep.salesRoom(roomId, board);
  drawTop();
  rewriteInto('wrBoardCol', boardHtml(board, planned));
}

/** The board and the rooms as they have come since, and nothing else on the page moves. */
export async function followBoard(): Promise<void> {
  const isGone = (await readRooms()) && !_wrPageRooms.some(({ id }) => id === _wrPageActive);
  const isOpen = !isGone && _wrPageActive && document.getElementById('wrBoardCol');
  await (isOpen ? _wrPageRefreshBoard(_wrPageActive, true) : loadWarRoomPage());
}

export async function _warRoomOpenInPane(roomId: string): Promise<void> {
  if (!document.getElementById('chatConvPane')) return;
  _chatKeep.paneRoom(roomId);
  const tab = (_warRoomTabSel[roomId] ??= 'board');
  const press = (key: string): ReturnType<typeof call> => call('_warRoomTab', roomId, key as 'board');
  const given = [
    { key: 'board', label: 'Board' },
    { key: 'chat', label: 'Chat' },
  ];
  const isMine = _chatLeftState.rooms.find(({ id }) => id === roomId)?.mine;
  const head = html`<header class="chat-head">${tabs({ label: 'Sales Room', tabs: given, on: tab, press })}<span class="grow"></span>${isMine && addPeople(roomId)}${button({ label: 'Open its page', small: true, press: call('_warRoomGoToPage', roomId) })}</header>`;
  drawInto(
    'chatConvPane',
    html`${head}<div id="warRoomPane">${tab === 'chat' ? on._teamChatHtml(roomId) : empty({ text: 'Loading leaderboard…' })}</div>`,
  );
  if (tab === 'chat') return on._teamChatStart(roomId);
  const [board, planned] = await read(roomId, false);
  if (_warRoomActive !== roomId || _warRoomTabSel[roomId] !== 'board') return;
  if (!board.ok) return drawInto('warRoomPane', unread('Failed to load.', call('_warRoomOpenInPane', roomId)));
  _chatKeep.paneRoom(roomId, board);
  drawInto('warRoomPane', boardHtml(board, planned));
}
export async function _warRoomTab(roomId: string, tab: 'board' | 'chat'): Promise<void> {
  _warRoomTabSel[roomId] = tab;
  await _warRoomOpenInPane(roomId);
}

export async function _wrCreateOpen(): Promise<void> {
  const answer = await ask(syncConnections, {});
  _chatKeep.candidates(answer.ok ? answer.accepted : []);
  const one = ({ withEmail, withName }: Connection, at: number): ReturnType<typeof checkbox> =>
    checkbox({ label: withName || withEmail, value: String(at), more: { class: 'chk wrCreateMem' } });
  const dialog = openDialog({
    id: createId,
    title: 'New Sales Room',
    width: 460,
    body: html`${field({ label: 'Name', more: { id: 'wrCreateName', autofocus: true } })}
      ${field({ label: 'The first is the', more: { id: 'wrCreateWin', placeholder: 'Champion' } })}
      ${field({ label: 'The last', more: { id: 'wrCreateLose', placeholder: 'buys coffee' } })}
      ${_wrCreateCand.length ? html`<div class="chat-ticks">${_wrCreateCand.map(one)}</div>` : empty({ text: 'Connect with your people on the Chat page first.' })}`,
    actions: button({ label: 'Create', kind: 'primary', press: call('_warRoomCreateGo', element) }),
  });
  keepsTyped(dialog);
}

export async function _warRoomCreateGo(pressed: HTMLButtonElement): Promise<void> {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('.wrCreateMem:checked')];
  const members = ticked
    .flatMap(({ value: at }) => _wrCreateCand[Number(at)] ?? [])
    .map(({ withEmail: email, withName: name }) => ({ email, name: name || '' }));
  const title = (document.getElementById('wrCreateName') as HTMLInputElement | null)?.value ?? '';
  Object.assign(pressed, { disabled: true, textContent: 'Creating…' });
  const answer = await ask(createRoom, { title, members, winnerLabel: typed('wrCreateWin'), loserLabel: typed('wrCreateLose') });
  Object.assign(pressed, { disabled: false, textContent: 'Create' });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Could not create' });
  document.querySelector<HTMLDialogElement>(`dialog#${createId}`)?.close();
  if (document.getElementById('chatRoomList')) void on._chatReloadLeft();
  await _warRoomGoToPage(answer.room.id);
}

export function _wrTravelToggleClick(pressed: HTMLButtonElement): void {
  const isOn = pressed.textContent.trim() === 'ON';
  if (!on._statTravelToggle(!isOn))
    return void on.showToast({ kind: 'error', title: 'Location unavailable', msg: 'Your browser has no geolocation or blocked it.' });
  pressed.textContent = isOn ? 'OFF' : 'ON';
  pressed.classList.toggle('on', !isOn);
}
