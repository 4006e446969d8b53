/** The Drafts tab of the flat list. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, icon, iconButton, row, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { autoDrafts, readDraft, saveDraft, type WholeDraft } from '#mail/composer/shared/routes.ts';
import { discardDraft } from '../../shared/routes.ts';
import { type Draft, inbox } from '../state.ts';
import { _inboxFmtDT } from './loaded.ts';

/** Reads the drafts that wait; gives the sentence of a failure. */
export async function readDrafts(): Promise<string> {
  const answer = await ask(autoDrafts, { mode: on._zvUiMode() });
  if (!('drafts' in answer)) return answer.error;
  inbox._inboxDraftsCache = answer.drafts.filter(({ status }) => status === 'pending' || status === 'draft');
  inbox._inboxDraftsN = inbox._inboxDraftsCache.length;
  return '';
}

function draftRow({ id, to, subject, kind, updatedAt }: Draft): Html {
  return row({
    mark: icon(kind === 'user_draft' ? 'pencil' : 'sparkle'),
    title: subject || '(no subject)',
    detail: `${kind === 'user_draft' ? 'To' : 'Prepared for'} ${to || 'nobody yet'}`,
    figure: _inboxFmtDT(updatedAt),
    press: call('_inboxOpenDraft', id),
    actions: iconButton({ label: 'Discard draft', icon: 'trash', small: true, press: call('_inboxDeleteDraft', id, element) }),
  });
}

export function draftsHtml(failure: string): Html {
  if (failure) return empty({ text: failure, action: tryAgain(call('_inboxLoadInbox')), alert: true });
  return inbox._inboxDraftsN ? html`${inbox._inboxDraftsCache.map(draftRow)}` : empty({ text: 'No drafts.' });
}

async function readAgain(): Promise<void> {
  inbox._inboxDraftsN = null;
  await on._inboxLoadInbox();
}

async function bringBack(draft: WholeDraft): Promise<void> {
  const answer = await ask(saveDraft, { ...draft, edition: undefined });
  if (answer.ok) await readAgain();
  else showToast({ kind: 'error', title: 'The draft did not come back', msg: answer.error });
}

/** What the user wrote can be taken back; for what was prepared for them they are asked. */
async function discard(id: string): Promise<boolean> {
  const isPrepared = inbox._inboxDraftsCache.some((draft) => draft.id === id && draft.kind !== 'user_draft');
  if (isPrepared && !(await showConfirm('Discard this draft?', ['It will disappear and never send.'], 'Discard'))) return false;
  const written = isPrepared ? undefined : await ask(readDraft, { id });
  const answer = await ask(discardDraft, { id });
  const said = { kind: 'success', title: 'Draft discarded' } as const;
  if (!answer.ok) showToast({ kind: 'error', title: 'The draft was not discarded', msg: answer.error });
  else if (written?.ok) offerUndo({ ...said, msg: written.draft.subject }, () => bringBack(written.draft));
  else showToast(said);
  if (answer.ok) await readAgain();
  return answer.ok;
}

export async function _inboxDeleteDraft(id: string, pressed?: HTMLButtonElement): Promise<void> {
  if (pressed) pressed.disabled = true;
  await takeOff(id, () => discard(id));
  if (pressed) pressed.disabled = false;
}
