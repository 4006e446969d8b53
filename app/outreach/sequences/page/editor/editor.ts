/** The dialog in which a sequence is made or changed. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, select } from '#core/page/kit.ts';
import { closeOrAsk, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { otherSenders } from '#mail/mailbox/shared/senders.ts';
import { reflowSequence, timingChanged } from '../../shared/plan.ts';
import { scheduledEmails } from '../../shared/queue-routes.ts';
import { removeSequence, storeSequence, type Sequence, type SequenceForm, type StopRules } from '../../shared/sequence.ts';
import { loadSequencesPanel, readShelf } from '../list/panel.ts';
import { byId, closeForm, errorLine, failed, openForm, options, sayError } from '../parts.ts';
import { draft, shelf } from '../state.ts';
import { loadTests } from './ab-rows.ts';
import { defaultWait, renderSeqSteps } from './steps.ts';

const dialogId = 'sequenceEditorModal';
const stopRules: [keyof StopRules, string][] = [
  ['stopOnReply', 'They reply'],
  ['stopOnCallBooked', 'A call is booked'],
  ['stopOnOptOut', 'They opt out'],
];
/** The form as it was opened. */
let untouched = '';
let senders: ReturnType<typeof otherSenders> = [];

/** The mailboxes to send from, as options. `retry` is called when the configuration turns out to name others. */
export function _zvAcctOptionsHtml(current = '', primaryLabel = 'Primary account', retry?: () => void): Html {
  if (retry)
    void ask(readConfig, {}).then((config) => {
      const now = 'error' in config ? senders : otherSenders(config);
      if (JSON.stringify(now) === JSON.stringify(senders)) return;
      senders = now;
      retry();
    });
  const chosen = current.toLowerCase();
  const inboxes = senders.map(({ email, name }) => ({ value: email, label: name ? `${name} — ${email}` : email }));
  const stale = chosen && !inboxes.some(({ value }) => value === chosen) ? [{ value: chosen, label: `${chosen} (no longer linked)` }] : [];
  return options([{ value: '', label: primaryLabel || 'Primary account' }, ...inboxes, ...stale], chosen);
}

function drawSenders(current: string): void {
  drawInto(
    'seqFromAccount',
    _zvAcctOptionsHtml(current, '', () => drawSenders(typed('seqFromAccount'))),
  );
}

function formNow(): SequenceForm {
  return {
    id: draft.stored?.id,
    name: typed('seqName'),
    description: typed('seqDesc'),
    delayDays: defaultWait(),
    fromAccount: typed('seqFromAccount'),
    enrollRules: Object.fromEntries(stopRules.map(([rule]) => [rule, byId(`seq-${rule}`)?.checked])),
    steps: draft.steps,
  };
}

/** A test is saved by its own routes, so it is no change here. */
const textOf = (form: SequenceForm): string => JSON.stringify(form, (key, value: unknown) => (key === 'ab' ? undefined : value));
/** The form as it was opened, with the templates that its tests have chosen since. */
const before = (): SequenceForm => ({ ...(JSON.parse(untouched) as SequenceForm), steps: draft.stored?.steps ?? [] });
const isChanged = (): boolean => textOf(formNow()) !== textOf(before());

function formHtml({ name, description, delayDays, enrollRules = {} }: Partial<Sequence>): Html {
  // Nobody who opted out is ever written to, whatever a sequence says.
  const box = ([rule, label]: [keyof StopRules, string]): Html =>
    checkbox({
      label,
      checked: rule === 'stopOnOptOut' || enrollRules[rule] !== false,
      disabled: rule === 'stopOnOptOut',
      more: { id: `seq-${rule}` },
    });
  const wait = { id: 'seqDelayDays', min: 1, max: 90 };
  return html`${field({ label: 'Name', value: name, more: { id: 'seqName', autofocus: true } })}
    ${field({ label: 'Description', value: description, more: { id: 'seqDesc' } })}
    ${select({ label: 'Send from', choices: [], more: { id: 'seqFromAccount' } })}
    ${field({ label: 'Default wait', type: 'number', value: delayDays || 5, input: call('renderSeqSteps'), end: html`<span class="muted">days</span>`, more: wait })}
    <div class="field seq-rules" role="group" aria-label="Stop when"><label>Stop when</label>${stopRules.map(box)}</div>
    <div id="seqPlan" role="status"></div><ol id="seqSteps"></ol>
    ${button({ label: 'Add a step', icon: 'plus', kind: 'quiet', press: call('_seqStepAdd'), more: { id: 'seqAddStep' } })}${errorLine('seqError')}`;
}

function openEditor(stored: Sequence | null): void {
  Object.assign(draft, { stored: structuredClone(stored), steps: structuredClone(stored?.steps ?? []), awaitsTemplate: null });
  const actions = [
    button({ label: 'Delete', kind: 'danger', press: call('deleteSequence'), more: { id: 'seqDeleteBtn', hidden: !stored } }),
    html`<span class="grow"></span>`,
    button({ label: 'Cancel', press: call('_seqCancel') }),
    button({ label: 'Save', kind: 'primary', press: call('saveSequence', element) }),
  ];
  openForm(
    { id: dialogId, title: stored ? 'Edit Sequence' : 'New Sequence', width: 820, body: formHtml(stored ?? {}), actions },
    isChanged,
  );
  drawSenders(stored?.fromAccount ?? '');
  renderSeqSteps();
  untouched = textOf(formNow());
  if (draft.steps.some(({ ab }) => ab)) void loadTests();
}

export async function newSequence(): Promise<void> {
  openEditor(null);
  if (!shelf.templates.length && !(await readShelf())) renderSeqSteps();
}

export async function editSequence(id: string): Promise<void> {
  const error = shelf.sequences.length ? '' : await readShelf();
  const stored = shelf.sequences.find((one) => one.id === id);
  if (stored) openEditor(stored);
  else failed('The sequence could not be opened', error || 'It is not there any more.');
}

export async function _seqCancel(): Promise<void> {
  const dialog = byId<HTMLDialogElement>(dialogId);
  if (dialog) await closeOrAsk(dialog, isChanged());
}

function whyNot({ name, steps }: SequenceForm): string {
  if (!name) return 'Name is required';
  if (!steps.length) return 'Add at least one step';
  if (steps.some(({ channel, followupId }) => !channel && !followupId)) return 'All email steps must have a template selected';
  return steps.some(({ channel, textBody }) => channel === 'text' && !textBody?.trim()) ? 'Every text step needs a message' : '';
}

async function replan(id: string): Promise<void> {
  const answer = await ask(reflowSequence, { id });
  if (!answer.ok) return failed('Queued emails not re-planned', answer.error || 'Try saving again.');
  if (!answer.people) return;
  const counts = {
    're-dated': answer.moved,
    added: answer.added,
    cancelled: answer.cancelled,
    'not sent (on or after the event)': answer.cut,
  };
  const told = Object.entries(counts).flatMap(([words, count]) => (count ? `${count} ${words}` : []));
  const msg = `${counted(answer.people, 'person', 'people')} in the sequence — ${told.join(', ') || 'nothing had to move'}. What they already received stays.`;
  showToast({ kind: 'success', title: 'The queue follows the new timing', msg });
}

/** Who waits for nothing but steps that are taken out is through with the sequence, and stays so when they are added again. */
async function mayEnd(stored: Sequence | null, { steps }: SequenceForm): Promise<boolean> {
  if (!stored || steps.length >= (stored.steps?.length ?? 0)) return true;
  const answer = await ask(scheduledEmails, { status: 'pending', type: 'sequence' });
  const waiting = answer.ok ? answer.scheduled.filter(({ sequenceId }) => sequenceId === stored.id) : [];
  const goOn = new Set(waiting.flatMap(({ contactId, stepNum = 0 }) => (stepNum <= steps.length ? [contactId] : [])));
  const through = new Set(waiting.flatMap(({ contactId }) => (goOn.has(contactId) ? [] : [contactId])));
  const line = 'Nothing else waits for them, and adding the step again later does not bring it back.';
  const title = `${counted(through.size, 'person waits', 'people wait')} for a step that you took out`;
  return !through.size || showConfirm(title, [line], 'Save, and cancel it');
}

export async function saveSequence(pressed?: HTMLButtonElement): Promise<void> {
  const [form, { stored }] = [formNow(), draft];
  sayError('seqError', whyNot(form));
  if (whyNot(form)) return;
  if (!(await mayEnd(stored, form))) return;
  const rest = atWork(pressed, 'Saving…');
  // Another window may have given it another sender since, or called a test.
  const changed = stored ? changedSince(before(), form) : form;
  const answer = await ask(storeSequence, { ...changed, id: stored?.id, name: form.name });
  rest();
  if (!answer.ok) return sayError('seqError', answer.error);
  closeForm(dialogId);
  showToast({ kind: 'success', title: stored ? 'Sequence updated' : 'Sequence created', msg: form.name });
  const isRetimed = stored && (timingChanged(stored.steps ?? [], form.steps) || (stored.delayDays || 5) !== form.delayDays);
  await Promise.all([loadSequencesPanel(), isRetimed && replan(stored.id)]);
}

export async function deleteSequence(): Promise<void> {
  const { stored } = draft;
  if (
    !stored ||
    !(await showConfirm(`Delete sequence "${stored.name || stored.id}"?`, ['All pending scheduled steps will be cancelled.'], 'Delete'))
  )
    return;
  const answer = await ask(removeSequence, { id: stored.id });
  if (!answer.ok) return failed('Delete failed', answer.error);
  closeForm(dialogId);
  showToast({ kind: 'success', title: 'Sequence deleted' });
  await loadSequencesPanel();
}
