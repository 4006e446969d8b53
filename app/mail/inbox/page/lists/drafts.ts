/** The Drafts tab of the flat list. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, icon, iconButton, row, tryAgain } from '#core/page/kit.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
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

async function discard(id: string): Promise<boolean> {
  const answer = await ask(discardDraft, { id });
  if (answer.ok) {
    showToast({ kind: 'success', title: 'Draft discarded' });
    inbox._inboxDraftsN = null;
    await on._inboxLoadInbox();
  } else showToast({ kind: 'error', title: 'The draft was not discarded', msg: answer.error });
  return answer.ok;
}

export async function _inboxDeleteDraft(id: string, pressed?: HTMLButtonElement): Promise<void> {
  if (pressed) pressed.disabled = true;
  await takeOff(id, () => discard(id));
  if (pressed) pressed.disabled = false;
}
