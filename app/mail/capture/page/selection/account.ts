/** A passage, a link or a picture on the account that it is about. */
import { ask } from '#core/page/ask.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { call, on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { quickNote } from '#book/notes/shared/note-routes.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { saveFieldValue, saveRecord } from '#book/records/shared/record-routes.ts';
import { uploadDocument } from '#book/documents/shared/document.ts';
import { fetchPicture } from '../../shared/mail-clips.ts';
import { _evtCtxSelText, _selCtxAccount, _zvCtxImgSrc, _zvCtxLinkHref, type AccountRef } from './pressed.ts';

/** Asks for an account by its name, and goes on with it. */
export async function _selCtxPickAccountLegacy(then: (account: AccountRef) => unknown): Promise<void> {
  const picked = await on._zvCompanyPick({ title: 'Which account?' });
  if (picked && 'id' in picked) await then({ id: picked.id, name: picked.name });
}

async function withAccount(work: (account: AccountRef) => Promise<unknown>): Promise<void> {
  _zvCtxClose();
  const account = _selCtxAccount();
  await (account ? work(account) : _selCtxPickAccountLegacy(work));
}

const beginning = (text: string): string => (text.length > 80 ? `${text.slice(0, 80)}…` : text);

/** The day that the form of a captured meeting names; nothing for today. */
function meetingDay(): string {
  const day = document.querySelector<HTMLInputElement>('#zvMeetDate')?.value ?? '';
  return /^\d{4}-\d\d-\d\d$/.test(day) && day !== _zvTodayLocal() ? day : '';
}

/** Writes the selection as a note on an account; true once it is stored. */
export async function _selCtxNoteDo(
  { id: entityId, name }: AccountRef,
  noteType: string = '',
  text: string = _evtCtxSelText,
  more: Partial<Note> = {},
): Promise<boolean> {
  if (!text || !entityId) return false;
  const place = { entityType: 'company', entityId, companyId: entityId, mentions: [] };
  const date = meetingDay();
  const record = {
    id: `note-${Date.now()}`,
    ...place,
    text,
    createdAt: new Date().toISOString(),
    ...(noteType && { noteType }),
    ...(date && { date }),
    ...more,
  };
  const answer = await ask(saveRecord, { type: tableName('note'), record: record as AnyRecord });
  if (answer.ok) showToast({ kind: 'success', title: `Note added to ${name || 'the account'}`, msg: beginning(text) });
  else showToast({ kind: 'error', title: 'Could not save the note', msg: answer.error });
  return answer.ok;
}

async function appendTo(id: string, text: string): Promise<string> {
  const account = await on._resolveCompanyRef({ id });
  if (!account) return 'account not found';
  const before = firstText(account, 'companyDescription', 'description').trim();
  const line = `— ${text} (${_zvTodayLocal()})`;
  const value = before ? `${before}\n\n${line}` : line;
  const saved = await ask(saveFieldValue, { entityType: tableName('company'), entityId: id, key: 'companyDescription', value });
  return saved.ok ? '' : saved.error || 'save failed';
}

/** Adds the selection, dated, to what the account says of itself. */
export async function _selCtxAcctDo({ id, name }: AccountRef, text: string = _evtCtxSelText): Promise<boolean> {
  if (!text || !id) return false;
  const why = await appendTo(id, text);
  if (why) showToast({ kind: 'error', title: 'Could not update the account', msg: why });
  else showToast({ kind: 'success', title: `Added to account info${name && ` — ${name}`}`, msg: 'Appended to the account’s Description.' });
  return !why;
}

// The text is that of now: another press of the right button may follow while the account is chosen.
export function _selCtxNote(): Promise<void> {
  const text = _evtCtxSelText;
  return withAccount((account) => _selCtxNoteDo(account, '', text));
}
export function _selCtxAcct(): Promise<void> {
  const text = _evtCtxSelText;
  return withAccount((account) => _selCtxAcctDo(account, text));
}

/** Finds people in the selection who are not on file, for the account in view. */
export function _selCtxExtract(): Promise<void> {
  const text = _evtCtxSelText;
  return withAccount(({ id }) => on._autoExtractContactsFromNote(text, id, '', { notify: true }));
}

/** Sets a field of the account in view to the selection, or to a text that was made of it. */
export function _inboxClipField(key: string, value: string = _evtCtxSelText): Promise<void> {
  return withAccount(async ({ id, name }) => {
    const answer = await ask(saveFieldValue, { entityType: tableName('company'), entityId: id, key, value });
    if (answer.ok) showToast({ kind: 'success', title: `${labelOf(key)} saved`, msg: name });
    else showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
  });
}

function mailAccount(how = ''): AccountRef | null {
  const account = _selCtxAccount();
  const msg = `File it under a company first${how}.`;
  if (!account) showToast({ kind: 'warning', title: 'No account on this email', msg });
  return account;
}

/** Adds the pressed link, or the selection, to the notes of the mail's account. */
export async function _inboxClipNote(what: 'link' | 'selection'): Promise<void> {
  _zvCtxClose();
  const account = mailAccount();
  if (!account) return;
  const text = what === 'link' ? `Link from email: ${_zvCtxLinkHref}` : `From email: ${_evtCtxSelText}`;
  const answer = await ask(quickNote, { companyId: account.id, text });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Note failed' });
  const name = account.name || answer.name;
  const title = name ? `Added to ${name} notes` : 'Added to account notes';
  showToast({ kind: 'success', title, actionLabel: `Open ${name || 'the account'} ↗`, onclickJs: call('openCompanyById', account.id) });
}

interface Picture {
  mime: string;
  b64: string;
}

/** The pressed picture; nothing when it can't be read. */
export async function _inboxCtxImgB64(): Promise<Picture | null> {
  const [, mime = '', b64 = ''] = /^data:([^;,]*)[^,]*;base64,(.+)$/s.exec(_zvCtxImgSrc) ?? [];
  if (b64) return { mime: mime || 'image/png', b64 };
  if (!/^https?:/i.test(_zvCtxImgSrc)) return null;
  const answer = await ask(fetchPicture, { url: _zvCtxImgSrc });
  return answer.ok && answer.data ? { mime: answer.mime || 'image/png', b64: answer.data } : null;
}

/** The pressed picture with the account that it goes to; what is missing is said. */
async function pictureFor(how: string): Promise<(Picture & { account: AccountRef }) | undefined> {
  _zvCtxClose();
  const account = mailAccount(how);
  const picture = account && (await _inboxCtxImgB64());
  if (account && !picture) showToast({ kind: 'error', title: 'Could not read that image' });
  return account && picture ? { ...picture, account } : undefined;
}

/** About 300 KB. */
const largestLogo = 420_000;

export async function _inboxClipLogo(): Promise<void> {
  const picture = await pictureFor('');
  if (!picture) return;
  const { mime, b64, account } = picture;
  if (b64.length > largestLogo) {
    const msg = 'Pick a smaller one (≤ ~300KB) — signature logos are perfect.';
    return void showToast({ kind: 'warning', title: 'Image too large for a logo', msg });
  }
  const value = `data:${mime};base64,${b64}`;
  const logo = { entityType: tableName('company'), entityId: account.id };
  const answer = await ask(saveFieldValue, { ...logo, key: 'companyLogo', value });
  // Lists show a logo by where it came from, and one of the user's is never replaced by the website's.
  if (answer.ok) await ask(saveFieldValue, { ...logo, key: 'companyLogoFrom', value: 'user' });
  if (answer.ok) showToast({ kind: 'success', title: 'Company logo set', msg: 'It now leads the Company Details card.' });
  else showToast({ kind: 'error', title: answer.error || 'Save failed' });
}

export async function _inboxSaveImgToAccount(): Promise<void> {
  const picture = await pictureFor(', then save the image');
  if (!picture) return;
  const { mime: mimeType, b64: dataB64, account } = picture;
  const extension = /^image\/([a-z\d]+)/i.exec(mimeType)?.[1] ?? 'png';
  const filename = `email-image-${_zvTodayLocal()}-${Math.random().toString(36).slice(2, 7)}.${extension}`;
  const answer = await ask(uploadDocument, { entityType: 'company', entityId: account.id, filename, mimeType, dataB64 });
  if (answer.ok) showToast({ kind: 'success', title: 'Saved to the account', msg: filename });
  else showToast({ kind: 'error', title: answer.error || 'Save failed' });
}
