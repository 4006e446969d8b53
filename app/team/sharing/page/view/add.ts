import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { ownedRecord } from '../../shared/share-routes.ts';

/** Takes the note that was typed in a shared view. It stays in its box as long as nothing can carry it to the others. */
export function _roomAddNoteInline(roomId: string): void {
  const box = document.getElementById(`rmNoteBox_${roomId}`) as HTMLTextAreaElement | null;
  if (!box?.value.trim()) return void on.showToast({ kind: 'error', title: 'Write a note first' });
  on.showToast({ kind: 'info', title: 'Not shared', msg: 'Sharing between computers is not set up yet.' });
}

/** Opens the form of a new deal on the user's own record of the account. */
export async function _roomAddOpp(roomId: string): Promise<void> {
  const answer = await ask(ownedRecord, { roomId });
  if (answer.ok && answer.owned) return void on._entityAddOpp(answer.owned.type, answer.owned.id);
  on.showToast({ kind: 'info', title: 'No record of your own for this account' });
}
