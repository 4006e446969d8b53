import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, icon, row } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { RoomView } from '#team/sharing/shared/room-view.ts';
import { neighbours } from '../neighbours.ts';

/** The documents that were shared into a view, and a way to add one. */
export function roomDocuments({ room, shared }: RoomView): Html {
  const documents = shared.filter(({ entityType }) => entityType === 'document');
  const rows = documents.map(({ payload = {}, label }) =>
    row({ title: firstText(payload, 'filename', 'name') || label || 'document', mark: icon('paperclip') }),
  );
  const chooser = { type: 'file', hidden: true, 'aria-label': 'File to share', onchange: call('_roomDocChosen', room.id, element) };
  const add =
    neighbours._roomUploadDoc &&
    html`${button({ label: '+ Upload document', small: true, press: call('_roomDocChoose', element) })}<input${attributes(chooser)} />`;
  return rows.length
    ? html`${rows}${add && html`<div class="card-foot">${add}</div>`}`
    : empty({ text: 'No documents yet.', ...(add && { action: add }) });
}

export function _roomDocChoose(control: HTMLElement): void {
  (control.nextElementSibling as HTMLInputElement).click();
}

export function _roomDocChosen(roomId: string, chooser: HTMLElement): void {
  const { files } = chooser as HTMLInputElement;
  if (files?.length) neighbours._roomUploadDoc?.(roomId, files);
}
