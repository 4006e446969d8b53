// The way of an edit into a room: everybody on the share sees it, so the user is asked first.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, checkbox, openDialog } from '#core/page/kit.ts';
import { newId } from '#core/shared/records.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { sharesUnasked } from '../../shared/room-rules.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import { pushRoomItem, readRoom, type SharedRoom } from '../../shared/share-routes.ts';
import { closeDialog, say, tellUndelivered } from '../pieces.ts';

export async function _roomFetch(roomId: string): Promise<{ room: SharedRoom; nodes: SharedNode[] } | undefined> {
  const answer = await ask(readRoom, { roomId });
  return answer.ok ? { room: answer.room, nodes: answer.nodes } : undefined;
}

export function _roomFreshId(prefix: string): string {
  return newId(`${prefix}_`, 12);
}

const optOut = (roomId: string): string => `zovira_room_autoshare_${roomId}`;
/** Whether the user is no longer asked about what they add in the shared view itself. */
export const addsUnasked = (roomId: string): boolean => kept(optOut(roomId)) === '1';
export const keepAddsUnasked = (roomId: string, isOn: boolean): void => keep(optOut(roomId), isOn ? '1' : '');

/** `kind` is the card that shows such items, for which the account may have a standing rule. */
export async function _roomShareGate(roomId: string, kindLabel: string, kind = ''): Promise<boolean> {
  const id = 'roomShareGate';
  if (addsUnasked(roomId)) return true;
  const read = await _roomFetch(roomId);
  if (read && sharesUnasked(read.room, kind)) return true;
  closeDialog(id);
  return new Promise((answer) => {
    const dialog = openDialog({
      id,
      title: `Share this ${kindLabel}?`,
      width: 440,
      body: html`<div class="room-form"><p>This update will be visible to everyone this account is shared with. If you cancel, it won’t be saved.</p>
        ${checkbox({ label: 'Always share my updates to this account without asking' })}</div>`,
      actions: html`<span class="grow"></span>${button({ label: 'Cancel', more: { type: 'submit', value: 'no' } })}
        ${button({ label: 'Share', kind: 'primary', more: { type: 'submit', value: 'yes' } })}`,
      closed(pressed) {
        if (pressed === 'yes' && dialog.querySelector('input:checked')) keepAddsUnasked(roomId, true);
        answer(pressed === 'yes');
      },
    });
    dialog.setAttribute('closedby', 'none');
  });
}

/** The question, and a word where the answer is no. */
export async function agreed(roomId: string, kindLabel: string, kind = ''): Promise<boolean> {
  const yes = await _roomShareGate(roomId, kindLabel, kind);
  if (!yes) say('info', 'Not shared');
  return yes;
}

/** A refusal is told under the title `failed`, where one is given. */
export async function _roomPush(roomId: string, entityType: string, kind: string, record: Fields, failed = ''): Promise<boolean> {
  const answer = await ask(pushRoomItem, { roomId, entityType, kind, record, share: 'shared' });
  if (answer.ok) tellUndelivered({ failed: answer.failed });
  else if (failed) say('error', failed, answer.error);
  return answer.ok === true;
}

const onTheirWay = new Set<string>();

/** Whoever presses twice shares once. */
export async function once(what: unknown, share: () => Promise<boolean>): Promise<boolean> {
  const said = JSON.stringify(what);
  if (onTheirWay.has(said)) return false;
  onTheirWay.add(said);
  try {
    return await share();
  } finally {
    onTheirWay.delete(said);
  }
}

export async function _roomGatedPush(
  roomId: string,
  kindLabel: string,
  entityType: string,
  kind: string,
  record: Fields,
): Promise<boolean> {
  return once(
    [roomId, entityType, { ...record, id: '', createdAt: '' }],
    async () => (await agreed(roomId, kindLabel, kind)) && _roomPush(roomId, entityType, kind, record, 'Failed'),
  );
}

export function pushNote(roomId: string, kindLabel: string, note: Fields): Promise<boolean> {
  return _roomGatedPush(roomId, kindLabel, 'note', 'notes', { id: _roomFreshId('note'), ...note });
}

/** Tells of a change that the room took, and shows it. */
export function changed(roomId: string, title: string, msg?: string): Promise<void> {
  say('success', title, msg);
  return on.loadSharedRoom(roomId);
}
