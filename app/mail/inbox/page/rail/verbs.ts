/** From the mail on screen to the records that it is about: a note on the account, a link to a contact, a pin. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { linkContact, pinMessages } from '../../shared/routes.ts';
import { _inboxMsgCompanyId, _inboxMsgThreadHash, heldMessage, messagesOf } from '../conversation/context.ts';
import { _zvMsgPersonOf } from '../conversation/identity.ts';
import { inbox } from '../state.ts';

const control = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;

export function _inboxAddNote(companyId: string): void {
  const kinds = [
    { value: 'note', label: 'Note' },
    { value: 'call', label: 'Call' },
    { value: 'meeting', label: 'Meeting' },
  ];
  const box = {
    id: 'zvNoteTxt',
    autofocus: true,
    placeholder: 'Type @ to name a person or a record',
    onfocus: call('_mentionAttach', 'zvNoteTxt', 'zvNoteTxt', { type: 'company', id: companyId }),
  };
  const dialog = openDialog({
    id: 'zvNotePop',
    title: 'Add a note to the account',
    body: html`${textArea({ label: 'Note', bare: true, rows: 6, more: box })}<div id="mchips_zvNoteTxt" class="rail-tags"></div>
      ${select({ label: 'Type', choices: kinds, more: { id: 'zvNoteType' } })}
      ${field({ label: 'Date', type: 'date', value: _zvTodayLocal(), more: { id: 'zvNoteDate' } })}
      ${checkbox({ label: 'This is the transcript of the call or meeting', more: { id: 'zvNoteTranscript' } })}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_inboxAddNoteGo', companyId), more: { id: 'zvNoteSave' } }),
    ],
  });
  keepsTyped(dialog, () => Boolean(control('zvNoteTxt')?.value.trim()));
}

/** Saves the form as a note on the account. The form closes once that has worked. */
export async function _inboxAddNoteGo(companyId: string): Promise<void> {
  const [box, save] = [control('zvNoteTxt'), control('zvNoteSave')];
  if (!box || !save || save.disabled) return;
  const text = box.value.trim();
  const close = (): void => {
    on._noteMentionsTake('zvNoteTxt');
    box.closest('dialog')?.close();
  };
  if (!text) return close();
  const kind = control('zvNoteType')?.value ?? 'note';
  const when = on._noteDateIso('zvNoteDate');
  const note: Note = {
    id: `note-${Date.now()}`,
    entityType: 'company',
    entityId: companyId,
    text,
    mentions: on._mentionGet('zvNoteTxt'),
    date: when,
    createdAt: when,
    ...(kind !== 'note' && { noteType: kind, ...(control('zvNoteTranscript')?.checked && { isTranscript: true }) }),
  };
  save.disabled = true;
  const answer = await ask(saveRecord, { type: tableName('note'), record: note as AnyRecord });
  save.disabled = false;
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Note failed', msg: answer.error });
  close();
  const title = { call: 'Call logged on account', meeting: 'Meeting note added to account' }[kind] ?? 'Note added to account';
  on.showToast({ kind: 'success', title });
  await on._autoExtractContactsFromNote(text, companyId, '', { notify: false, entityType: 'company' });
}

/** The conversation that the open picker is for. */
export let _inboxLinkThreadIds: string[] = [];

/** Links what one person wrote and what was written to them; the others in the conversation keep their own mail. */
export async function _inboxLinkThread(hash: string): Promise<void> {
  const all = messagesOf(hash).filter(({ id }) => id);
  const shown = all.find(({ id }) => id === inbox._inboxOpenMsgObj?.id) ?? all[0];
  const person = shown && _zvMsgPersonOf(shown).email;
  const ids = all.filter((one) => one === shown || _zvMsgPersonOf(one).email === person).map(({ id }) => id);
  if (!ids[0]) return void on.showToast({ kind: 'warning', title: 'No messages in this thread' });
  _inboxLinkThreadIds = ids;
  await _inboxLinkContact(shown?.id ?? ids[0]);
}

/** Asks for the contact; when the link fails it asks again, for the same messages. */
export async function _inboxLinkContact(messageId: string): Promise<void> {
  const message = heldMessage(messageId) ?? {};
  const ids = _inboxLinkThreadIds;
  const picked = await on._zvContactPick({
    title: 'Link to a contact',
    guess: _zvMsgPersonOf(message).name,
    companyId: _inboxMsgCompanyId(message),
  });
  if (!picked) return void (_inboxLinkThreadIds = []);
  if (await _inboxLinkContactPick(messageId, picked.id)) return;
  _inboxLinkThreadIds = ids;
  await _inboxLinkContact(messageId);
}

export async function _inboxLinkContactPick(emailId: string, contactId: string): Promise<boolean> {
  const emailIds = _inboxLinkThreadIds;
  _inboxLinkThreadIds = [];
  const answer = await ask(
    linkContact,
    emailIds.length > 1 && emailIds.includes(emailId) ? { emailIds, contactId } : { emailId, contactId },
  );
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Could not link', msg: answer.error || 'link failed' });
    return false;
  }
  const open = inbox._inboxOpenMsgObj;
  if (open && [emailId, ...emailIds].includes(open.id)) Object.assign(open, { linkedManually: true, contactId });
  const { contactName, linkedCount, bouncedGuess, contactEmailIsGuess } = answer;
  const title = `Linked to ${contactName || 'contact'}`;
  const bounce = contactEmailIsGuess ? 'the guessed email was wrong. Fix it on their record.' : 'the address looks dead.';
  const history = linkedCount > 1 ? `${linkedCount} messages now appear in their email history.` : 'It now appears in their email history.';
  on.showToast(
    bouncedGuess
      ? { kind: 'warning', title, msg: `This is a bounce for their address — ${bounce}` }
      : { kind: 'success', title, msg: history },
  );
  if (open) void on._inboxBubbleRepaint();
  return true;
}

/** Keeps the open conversation, and no other mail, filed under this account through every sync. */
export async function _inboxPinCompany(companyId: string, pressed: HTMLButtonElement): Promise<void> {
  if (!companyId) return;
  const open = inbox._inboxOpenMsgObj;
  const msgIds = open ? messagesOf(_inboxMsgThreadHash(open)).map(({ id }) => id) : [];
  if (!msgIds.length) return void on.showToast({ kind: 'error', title: 'No thread to pin' });
  const show = (words: string, disabled: boolean): void => {
    (pressed.querySelector('span') ?? pressed).textContent = words;
    pressed.disabled = disabled;
  };
  show('Pinning...', true);
  const answer = await ask(pinMessages, { companyId, msgIds });
  show(answer.ok ? 'Pinned' : 'Pin thread here', answer.ok);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not pin', msg: answer.error });
  pressed.classList.add('rail-done');
  const msg = `${counted(answer.count, 'message')} will stay filed here through re-syncs.`;
  on.showToast({ kind: 'success', title: `Pinned to ${answer.company || 'this account'}`, msg });
}
