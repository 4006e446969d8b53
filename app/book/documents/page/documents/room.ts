import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, icon, iconButton, row } from '#core/page/kit.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { RoomView } from '#team/sharing/shared/room-view.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';

/** The documents that were shared into a view, and a way to add one. */
export function roomDocuments({ room, shared }: RoomView): Html {
  const documents = shared.filter(({ entityType }) => entityType === 'document');
  const { installId: here, userEmail } = on._myIdentity ?? {};
  const rows = documents.map(({ id = '', payload = {}, label, hasFile, originRef, sharedBy }) => {
    // The owner takes out anything, and everybody else what they shared.
    const isTheirs = room.mine === false && sharedBy !== plainAddress(userEmail);
    const [name, docId] = [firstText(payload, 'filename', 'name') || label || 'document', firstText(payload, 'id')];
    // A file that was too large to travel opens where it was shared from.
    const isHere = hasFile || (here && originRef?.installId === here);
    return row({
      title: name,
      mark: icon('paperclip'),
      ...(isHere
        ? { press: call('_zvTlDocOpen', docId, name, firstText(payload, 'mimeType')) }
        : { detail: phrase('The file itself is with ', sharedBy) }),
      actions: isTheirs
        ? undefined
        : iconButton({ label: 'Remove from the share', icon: 'close', small: true, press: call('_roomRemoveDoc', room.id, id) }),
    });
  });
  const chooser = {
    id: `roomDocInput_${room.id}`,
    type: 'file',
    hidden: true,
    'aria-label': 'File to share',
    onchange: call('_roomDocChosen', room.id, element),
  };
  const add = html`${button({ label: '+ Upload document', small: true, press: call('_roomDocChoose', element) })}<input${attributes(chooser)} />`;
  return rows.length ? html`${rows}<div class="card-foot">${add}</div>` : empty({ text: 'No documents yet.', action: add });
}

export function _roomDocChoose(control: HTMLElement): void {
  (control.nextElementSibling as HTMLInputElement).click();
}

export function _roomDocChosen(roomId: string, chooser: HTMLElement): void {
  const input = chooser as HTMLInputElement;
  if (input.files?.length) void on._roomUploadDoc(roomId, input.files);
  input.value = '';
}
