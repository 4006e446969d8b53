// What the user adds to a shared view, and takes out of it.
import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { field, textArea } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { removeRoomItem } from '../../shared/room-view.ts';
import { ownedRecord } from '../../shared/share-routes.ts';
import { box, closeDialog, say, showDialog, typedIn } from '../pieces.ts';
import { signed } from './identity.ts';
import { _roomMiniModal, closesWhenDone, whileMini } from './mini-modal.ts';
import { _roomFreshId, _roomGatedPush, _roomPush, agreed, changed, pushNote } from './push.ts';

const largestCarried = 4 * 1024 * 1024;
const logged = (kind: string): string => `${kind.charAt(0).toUpperCase()}${kind.slice(1).replace('_', ' ')} logged`;

/** A card that says the same after a redraw keeps its form, so what was sent is taken out of it. */
function reset(id: string, as: { value: string } | { checked: boolean } = { value: '' }): void {
  Object.assign(box(id) ?? {}, as);
}

/** The room from which the form of a new deal was opened last. */
export let _oppAddRoomCtx: { roomId: string; id: string; name: string; url: string; type: string } | undefined;

export async function _roomAddNoteInline(roomId: string): Promise<void> {
  const [text, key] = [typedIn(`rmNoteBox_${roomId}`), `rmNoteInline_${roomId}`];
  if (!text) return say('error', 'Write a note first');
  const [noteType, isTranscript] = [typedIn(`rmNoteKind_${roomId}`) || 'note', box(`rmNoteTx_${roomId}`)?.checked ?? false];
  if (!(await pushNote(roomId, 'note', { text, mentions: [...on._mentionGet(key)], noteType, isTranscript, ...(await signed()) }))) return;
  on._mentionClear(key);
  on._roomNoteTyped(roomId, '');
  reset(`rmNoteBox_${roomId}`);
  reset(`rmNoteKind_${roomId}`, { value: 'note' });
  reset(`rmNoteTx_${roomId}`, { checked: false });
  await changed(roomId, isTranscript ? 'Transcript shared' : noteType === 'note' ? 'Note shared' : logged(noteType));
}

export function _roomAddNote(roomId: string): void {
  const key = `roomnote_${roomId}`;
  const more = { id: 'rmNoteTxt', placeholder: 'Type @ to mention any record', onfocus: call('_mentionAttach', 'rmNoteTxt', key) };
  const form = html`${textArea({ label: 'Note', bare: true, rows: 5, more })}<div id="mchips_${key}" class="note-tags"></div>`;
  _roomMiniModal('Add a note', form, 'Add', call('_roomAddNoteGo', roomId));
}

export async function _roomAddNoteGo(roomId: string): Promise<void> {
  const [text, key] = [typedIn('rmNoteTxt'), `roomnote_${roomId}`];
  if (!text) return say('error', 'Empty note');
  const note = { text, mentions: [...on._mentionGet(key)], ...(await signed()) };
  if (!(await whileMini(() => pushNote(roomId, 'note', note)))) return;
  on._mentionClear(key);
  await changed(roomId, 'Note shared');
}

export async function _roomAddActivity(roomId: string): Promise<void> {
  const subject = typedIn(`rmActSubj_${roomId}`);
  if (!subject) return say('error', 'Say what happened first');
  const [activityType, date] = [typedIn(`rmActType_${roomId}`) || 'meeting', typedIn(`rmActDate_${roomId}`) || _zvTodayLocal()];
  const activity = { id: _roomFreshId('activity'), activityType, subject, date, ...(await signed()) };
  if (!(await _roomGatedPush(roomId, 'activity', 'activity', 'activities', activity))) return;
  reset(`rmActSubj_${roomId}`);
  reset(`rmActDate_${roomId}`);
  await changed(roomId, logged(activityType));
}

/** Offers the text of a card to be cut down and shared as a note. */
export function _roomShareCardPiece(roomId: string, label: string, text: string): void {
  const body = html`<div class="room-form">${textArea({ label, bare: true, rows: 8, value: text, more: { id: 'rspText' } })}</div>`;
  const main = { label: 'Share', press: call('_roomShareCardPieceGo', roomId, label) };
  showDialog({ id: 'roomSharePieceModal', title: `Share from ${label}`, width: 480, body }, main);
}

export async function _roomShareCardPieceGo(roomId: string, label: string): Promise<void> {
  const text = typedIn('rspText');
  if (!text) return closeDialog('roomSharePieceModal');
  const note = { text: `${label}\n\n${text}`, noteType: 'note', ...(await signed()) };
  if (await closesWhenDone('roomSharePieceModal', () => pushNote(roomId, label, note)))
    await changed(roomId, 'Shared', `${label} is now in the shared account.`);
}

/** Opens the form of a new deal on the user's own record of the account. */
export async function _roomAddOpp(roomId: string): Promise<void> {
  const answer = await ask(ownedRecord, { roomId });
  if (!answer.ok || !answer.owned)
    return say(
      'info',
      'No record of your own for this account',
      'Copy it to your CRM first. A deal carries stage, close date, products and contract terms — it has to hang off a real account, not a shared view.',
    );
  const { id, name } = answer.owned;
  _oppAddRoomCtx = { roomId, id, name, url: '', type: answer.owned.type || 'company' };
  await on._entityAddOpp(_oppAddRoomCtx.type, id);
}

/** Asks for a deal that is no more than a name and a value, and lives in the room alone. */
export function _roomAddLightOpp(roomId: string): void {
  const form = html`${field({ label: 'Name', more: { id: 'rmOppName' } })}${field({ label: 'Value', more: { id: 'rmOppVal' } })}`;
  _roomMiniModal('Share an opportunity', form, 'Add', call('_roomAddOppGo', roomId));
}

export async function _roomAddOppGo(roomId: string): Promise<void> {
  const deal = { id: _roomFreshId('opp'), name: typedIn('rmOppName'), value: typedIn('rmOppVal'), createdAt: new Date().toISOString() };
  if (!deal.name) return say('error', 'Name required');
  if (await whileMini(() => _roomGatedPush(roomId, 'opportunity', 'opportunity', 'opportunities', deal)))
    await changed(roomId, 'Opportunity shared');
}

export async function _roomUploadDoc(roomId: string, files: ArrayLike<File>): Promise<void> {
  const file = files[0];
  if (!file || !(await agreed(roomId, 'document', 'documents'))) return;
  say('info', 'Uploading…');
  const { name: filename, size, type: mimeType } = file;
  // Read first: filing may move the file away from where it was picked.
  const data = size <= largestCarried ? await base64Of(file).catch(() => undefined) : undefined;
  try {
    const { document: filed } = await on._zvDocFile(file, 'shared_room', roomId);
    if (size > largestCarried) say('info', 'Sharing the name only', `${filename} is over 4 MB, so the file itself stays here.`);
    const item = { id: filed?.id ?? _roomFreshId('doc'), filename, mimeType, size, uploadedAt: new Date().toISOString(), data };
    if (await _roomPush(roomId, 'document', 'documents', item, 'Share failed')) await changed(roomId, 'Document shared');
  } catch (error) {
    say('error', 'Upload failed', (error as Error).message);
  }
}

export async function _roomRemoveDoc(roomId: string, nodeId: string): Promise<void> {
  if (!(await showConfirm('Remove this document from the shared account?', ['The owner keeps their own copy.'], 'Remove'))) return;
  const answer = await ask(removeRoomItem, { roomId, nodeId });
  await (answer.ok ? changed(roomId, 'Removed') : say('error', 'Remove failed', answer.error));
}
