import { on } from '#core/page/handlers.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _shareResolveRooms } from './rooms-of.ts';

/** The account that the open page belongs to. */
function openAccount(): string {
  const open = on._entityDetailState;
  if (!open) return '';
  return open.type === 'company' ? open.id : firstText(open.record, 'companyId');
}

/** Shares a note into the view of its account that others see. */
export async function _shareEntityNote(noteId: string): Promise<void> {
  if (!on._ceNotesCache[noteId])
    return void on.showToast({ kind: 'error', title: 'Could not find that note', msg: 'Reopen the record and try again.' });
  const account = openAccount();
  if (!account)
    return void on.showToast({
      kind: 'error',
      title: 'Open the account first',
      msg: 'Share a note from the account or contact page it belongs to.',
    });
  const rooms = await _shareResolveRooms(account);
  const title = rooms.length ? 'Not shared' : 'No shared view for this account';
  on.showToast({ kind: 'info', title, msg: 'Sharing between computers is not set up yet.' });
}
