/** Puts the contacts that are ticked in a list into a sequence, or takes them out. */
import { ask } from '#core/page/ask.ts';
import { drawInto, say, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, select } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { emptyTokens, enrollContacts, unenrollContact } from '../shared/enrolment.ts';
import { paceWords } from '../shared/plan.ts';
import { sequenceLabel, sequenceList } from '../shared/sequence.ts';
import { enable, openForm, options } from './parts.ts';

const selected = (): string[] => on._getSelectionForType('contact').items.map((item) => String(item['contactId'] ?? item.id));

function openBulk(name: string, title: string, content: Html, go: Html): boolean {
  const count = selected().length;
  const body = html`<p id="${name}Count">${counted(count, 'contact')} selected</p>${content}<p id="${name}Status" role="status"></p>`;
  if (!count) showToast({ kind: 'info', title: 'No contact is selected', msg: 'Tick people in the list of contacts first.' });
  else openForm({ id: `${name}Modal`, title, body, actions: [button({ label: 'Close', press: call('_dialogClose', element) }), go] });
  return count > 0;
}

export async function openBulkEnrollModal(): Promise<void> {
  const picker = select({
    label: 'Sequence',
    choices: [{ value: '', label: '— loading —' }],
    change: call('_bulkEnrollPicked'),
    more: { id: 'bulkEnrollSeq' },
  });
  const go = button({ label: 'Enroll', kind: 'primary', disabled: true, press: call('_bulkEnrollGo'), more: { id: 'bulkEnrollGoBtn' } });
  const content = html`${picker}<p class="muted">${paceWords(selected().length)}</p><p id="bulkEnrollEmpty" class="soon" role="status"></p>`;
  if (!openBulk('bulkEnroll', 'Enroll in a sequence', content, go)) return;
  const answer = await ask(sequenceList, { toEnroll: '1' });
  const sequences = answer.ok ? answer.sequences : [];
  const first = !answer.ok ? `Error loading: ${answer.error}` : sequences.length ? '— select a sequence —' : '— no sequences defined —';
  const choices = sequences.map((sequence) => ({
    value: sequence.id,
    label: `${sequenceLabel(sequence)}${sequence.steps?.length ? ` (${counted(sequence.steps.length, 'step')})` : ''}`,
  }));
  drawInto('bulkEnrollSeq', options([{ value: '', label: first }, ...choices]));
}

/** The list follows every change at its own pace; what was pressed there shows at once. */
function showInList(): void {
  if (shownPanel() === 'allcontacts') void on.fetchAllContacts();
}

export function _bulkEnrollPicked(): void {
  enable('bulkEnrollGoBtn', typed('bulkEnrollSeq') !== '');
  void tellOfEmpty(typed('bulkEnrollSeq'));
}

/** A hole in a sentence, a text that reaches nobody, or a mail that somebody had should be known before it is due. */
async function tellOfEmpty(sequenceId: string): Promise<void> {
  say('bulkEnrollEmpty', '');
  const answer = sequenceId && (await ask(emptyTokens, { sequenceId, contactIds: selected() }));
  if (!answer || !answer.ok || typed('bulkEnrollSeq') !== sequenceId) return;
  const { tokens, untexted, again, people: all } = answer;
  const whom = (people: number): string => (people === all ? 'all of them' : counted(people, 'person', 'people'));
  const holes = tokens.map(({ token, people }) => `${token} for ${whom(people)}`).join(', ');
  const found = [
    holes && `Nothing on file stands for ${holes}: these emails leave it out.`,
    untexted > 0 && `The text messages pass over ${whom(untexted)}: they need a phone number, and to have agreed to texts.`,
    again > 0 && `This sequence has written to ${whom(again)} before: they get the same emails again.`,
  ];
  say('bulkEnrollEmpty', found.filter(Boolean).join(' '), 'soon');
}

export async function _bulkEnrollGo(): Promise<void> {
  enable('bulkEnrollGoBtn', false);
  say('bulkEnrollStatus', 'Enrolling…');
  const answer = await ask(enrollContacts, { contactIds: selected(), sequenceId: typed('bulkEnrollSeq') });
  _bulkEnrollPicked();
  if ('error' in answer) return say('bulkEnrollStatus', answer.error, 'late');
  showInList();
  const { enrolled, blocked } = answer;
  const held = blocked
    ? ` · ${grouped(blocked)} blocked (opt-out/bounced or call booked), without an address, or in a sequence already`
    : '';
  say('bulkEnrollStatus', `${enrolled ? `${grouped(enrolled)} enrolled` : 'No one enrolled'}${held}`, enrolled ? 'ok' : 'soon');
}

export function openBulkUnenrollModal(): void {
  const go = button({ label: 'Unenroll', kind: 'primary', press: call('_bulkUnenrollGo'), more: { id: 'bulkUnenrollGoBtn' } });
  openBulk('bulkUnenroll', 'Take out of their sequences', html`<p class="muted">The steps that wait for them are cancelled.</p>`, go);
}

export async function _bulkUnenrollGo(): Promise<void> {
  const ids = selected();
  const errors: string[] = [];
  let [cancelled, outside] = [0, 0];
  enable('bulkUnenrollGoBtn', false);
  for (const [at, contactId] of ids.entries()) {
    say('bulkUnenrollStatus', `Unenrolling ${grouped(at + 1)} of ${grouped(ids.length)}…`);
    const answer = await ask(unenrollContact, { contactId, reason: 'manual' });
    if ('error' in answer) errors.push(answer.error);
    else {
      cancelled += answer.cancelled ?? 0;
      outside += answer.wasIn ? 0 : 1;
    }
  }
  showInList();
  enable('bulkUnenrollGoBtn', errors.length > 0);
  const taken = ids.length - errors.length - outside;
  const others = outside ? ` · ${grouped(outside)} in no sequence` : '';
  const done = `${taken ? grouped(taken) : 'No one'} unenrolled · ${counted(cancelled, 'scheduled email')} cancelled${others}`;
  say(
    'bulkUnenrollStatus',
    errors.length ? `${done} · ${grouped(errors.length)} failed: ${errors[0]}` : done,
    errors.length ? 'late' : 'ok',
  );
}
