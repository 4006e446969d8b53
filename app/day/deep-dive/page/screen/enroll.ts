import { ask, noServer } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { sequenceLabel, sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { _ddState } from '../state.ts';
import { peopleHere } from './contacts.ts';

const statusId = 'ddEnrollStatus';

/** Offers the sequences, and the people of the chosen record. */
export async function _ddEnrollSeq(): Promise<void> {
  const { entityType, companyId: id = '', record } = _ddState;
  const [answer, found] = await Promise.all([ask(sequenceList, { toEnroll: '1' }), peopleHere()]);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not load the sequences', msg: answer.error });
  const people = entityType === 'contact' && record ? [{ ...record, id } as AnyRecord] : found;
  const one = (person: AnyRecord): Html =>
    checkbox({ label: displayName('contact', person) || 'Contact', value: person.id, more: { class: 'chk ddEnrollCb' } });
  const choices = [
    { value: '', label: 'Pick a sequence…' },
    ...answer.sequences.map((sequence) => ({ value: sequence.id, label: sequenceLabel(sequence) })),
  ];
  on._ddModal(
    'Enroll in a sequence',
    html`${select({ label: 'Sequence', choices, more: { id: 'ddEnrollSeqSel' } })}
      <div class="dd-choices">${people.length ? people.map(one) : empty({ text: 'Nobody is on this record yet.' })}</div>
      <p id="${statusId}" class="says" role="status"></p>
      <p class="dd-acts"><span class="grow"></span>${button({ label: 'Close', press: call('_ddCloseModal') })}${button({ label: 'Enroll', kind: 'primary', press: call('_ddEnrollSubmit') })}</p>`,
  );
}

let isSending = false;

/** Enrols who is ticked. Who is held back is counted, and the reasons are told. */
export async function _ddEnrollSubmit(): Promise<void> {
  const sequenceId = typed('ddEnrollSeqSel');
  const contactIds = [...document.querySelectorAll<HTMLInputElement>('.ddEnrollCb:checked')].map(({ value }) => value);
  if (isSending) return;
  if (!sequenceId) return say(statusId, 'Pick a sequence', 'late');
  if (!contactIds.length) return say(statusId, 'Pick at least one contact', 'late');
  isSending = true;
  say(statusId, 'Enrolling…', 'soon');
  const answer = await ask(enrollContacts, { contactIds, sequenceId });
  isSending = false;
  if ('error' in answer) return say(statusId, answer.error === noServer ? 'Error' : answer.error || 'Failed', 'late');
  const { enrolled = 0, blocked = 0, reasons = [] } = answer;
  const left = blocked ? ` · ${blocked} held back: ${reasons.join(', ')}` : '';
  say(statusId, `${enrolled ? '✓ ' : ''}Enrolled ${enrolled}${left}`, enrolled ? 'ok' : 'late');
  if (enrolled) showToast({ kind: 'success', title: `Enrolled ${counted(enrolled, 'contact')}`, ...(blocked && { msg: left.slice(3) }) });
}
