// What the owner does with one entry of a zone's activity.
import { ask } from '#core/page/ask.ts';
import { gliding } from '#core/page/gliding.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { answerQuestion, deleteAct, replyInZone } from '#zones/hub/shared/zone.ts';
import { boxOf, clearBox, drafts, pressing, sayDone, sayFailed } from '../drawing.ts';
import { boardActs, paintBoard } from '../home/board.ts';
import { _zvSharesRefresh, _zvSharesTabNext } from '../shares-page.ts';
import { boxId, liveAnswer, pointedAt } from './act-row.ts';
import { lookInto } from './actions.ts';
import { _saLoadProspectRooms, _saRoomSeg, _saRoomsData, _saRoomsRender, _saZonePref, wasNew } from './card.ts';
import { seek } from './visitors.ts';

const named: Record<string, string> = {
  question: 'this question and any answers to it',
  comment: 'this comment',
  form: 'this form submission',
};

const reload = (): Promise<unknown> =>
  document.querySelector('#panel-shared-accounts.active') ? _zvSharesRefresh(true) : _saLoadProspectRooms(true);

/** Opens the Shares page on one entry, or on the zone's first; `segment` may be what waits alone. */
export async function _saRiFocus(roomId: string, at = '', segment: 'all' | 'todo' = 'all'): Promise<void> {
  if (!roomId) return;
  on._saRoomOpenId = roomId;
  _saRoomSeg[roomId] = segment;
  _saZonePref('kind', 'all');
  seek(roomId, at);
  _zvSharesTabNext('main');
  await on.switchPanel('shared-accounts');
  const rowOf = (test: '=' | '^=', time = ''): Element | null =>
    document.querySelector(`#saProspectRooms [data-ri${test}"${CSS.escape(`${roomId}|${time}`)}"]`);
  if (_saRoomsData.rooms.some(({ id, archivedAt }) => id === roomId && archivedAt)) on._saZoneChoose('arch', '1');
  if (!(at ? rowOf('=', at) : rowOf('^='))) await _saLoadProspectRooms(true);
  if (_saRoomsData.rooms.some(({ id, newCount }) => id === roomId && newCount > 0)) await lookInto(roomId);
  const found = rowOf('=', at) ?? rowOf('^=');
  (found ?? document.querySelector(`[data-zone="${CSS.escape(roomId)}"]`))?.scrollIntoView({ behavior: gliding(), block: 'center' });
  const lit = { backgroundColor: 'var(--accent-dim)', boxShadow: 'inset 0 0 0 1px var(--accent)' };
  found?.animate(
    [
      { ...lit, offset: 0.15 },
      { ...lit, offset: 0.85 },
    ],
    2600,
  );
}

export async function _saRiDelete(id: string, at: string, kind: string, control: HTMLButtonElement): Promise<void> {
  if (!(await showConfirm(`Remove ${named[kind] ?? 'this item'}?`, ['This deletes it from the zone and cannot be undone.'], 'Remove')))
    return;
  const answer = await pressing(control, '…', () => ask(deleteAct, { id, at, withAnswers: kind === 'question' }));
  if (!answer.ok) return sayFailed('Could not remove', answer);
  sayDone('Removed', answer.staysThere ? 'Gone from here. Your partners keep it on the connected page.' : 'Gone from the zone and here.');
  await reload();
}

const itemsShown = (): ZoneEvent[] => (document.getElementById('zvZonesBoard') ? boardActs() : _saRoomsData.items);

/** Points a thread's answer box at one of its questions. What is typed there stays. */
export function _saRiPick(roomId: string, key: string, at: string): void {
  const id = `riA_${roomId}_${key}`;
  const thread = itemsShown().find((item) => boxId('A', item.roomId ?? '', item.at) === id)?.thread ?? [];
  const typed = drafts.get(id)?.trim();
  if (!typed || typed === liveAnswer(thread, pointedAt.get(id) ?? '').trim()) drafts.set(id, liveAnswer(thread, at));
  pointedAt.set(id, at);
  _saRoomsRender();
  paintBoard(true);
  boxOf(id)?.focus();
}

/** The one way to answer a question. For a caller that passes `after`, an empty box withdraws the answer. */
export async function _saRiAnswer(
  id: string,
  at: string,
  button: HTMLButtonElement | null,
  textId?: string,
  after?: () => unknown,
): Promise<void> {
  const from = textId ?? boxId('A', id, at);
  const a = boxOf(from)?.value.trim() ?? '';
  if (!a && !after) {
    on.showToast({ kind: 'info', title: 'Write the answer first' });
    return boxOf(from)?.focus();
  }
  const { thread = [] } =
    (!after && itemsShown().find((item) => item.roomId === id && item.thread?.some((entry) => entry.at === at))) || {};
  const first = thread.length > 0 && !liveAnswer(thread, at);
  const answer = await pressing(button, 'Publishing…', () => ask(answerQuestion, { id, at, a, first }));
  if (!answer.ok) return sayFailed('Answer', answer);
  if (a) sayDone('Answered', 'Live on the room page now.');
  else sayDone('Answer retracted', 'Removed from the zone.');
  clearBox(boxOf(from), a);
  pointedAt.delete(from);
  wasNew.delete(at);
  try {
    await (after ?? reload)();
  } catch (error) {
    console.warn('[zones] after an answer:', error);
  }
  void on._roomBadgePoll();
}

export function _saRiRetract(id: string, at: string, button: HTMLButtonElement): Promise<void> {
  return _saRiAnswer(id, at, button, '', reload);
}

export async function _saRiReply(id: string, at: string, button: HTMLButtonElement): Promise<void> {
  const from = boxId('R', id, at);
  const text = boxOf(from)?.value.trim();
  if (!text) return sayFailed('Reply', { error: 'Write something first.' });
  const answer = await pressing(button, 'Posting…', () => ask(replyInZone, { id, text, at }));
  if (!answer.ok) return sayFailed('Reply', answer);
  clearBox(boxOf(from), text);
  // It waits for nothing any more.
  wasNew.delete(at);
  sayDone('Replied', `Posted to the room as ${answer.name || 'you'}.`);
  await reload();
}
