/** Writes message files from a template, for the open contact or for the ticked people of the open company. */
import { ask } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { button, field, openDialog, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { checkContacts, generateEmls, type Recipient } from '#mail/templates/shared/message-files.ts';
import { readTemplate, templateFiles } from '../shared/routes.ts';
import { templatePreview } from './paper.ts';

interface Batch {
  contacts: Recipient[];
  templateRel: string;
}

const pickers = ['contactsTemplate', 'allEmailTemplate', 'summaryTemplate', 'sendTemplate'];
const status = 'contactDetailStatus';
const generateButton = (): HTMLButtonElement | null => document.querySelector('#generateContactsBtn');
let recipients: Recipient[] = [];

/** Fills the template pickers that are on screen; a list that can't be read leaves them as they were, and says why. */
export async function populateContactsTemplates(): Promise<void> {
  const answer = await ask(templateFiles, {});
  if (!answer.ok) return say(status, answer.error, 'late');
  for (const picker of pickers.flatMap((id) => document.querySelector<HTMLSelectElement>(`#${id}`) ?? [])) {
    const options = answer.templates.map(
      ({ rel }) => html`<option${attributes({ value: rel, selected: rel === picker.value })}>${rel}</option>`,
    );
    picker.innerHTML = html`<option value="">— select —</option>${options}`.text;
  }
}

export async function onContactsTemplateChange(): Promise<void> {
  const rel = typed('contactsTemplate');
  generateButton()?.toggleAttribute('disabled', !rel);
  const answer = rel ? await ask(readTemplate, { rel }) : undefined;
  const place = document.getElementById('contactsPreviewWrap');
  if (place && rel === typed('contactsTemplate'))
    place.innerHTML = answer?.ok ? templatePreview(answer.htmlBody, '[Lighthouse table]').text : '';
}

export function _tplManage(inside: Element): void {
  inside.closest('dialog')?.close();
  void on.goPanel('templates');
}

export async function openGenerator(contacts: readonly { id: string }[]): Promise<void> {
  recipients = contacts.map(({ id }) => ({ id }));
  const manage = button({ label: 'Edit templates', small: true, press: call('_tplManage', element) });
  openDialog({
    title: `Message files for ${counted(contacts.length, 'contact')}`,
    width: 600,
    body: html`${select({ label: 'Template', choices: [], change: call('onContactsTemplateChange'), end: manage, more: { id: 'contactsTemplate' } })}
      ${field({ label: 'Subject', more: { id: 'contactDetailSubject', placeholder: 'The template’s own' } })}<div id="contactsPreviewWrap"></div><p id="${status}" role="status"></p>`,
    actions: [
      button({ label: 'Close', press: call('_dialogClose', element) }),
      button({
        label: 'Generate',
        kind: 'primary',
        disabled: true,
        press: call('generateDetailEmail'),
        more: { id: 'generateContactsBtn' },
      }),
    ],
  });
  await populateContactsTemplates();
}

export async function generateOneEmail(): Promise<void> {
  if (on.currentContactDetail) await openGenerator([on.currentContactDetail]);
}

/** Gives the sentence that says why nothing was written. A check that fails stops it: nobody who opted out may slip through. */
async function generate(batch: Batch, subject: string): Promise<string> {
  say(status, 'Checking...', 'soon');
  const checked = await ask(checkContacts, batch);
  if (!checked.ok) return checked.error;
  const {
    blocked: [block],
    warnings: [warning],
  } = checked;
  if (block) return `✗ ${batch.contacts.length > 1 && block.name ? `${block.name} — ` : ''}${block.reason}`;
  say(status, warning ? `⚠ ${warning.reason}\nGenerating anyway...` : 'Generating...', 'soon');
  if (warning) await new Promise((read) => setTimeout(read, 1500));
  const answer = await ask(generateEmls, { ...batch, subject, openFolder: true });
  if (!answer.ok) return answer.error || 'Error';
  say(status, `✓ ${answer.generated.length} .eml files saved to out/`, 'ok');
  return '';
}

export async function generateDetailEmail(): Promise<void> {
  const [control, templateRel] = [generateButton(), typed('contactsTemplate')];
  if (!control || !templateRel) return;
  control.disabled = true;
  const failed = await generate({ contacts: recipients, templateRel }, typed('contactDetailSubject'));
  control.disabled = false;
  if (failed) say(status, failed, 'late');
  else control.outerHTML = button({ label: '✕ Done', kind: 'primary', press: call('_dialogClose', element) }).text;
}
