/** Three takes of the mail that the Engage dialog writes, for the user to choose from. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { mailVariants, type WrittenMail } from '#mail/composer/shared/routes.ts';
import { byId, setValue } from '../forms.ts';
import { _engRecipients } from './recipients.ts';

const paneId = 'engVariantsPane';
const status = 'engStatus';

export let _emailVarList: WrittenMail[] = [];

export const variantsPane = (): Html => html`<div id="${paneId}" aria-live="polite"></div>`;

function take({ label, subject, body }: WrittenMail, at: number): Html {
  const use = button({ label: 'Use this', small: true, press: call('_emailVariantUse', at, 'engSubject', 'engRte', paneId) });
  return html`<section class="template-take"><header><b>${label || `Variant ${at + 1}`}</b><span class="muted cut grow">${subject || '(no subject)'}</span>${use}</header><p>${body}</p></section>`;
}

/** Has the next message to the chosen people written in three ways; what the user typed is what it is to say. */
export async function _engVariants(pressed: HTMLButtonElement): Promise<void> {
  const recipients = _engRecipients();
  if (!recipients.length) return say(status, 'Add at least one recipient.', 'soon');
  const rest = atWork(pressed, 'Writing 3…');
  say(status, '');
  const body = [typed('engAiIntent'), on._zvHtmlToPlain(byId('engRte')?.innerHTML ?? '')].filter(Boolean).join('\n');
  const answer = await ask(mailVariants, { to: recipients.join(', '), subject: typed('engSubject'), body, count: 3 });
  rest();
  const pane = byId(paneId);
  if (!pane || !pressed.isConnected) return;
  if (!answer.ok) return say(status, answer.error || 'Variants failed', 'late');
  _emailVarList = answer.variants;
  pane.innerHTML = html`${_emailVarList.map(take)}`.text;
}

/** Puts a take into a mail that is being written. A signature and a quote stay under it. */
export function _emailVariantUse(index: number, subjectId: string, bodyId: string, panelId: string): void {
  const variant = _emailVarList[index];
  if (!variant) return;
  if (variant.subject) setValue(subjectId, variant.subject);
  const body = byId(bodyId);
  on._emailFieldWriteKeepQuote(body, variant.body);
  if (body?.isContentEditable) on._rteSetHtml(bodyId, body.innerHTML);
  byId(panelId)?.replaceChildren();
}
