/** One-off mails that were kept to be used again. */
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, row } from '#core/page/kit.ts';
import { _zvAskFormP, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { deleteOneoff, type OneoffTemplate, oneoffTemplates, saveOneoff } from '../../shared/template.ts';
import { byId, holdsOwnText, mayReplace, openForm, setChoices, setValue, valueOf } from '../forms.ts';

export let _oneoffTemplatesCache: OneoffTemplate[] = [];

/** Gives the reason when they can't be read; the last ones stay then. */
export async function _loadOneoffTemplatesCache(): Promise<string> {
  const answer = await ask(oneoffTemplates, {});
  if (answer.ok) _oneoffTemplatesCache = answer.templates;
  return answer.ok ? '' : answer.error;
}

export async function populateOneoffTemplatePicker(prefix: string): Promise<void> {
  const id = `${prefix}OneoffTplPicker`;
  if (!byId(id) || (await _loadOneoffTemplatesCache())) return;
  setChoices(
    id,
    '— saved templates —',
    _oneoffTemplatesCache.map((one) => ({ value: one.id, label: one.name ?? '' })),
  );
}

export async function _oneoffPickSaved(prefix: string, id: string): Promise<void> {
  const template = _oneoffTemplatesCache.find((one) => one.id === id);
  if (!template) return;
  if (holdsOwnText(`${prefix}OneoffRte`) && !(await mayReplace())) setValue(`${prefix}OneoffTplPicker`);
  else on._applyOneoffContent(prefix, template.subject, template.htmlBody, template.plainBody);
}

export async function openOneoffTemplateEditor(prefix: string): Promise<void> {
  const [subject, htmlBody] = [valueOf(`${prefix}OneoffSubject`), valueOf(`${prefix}OneoffHtml`)];
  const plainBody = valueOf(`${prefix}OneoffText`);
  if (!subject && !htmlBody.trim() && !plainBody.trim())
    return void showToast({ kind: 'error', title: 'Nothing to save', msg: 'Compose subject + body first' });
  const questions = [
    { key: 'name', label: 'Template name', value: subject.slice(0, 60) || 'New template', required: true },
    { key: 'description', label: 'Description (optional)', placeholder: 'Purpose, when to use' },
  ];
  const typed = await _zvAskFormP('Save as template', questions, { ok: 'Save' });
  const name = typed?.['name']?.trim();
  if (!name) return;
  const answer = await ask(saveOneoff, { name, subject, htmlBody, plainBody, description: typed?.['description'] });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
  showToast({ kind: 'success', title: 'Template saved', msg: name });
  await populateOneoffTemplatePicker(prefix);
  setValue(`${prefix}OneoffTplPicker`, answer.template.id);
}

async function drawSaved(): Promise<void> {
  const failure = await _loadOneoffTemplatesCache();
  const savedRow = ({ id, name = '', subject, description }: OneoffTemplate): Html =>
    row({
      title: name,
      detail: description || subject || '',
      press: call('editOneoffTemplate', id),
      actions: iconButton({ label: 'Delete', icon: 'trash', small: true, press: call('deleteOneoffTemplate', id) }),
    });
  const none = empty({ text: failure || 'None yet. “Save as template” keeps a one-off email here.', alert: failure !== '' });
  const list = byId('oneoffTemplateList');
  if (list) list.innerHTML = html`${failure || !_oneoffTemplatesCache.length ? none : _oneoffTemplatesCache.map(savedRow)}`.text;
}

export function manageOneoffTemplates(): Promise<void> {
  const close = button({ label: 'Close', press: call('_dialogClose', element) });
  if (!byId('oneoffTemplateList'))
    openForm({
      id: 'oneoffTemplatesModal',
      title: 'Saved one-off templates',
      width: 560,
      body: html`<div id="oneoffTemplateList"></div>`,
      actions: close,
    });
  return drawSaved();
}

async function savedChanged(title: string): Promise<void> {
  showToast({ kind: 'success', title });
  await Promise.all([drawSaved(), populateOneoffTemplatePicker('company'), populateOneoffTemplatePicker('detail')]);
}

export async function editOneoffTemplate(id: string): Promise<void> {
  await _loadOneoffTemplatesCache();
  const template = _oneoffTemplatesCache.find((one) => one.id === id);
  if (!template) return;
  const { name = '', description = '', subject = '', htmlBody = '' } = template;
  const shown = { name, description, subject, htmlBody };
  let fields: Partial<typeof shown> = shown;
  // A refused save asks again, with what was typed.
  for (;;) {
    const questions = [
      { key: 'name', label: 'Template name', value: fields.name, required: true },
      { key: 'description', label: 'Description', value: fields.description },
      { key: 'subject', label: 'Subject', value: fields.subject },
      { key: 'htmlBody', label: 'HTML body', value: fields.htmlBody, textarea: true, rows: 9 },
    ];
    const typed = await _zvAskFormP('Edit template', questions, { ok: 'Save' });
    if (!typed?.['name']?.trim()) return;
    const answer = await ask(saveOneoff, { ...changedSince<Partial<typeof shown>>(shown, typed), id });
    if (answer.ok) return savedChanged('Updated');
    showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
    fields = typed;
  }
}

export async function deleteOneoffTemplate(id: string): Promise<void> {
  if (!(await showConfirm('Delete this template?', [], 'Delete'))) return;
  const answer = await ask(deleteOneoff, { id });
  if (answer.ok) await savedChanged('Deleted');
  else showToast({ kind: 'error', title: 'Delete failed', msg: answer.error });
}
