import { copyText } from '#core/page/copy-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { mailtoAddress } from '#mail/mailbox/shared/mailto.ts';
import { fieldLabel } from '../core/core-types.ts';
import { _edtFieldKeys, isFile } from '../details/field-keys.ts';
import { typeOf } from '../fields/field-type.ts';
import { writeValue } from '../fields/write-value.ts';
import { openRecord, type PageState } from '../page-state.ts';
import { _edtRefWith } from '../ref-context.ts';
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

/** What a record of a type that the user made says of itself: an address card has no place for that. */
function ownFacts({ type, record }: PageState): string[] {
  const definition = on._edtDef(type);
  if (!definition || definition.vertical || isAccount(type)) return [];
  const said = document.createElement('template');
  return _edtFieldKeys(type).flatMap((key) => {
    const value = record[key];
    if (value === undefined || value === null || value === '' || isFile(value)) return [];
    said.innerHTML = _edtRefWith(record, type, () => writeValue(key, value, typeOf(key, value, type))).text;
    return `${fieldLabel(type, key)}: ${said.content.textContent}`;
  });
}

/** Writes the open record's card into a new mail; without the composer in the system's mail program. */
export async function _zvShareEmail(): Promise<void> {
  const open = openRecord();
  const [subject, ...reached] = lines(open?.record ?? {});
  if (!open || !subject) return;
  const facts = ownFacts(open);
  const card = [subject, ...(facts.length ? facts : reached)];
  const bodyHtml = html`<p>${card.map((line, at) => html`${at > 0 && html`<br>`}${line}`)}</p>`.text;
  if (await composeShare({ subject, bodyHtml })) return;
  Object.assign(document.createElement('a'), { href: mailtoAddress({ subject, body: card.join('\n') }) }).click();
  // No page can tell whether there is such a program.
  showToast({
    title: 'Handed to your mail program',
    msg: 'If none has opened, copy the text into an email of your own.',
    duration: 9000,
    actionLabel: 'Copy the text',
    onclickJs: call('_zvShareCopy', card.join('\n')),
  });
}

export async function _zvShareCopy(text: string): Promise<void> {
  showToast((await copyText(text)) ? { kind: 'success', title: 'Copied' } : { kind: 'error', title: 'Could not copy the text' });
}
