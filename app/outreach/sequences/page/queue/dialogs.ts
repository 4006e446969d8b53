import { localDay } from '#book/records/shared/calendar-day.ts';
import { ask } from '#core/page/ask.ts';
import { changedById } from '#core/page/changed-fields.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { asHtml } from '#mail/mailbox/shared/signature.ts';
import { editScheduled, previewScheduled } from '../../shared/queue-routes.ts';
import { byId, closeForm, errorLine, failed, mailFrame, openForm, sayError } from '../parts.ts';
import { wordsOf } from './cells.ts';
import { loadScheduledQueue, readQueue } from './queue.ts';

export let _scheduleEditId: string | null = null;

export async function schedPreview(id: string): Promise<void> {
  const answer = await ask(previewScheduled, { id });
  if (!answer.ok) return failed('Failed to load', answer.error);
  openDialog({
    title: answer.subject || '(no subject)',
    width: 720,
    body: html`<p class="muted">To ${answer.to}</p>${mailFrame(answer.html)}`,
  });
}

function localTime(when: string | undefined): string {
  const date = new Date(when ?? '');
  return Number.isNaN(date.getTime()) ? '' : `${localDay(date)}T${date.toTimeString().slice(0, 5)}`;
}

export async function openScheduleEditModal(id: string): Promise<void> {
  const rows = await readQueue({ id }).catch((error: Error) => error);
  if (rows instanceof Error || !rows[0]) return failed('Failed to load', rows instanceof Error ? rows.message : 'Not found');
  const { followupName, followupId, who, dueAt, subjectOverride, inlineSubject, inlineBody, channel } = rows[0];
  const what = channel ? wordsOf(rows[0]) : followupName || followupId || '(no template)';
  const hasOwnText = Boolean(inlineSubject || inlineBody);
  const subject = { id: 'scheduleEditSubject', placeholder: !hasOwnText && 'The template’s own' };
  const body = html`<p id="scheduleEditSubtitle" class="muted">${what} for ${who}</p>
    ${field({ label: 'Due', type: 'datetime-local', value: localTime(dueAt), more: { id: 'scheduleEditDueAt' } })}
    <div ${channel && 'hidden'}>${field({ label: 'Subject', value: subjectOverride || inlineSubject, more: subject })}</div>
    <div id="scheduleEditBodyWrap" ${!hasOwnText && 'hidden'}>${on._rteEditorHtml({ id: 'scheduleEditRte', label: 'Body', source: 'button' })}</div>
    ${errorLine('scheduleEditError')}`;
  const actions = [
    button({ label: 'Cancel', press: call('closeScheduleEditModal') }),
    button({ label: 'Save', kind: 'primary', press: call('applyScheduleEdit') }),
  ];
  const isChanged = (): boolean =>
    ['DueAt', 'Subject', 'Body'].map((name) => byId(`scheduleEdit${name}`)).some((one) => one?.value !== one?.defaultValue);
  openForm({ id: 'scheduleEditModal', title: 'Edit scheduled email', width: 600, body, actions }, isChanged);
  // As it is stored, until somebody edits it.
  const [editor, source] = [byId('scheduleEditRte'), byId('scheduleEditBody')];
  if (editor) editor.innerHTML = inlineBody ? on._rteSanitizeHtml(asHtml(inlineBody)) : '';
  if (source) source.defaultValue = inlineBody ?? '';
  _scheduleEditId = id;
}

export function closeScheduleEditModal(): void {
  closeForm('scheduleEditModal');
  _scheduleEditId = null;
}

export async function applyScheduleEdit(): Promise<void> {
  if (!_scheduleEditId) return;
  if (!typed('scheduleEditDueAt')) return sayError('scheduleEditError', 'Due date is required');
  // The queue may have moved it since, and what is due isn't shown to the second.
  const { due, ...words } = changedById({
    due: 'scheduleEditDueAt',
    [byId('scheduleEditBodyWrap')?.hidden ? 'subjectOverride' : 'inlineSubject']: 'scheduleEditSubject',
    inlineBody: 'scheduleEditBody',
  });
  const answer = await ask(editScheduled, { id: _scheduleEditId, ...words, ...(due && { dueAt: new Date(due).toISOString() }) });
  if (!answer.ok) return sayError('scheduleEditError', answer.error);
  closeScheduleEditModal();
  showToast({ kind: 'success', title: 'Updated' });
  await loadScheduledQueue();
}
