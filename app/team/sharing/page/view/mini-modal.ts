import { call } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { closeDialog, showDialog } from '../pieces.ts';

const id = 'roomMiniModal';

/** A small dialog, which takes the place of the one before. */
export function _roomMiniModal(title: string, content: Html, label?: string, press?: Call): void {
  const options = { id, title, width: 440, body: html`<div class="room-form">${content}</div>` };
  _roomCloseMini();
  if (label) keepsTyped(showDialog(options, { label, press: press ?? call('_roomCloseMini') }));
  else openDialog(options);
}

export function _roomCloseMini(): void {
  closeDialog(id);
}

/** Closes a form only once what it asks for is done, so that a no or a failure loses nothing that was typed. */
export async function closesWhenDone(dialogId: string, work: () => Promise<boolean>): Promise<boolean> {
  const main = document.querySelector<HTMLButtonElement>(`#${dialogId} footer .btn.primary`);
  if (main?.disabled) return false;
  if (main) main.disabled = true;
  const isDone = await work();
  if (main) main.disabled = false;
  if (isDone) closeDialog(dialogId);
  return isDone;
}

export const whileMini = (work: () => Promise<boolean>): Promise<boolean> => closesWhenDone(id, work);
