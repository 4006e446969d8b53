import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { isTableName } from '#core/shared/records.ts';
import { linkRecords, removeRecord } from '#book/records/shared/record-routes.ts';
import { putOnRecord } from '../add/pick.ts';
import { _entityContactsOnCheck, tickedIds } from './ticks.ts';

/** Takes a contact off the open record; the contact itself stays. */
export async function _entityUnlinkContact(contactId: string): Promise<void> {
  const { type = '', id = '' } = on._entityDetailState ?? {};
  if (!id || !contactId || !isTableName(type)) return;
  const answer = await ask(linkRecords, { type, action: 'unlink', fromId: id, toId: contactId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The contact was not taken off', msg: answer.error });
  offerUndo({ kind: 'success', title: 'The contact was taken off' }, async () => {
    const back = await putOnRecord(type, id, contactId);
    if (!back.ok) on.showToast({ kind: 'error', title: 'Could not put them back', msg: back.error });
    if (on._entityDetailState?.id === id) await on._entityReloadRecord();
  });
  // The record may have named them.
  await on._entityReloadRecord();
}

export async function _entityDeleteContact(contactId: string, name: string): Promise<void> {
  const lines = ['This permanently removes the contact record.', on._rsDeletionNote?.()];
  if (!contactId || !(await showConfirm(`Delete contact ${name}?`, lines, 'Delete'))) return;
  const answer = await ask(removeRecord, { type: 'contact', action: 'delete', id: contactId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Delete failed' });
  on.showToast({ kind: 'success', title: 'Contact deleted' });
  on._pruneRecentlyViewed('contact', [contactId]);
  const page = on._entityDetailState;
  if (page?.type !== 'contact' || page.id !== contactId) return on._entityDetailRefresh();
  await on.drillBack();
}

/** Deletes the ticked contacts one after another; one that can't be deleted stops none of the others. */
export async function _entityContactsDeleteSelected(): Promise<void> {
  const ids = tickedIds();
  if (!ids.length) return void on.showToast('Select contacts to delete first');
  const many = ids.length === 1 ? '' : 's';
  const lines = [`This permanently removes the contact record${many}.`, on._rsDeletionNote?.(ids.length)];
  if (!(await showConfirm(`Delete ${ids.length} contact${many}?`, lines, 'Delete'))) return;
  const deleted: string[] = [];
  let why = '';
  for (const id of ids) {
    const answer = await ask(removeRecord, { type: 'contact', action: 'delete', id });
    if (answer.ok) deleted.push(id);
    else why ||= answer.error;
  }
  const msg = why && `${counted(ids.length - deleted.length, 'contact')} not deleted: ${why}`;
  on.showToast({ kind: why ? 'warning' : 'success', title: `Deleted ${counted(deleted.length, 'contact')}`, msg });
  on._pruneRecentlyViewed('contact', deleted);
  await on._entityReloadRecord();
  _entityContactsOnCheck();
}
