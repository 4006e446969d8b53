import { call } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { closeDialog, showDialog } from '../pieces.ts';

const id = 'roomMiniModal';

/** A small dialog, which takes the place of the one before. */
export function _roomMiniModal(title: string, content: Html, label?: string, press?: Call): void {
  const options = { id, title, width: 440, body: html`<div class="room-form">${content}</div>` };
  _roomCloseMini();
  if (label) showDialog(options, { label, press: press ?? call('_roomCloseMini') });
  else openDialog(options);
}

export function _roomCloseMini(): void {
  closeDialog(id);
}
