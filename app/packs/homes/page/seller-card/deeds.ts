/** What an agent does with the page of a seller. */
import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showConfirm } from '#core/page/questions.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import {
  noteToSeller,
  publishSellerPage,
  saveSellerPage,
  sellerDocuments,
  type SellerFields,
  sellerPageStatus,
  shareSellerDocuments,
  unpublishSellerPage,
} from '../../shared/seller-page.ts';
import { cardHtml } from './draw.ts';
import { _szState, drafts, type SellerCard, type SellerDraft } from './state.ts';

const tell = (kind: 'success' | 'error', title: string, msg: string): void => void on.showToast({ kind, title, msg });

export async function readCard(id: string, record: AnyRecord): Promise<SellerCard> {
  const [status, documents] = await Promise.all([ask(sellerPageStatus, { listingId: id }), ask(sellerDocuments, { listingId: id })]);
  const { sellerCanAnswer, sellerPagePassword = '', sellerUpdate = '', sellerUpdateAt = '' } = record as SellerFields;
  const own = { canAnswer: Boolean(sellerCanAnswer), password: String(sellerPagePassword) };
  return {
    id,
    room: (status.ok && status.room) || null,
    thread: (status.ok && status.thread) || [],
    docs: documents.ok ? documents.rows : [],
    settings: (status.ok && status.settings) || own,
    note: String(sellerUpdate),
    noteAt: String(sellerUpdateAt),
    loading: _szState[id]?.loading ?? false,
    unread: status.ok ? '' : status.error,
  };
}

export function _szPaint(key: string): void {
  const focusAgain = rememberFocus();
  drawInto(`sz_${key}`, cardHtml(key));
  focusAgain(document);
}

function hold(key: string, change: Partial<SellerCard>, saved: SellerDraft = {}): void {
  const card = _szState[key];
  if (card) _szState[key] = { ...card, ...change };
  // What was typed while the answer was on its way stays.
  const draft = drafts[key];
  if (draft) {
    if (saved.note !== undefined && draft.note?.trim() === saved.note) delete draft.note;
    if (saved.password !== undefined && draft.password?.trim() === saved.password) delete draft.password;
    if (saved.docs && String(draft.docs) === String(saved.docs)) delete draft.docs;
  }
  _szPaint(key);
}

export function _szTyped(key: string, field: 'note' | 'password', typed: string): void {
  (drafts[key] ??= {})[field] = typed;
}
const tickedDocs = (key: string): string[] =>
  [...document.querySelectorAll<HTMLInputElement>(`.szDoc_${CSS.escape(key)}:checked`)].map((box) => box.value);
export function _szTicked(key: string): void {
  (drafts[key] ??= {}).docs = tickedDocs(key);
  const share = document.getElementById(`szShare_${key}`) as HTMLButtonElement | null;
  if (share) share.disabled = false;
}

export async function _szSettings(key: string, patch: { canAnswer?: boolean; password?: string }): Promise<void> {
  const card = _szState[key];
  if (!card) return;
  const answer = await ask(saveSellerPage, { listingId: card.id, ...patch });
  if (!answer.ok) {
    tell('error', 'Seller page', answer.error || 'could not save');
    return _szPaint(key);
  }
  hold(key, { settings: { canAnswer: Boolean(answer.canAnswer), password: answer.password ?? '' } }, { password: patch.password });
  tell('success', 'Saved', answer.republished ? 'The seller’s page is updated.' : 'It applies when the page is published.');
}
export const _szCode = (key: string): Promise<void> => _szSettings(key, { password: drafts[key]?.password?.trim() ?? '' });
export const _szMayAnswer = (key: string, canAnswer: boolean): Promise<void> => _szSettings(key, { canAnswer });

export async function _szPublish(key: string, _pressed?: HTMLButtonElement): Promise<void> {
  const card = _szState[key];
  if (!card || card.loading) return;
  hold(key, { loading: true });
  const answer = await ask(publishSellerPage, { listingId: card.id });
  if (!answer.ok) {
    hold(key, { loading: false });
    return tell('error', 'Seller page', answer.error || 'could not publish');
  }
  const { url, publishedAt } = answer;
  const room = { url, ...(publishedAt && { publishedAt }), activity: _szState[key]?.room?.activity ?? 0 };
  hold(key, { loading: false, room });
  tell('success', 'Seller page is live', 'It updates itself as the listing changes.');
}

/** Takes the page down. While the service has not confirmed it the page may still open, and the card goes on saying so. */
export async function _szUnpublish(key: string): Promise<void> {
  const card = _szState[key];
  const lines = ['The link stops working; you can publish again any time.'];
  if (!card || !(await showConfirm('Take the seller’s page down?', lines, 'Take it down'))) return;
  const answer = await ask(unpublishSellerPage, { listingId: card.id });
  if (answer.ok) return hold(key, { room: null });
  tell('error', 'Not taken down', answer.error || 'The page still opens.');
}

const escaped = (text: string): string => html`${text}`.text;

/** Opens a mail to the seller with the address of the page. */
export async function _szEmail(key: string): Promise<void> {
  const record = on._entityDetailState?.record ?? {};
  const home = firstText(record, 'property').replace(/ — Listing$/, '') || 'your home';
  const first = firstNameOf(firstText(record, 'seller'));
  const { room, settings } = _szState[key] ?? {};
  const url = room?.url ?? '';
  const paragraphs = [
    `Hi${first ? ` ${escaped(first)}` : ''},`,
    `Here is your page for ${escaped(home)}: the showings, what buyers said, what’s sold and what’s asking nearby, and where the price sits. It keeps itself up to date, so bookmark it.`,
    html`<a href="${url}">${url}</a>`.text,
    ...(settings?.password ? [`The access code is ${escaped(settings.password)}.`] : []),
    'Anything on your mind, there’s a note box at the bottom that comes straight to me.',
  ];
  try {
    await on._mailCompose({
      hash: `__compose__${Date.now().toString(36)}`,
      mode: 'new',
      to: '',
      kind: 'oneoff',
      source: 'seller-zone',
      subject: `${home} — where you stand`,
      bodyHtml: paragraphs.map((one) => `<p>${one}</p>`).join(''),
    });
  } catch (error) {
    tell('error', 'Composer', error instanceof Error ? error.message : String(error));
  }
}

export async function _szDocs(key: string): Promise<void> {
  const card = _szState[key];
  if (!card) return;
  const ids = tickedDocs(key);
  const answer = await ask(shareSellerDocuments, { listingId: card.id, ids });
  if (!answer.ok) return tell('error', 'Documents', answer.error || 'could not save');
  const { rows, live, shared, picked } = answer;
  hold(key, { docs: rows ?? card.docs }, { docs: ids });
  if (!live) return tell('success', 'Documents', 'They go on the page when it is published.');
  if (shared < picked)
    return tell('error', 'Documents', `${shared} of ${picked} made it onto the page — the rest could not be uploaded yet.`);
  tell('success', 'Documents', `${shared} on their page now.`);
}

/** Posts a note to the seller; one that could not be sent stays in its box. */
export async function _szNote(key: string, pressed: HTMLButtonElement): Promise<void> {
  const card = _szState[key];
  const box = document.getElementById(`szNote_${key}`) as HTMLTextAreaElement | null;
  const text = box?.value.trim();
  if (!card || !text) return box?.focus();
  Object.assign(pressed, { disabled: true, textContent: 'Sending…' });
  const answer = await ask(noteToSeller, { listingId: card.id, text });
  if (!answer.ok) {
    _szPaint(key);
    return tell('error', 'Could not send', answer.error);
  }
  const at = new Date().toISOString();
  const thread = answer.thread ?? [...card.thread, { from: 'agent' as const, text, at }];
  hold(key, { thread, note: text, noteAt: at }, { note: text });
  tell('success', 'Sent', answer.live ? 'It’s on their page now.' : 'It goes on their page when it is published.');
}
