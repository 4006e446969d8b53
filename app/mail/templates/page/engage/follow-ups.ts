/** Up to three mails that follow the first, some days apart. */
import { ask } from '#core/page/ask.ts';
import { show } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, iconButton, select, textArea } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { inDays } from '#book/records/shared/calendar-day.ts';
import type { FollowingMails, PlannedMail } from '#mail/composer/shared/compose.ts';
import { enrichPeople } from '#mail/inbox/shared/routes.ts';
import { scheduleEmail } from '#outreach/sequences/shared/enrolment.ts';
import { _engPlainToHtml } from '../../shared/template.ts';
import { byId, mayReplace, plainText } from '../forms.ts';

export const mostFollowUps = 3;

export interface Scheduled {
  ok: boolean;
  said: string;
}

/** Queues each follow-up for each person, one after another; an empty id is somebody who is no contact. */
export async function schedule(contactIds: readonly string[], planned: readonly PlannedMail[]): Promise<Scheduled> {
  const failures: string[] = [];
  let scheduled = 0;
  for (const contactId of contactIds.filter(Boolean)) {
    for (const { days, ...followUp } of planned) {
      const answer = await ask(scheduleEmail, { contactId, dueAt: new Date(inDays(days)).toISOString(), ...followUp });
      if ('error' in answer) failures.push(answer.error);
      else scheduled++;
    }
  }
  const skipped = contactIds.filter((id) => !id).length;
  const said = [
    `${failures.length && !scheduled ? '' : '✓ '}Scheduled ${counted(scheduled, 'follow-up')}`,
    skipped > 0 && ` (${counted(skipped, 'contact')} missing an id, skipped)`,
    failures.length > 0 && `; ${failures.length} could not be scheduled: ${failures[0]}`,
  ];
  return { ok: !failures.length, said: said.filter(Boolean).join('') };
}

/** The contact of each address; this window holds only the people whom it has shown, the book knows the others. */
async function contactIdsOf(emails: readonly string[], held: (email: string) => string | undefined): Promise<string[]> {
  const missing = emails.filter((email) => !held(email));
  const answer = missing.length ? await ask(enrichPeople, { emails: missing }) : undefined;
  const people = answer?.ok ? answer.people : {};
  return emails.map((email) => held(email) || people[email.toLowerCase()]?.contactId || '');
}

/** Schedules what was planned with a mail that has gone to these people now. */
export async function _engFollowUp(to: string, { planned, contacts }: FollowingMails): Promise<void> {
  const emails = _emailHeaderAddrs(to).map(({ email }) => email);
  const { ok, said } = await schedule(await contactIdsOf(emails, (email) => contacts[email]), planned);
  showToast({ kind: ok ? 'success' : 'error', title: said, persistent: !ok });
}

const rows = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('#engFollowupRows > *')];
const control = (row: HTMLElement, name: string): HTMLInputElement => row.querySelector(`.eng-fu-${name}`) as HTMLInputElement;
let made = 0;

export function _engAddFollowupRow(): void {
  if (rows().length >= mostFollowUps) return;
  const id = `engFu${++made}`;
  const choices = [
    { value: '', label: '— or load a template —' },
    ...on._engTemplateCache.map((one) => ({ value: one.id, label: one.name })),
  ];
  const remove = iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_engRemoveFollowupRow', id) });
  const row: Html = html`<div id="${id}" class="follow-up"><div class="row"><b></b><span class="grow"></span>${remove}</div>
    ${field({ label: 'Days later', type: 'number', more: { class: 'num eng-fu-days', min: 1 } })}
    ${select({ label: 'Template', choices, change: call('_engFuLoadTpl', id, value), more: { class: 'eng-fu-template' } })}
    ${field({ label: 'Subject', more: { class: 'eng-fu-subject' } })}${textArea({ label: 'Text', more: { class: 'eng-fu-body' } })}</div>`;
  byId('engFollowupRows')?.insertAdjacentHTML('beforeend', row.text);
  _engRenumberFollowups();
  byId(id)?.querySelector('input')?.focus();
}

export function _engRenumberFollowups(): void {
  for (const [at, row] of rows().entries()) {
    row.querySelector('b')?.replaceChildren(`Follow-up ${at + 1}`);
    control(row, 'days').placeholder = String((at + 1) * 3);
  }
  show('engAddFuBtn', rows().length < mostFollowUps);
}

export function _engRemoveFollowupRow(id: string): void {
  byId(id)?.remove();
  _engRenumberFollowups();
}

export async function _engFuLoadTpl(rowId: string, templateId: string): Promise<void> {
  const [row, template] = [byId(rowId), on._engTemplateCache.find(({ id }) => id === templateId)];
  if (row && !templateId) Object.assign(row.dataset, { tplId: '', tplName: '' });
  if (!row || !template) return;
  const [subject, body] = [control(row, 'subject'), control(row, 'body')];
  const isOwn = !['', row.dataset['loadedBody']].includes(body.value.trim());
  if (isOwn && !(await mayReplace())) return void (control(row, 'template').value = row.dataset['tplId'] ?? '');
  subject.value = template.subject;
  body.value = plainText(template.body);
  Object.assign(row.dataset, {
    tplId: template.id,
    tplName: template.name,
    loadedSubj: subject.value.trim(),
    loadedBody: body.value.trim(),
  });
}

/** A row that still reads as its template does goes out as that template, with its design. */
export function plannedFollowUps(): PlannedMail[] {
  return rows().flatMap((row, at): PlannedMail[] => {
    const given = Number.parseInt(control(row, 'days').value, 10);
    const days = given >= 1 ? given : (at + 1) * 3;
    const [subject, body] = [control(row, 'subject').value.trim(), control(row, 'body').value.trim()];
    const { tplId, tplName, loadedSubj, loadedBody } = row.dataset;
    if (tplId && subject === loadedSubj && body === loadedBody) return [{ days, followupId: tplId }];
    const followupName = tplName || `One-off follow-up ${at + 1}`;
    return subject || body ? [{ days, inlineSubject: subject, inlineBody: _engPlainToHtml(body), followupName }] : [];
  });
}

/** Schedules the rows that stand in the dialog now, and adds a line about it to a status element. */
export async function _engScheduleFollowups(emails: readonly string[], status: HTMLElement | null): Promise<void> {
  const planned = plannedFollowUps();
  if (!planned.length) return;
  const ids = await contactIdsOf(emails, (email) => on._entityContactObjs[email]?.id);
  const { ok, said } = await schedule(ids, planned);
  status?.insertAdjacentHTML('beforeend', html`<span class="${ok ? 'ok' : 'late'}" style="display:block;margin:0">${said}</span>`.text);
}
