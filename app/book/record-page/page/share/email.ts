import { copyText } from '#core/page/copy-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { mailtoAddress } from '#mail/mailbox/shared/mailto.ts';
import { openRecord } from '../page-state.ts';
import { lines } from './card-lines.ts';

export interface NewMail {
  subject: string;
  bodyHtml: string;
}

/** Opens a new mail in the composer, filed with the company that is open; false when the composer fails. */
export async function composeShare(mail: NewMail): Promise<boolean> {
  const open = openRecord();
  const companyId = open?.type === 'company' ? open.id : '';
  try {
    await on._mailCompose({ mode: 'new', to: '', ...mail, companyId, kind: 'oneoff', source: 'share' });
    return true;
  } catch (error) {
    console.warn('[share] the composer did not open:', error);
    return false;
  }
}

/** Writes the open record's card into a new mail; without the composer in the system's mail program. */
export async function _zvShareEmail(): Promise<void> {
  const card = lines(openRecord()?.record ?? {});
  const [subject] = card;
  if (!subject) return;
  const bodyHtml = html`<p>${card.map((line, at) => html`${at > 0 && html`<br>`}${line}`)}</p>`.text;
  if (await composeShare({ subject, bodyHtml })) return;
  Object.assign(document.createElement('a'), { href: mailtoAddress({ subject, body: card.join('\n') }) }).click();
  // No page can tell whether there is such a program.
  showToast({
    title: 'Handed to your mail program',
    msg: 'If none has opened, copy the text into a mail of your own.',
    duration: 9000,
    actionLabel: 'Copy the text',
    onclickJs: call('_zvShareCopy', card.join('\n')),
  });
}

export async function _zvShareCopy(text: string): Promise<void> {
  showToast((await copyText(text)) ? { kind: 'success', title: 'Copied' } : { kind: 'error', title: 'Could not copy the text' });
}
