/** What the buyers of a day are asked about each home: the user's own list, with a tick on those that this day asks. */
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton, select } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { questionBank, saveQuestionBank } from '../../shared/questions.ts';
import type { Question, ShowingDay } from '../../shared/showing-day.ts';
import { _sdPublishHtml } from './draw.ts';
import { _sdPeopleList, _sdRec, patchDay } from './hand.ts';

type Ticks = { [key: string]: true };
type Kind = Question['kind'];
interface Form {
  /** Of the question that is edited; empty for a new one. */
  key: string;
  label: string;
  kind: Kind;
  options: string;
}

/** Always as the server stores it: keys are made there. */
export let _vqBank: Question[] = [];
let form: Form | undefined;

export function holdBank(bank: Question[]): void {
  _vqBank = bank;
}

/** The questions that a day asks: its own, else those of the list that new days ask. */
export function _vqSelected({ questions }: Pick<ShowingDay, 'questions'>, bank: readonly Question[]): Ticks {
  const asked = questions?.length ? questions : bank.filter(({ on: isOn }) => isOn !== false);
  return Object.fromEntries(asked.map(({ key }) => [key, true]));
}
const ticksNow = (): Ticks => _vqSelected(_sdRec ?? {}, _vqBank);

export function _vqFail(title: string, error: unknown): void {
  on._bzFail(title, error);
}

export async function _vqSaveBank(_dayId: string, bank: readonly object[]): Promise<Question[]> {
  const answer = await ask(saveQuestionBank, { bank: [...bank] });
  if (!answer.ok) throw new Error(answer.error || 'could not save the repository');
  return (_vqBank = answer.bank);
}

/** Writes the day's own choice, in the order of the list; none puts it back to what new days ask. */
export async function _vqSaveDay(dayId: string, ticks: Ticks): Promise<void> {
  const questions = _vqBank
    .filter(({ key }) => ticks[key])
    .map(({ key, label, kind, options, max }): Question => ({ key, label, kind, ...(options && { options }), ...(max && { max }) }));
  const answer = await ask(saveRecord, { type: 'showing_day', record: { id: dayId, questions } as object, existing: true });
  if (!answer.ok) throw new Error(answer.error || 'could not save the questions');
  if (_sdRec?.id !== dayId) return;
  patchDay({ questions: (answer.record as ShowingDay).questions ?? questions });
  drawInto('sdPubWrap', _sdPublishHtml(dayId, _sdRec, _sdPeopleList));
}

/** A day with questions of its own takes over their new order and words. */
async function followBank(dayId: string, ticks: Ticks): Promise<void> {
  if (_sdRec?.questions?.length) await _vqSaveDay(dayId, ticks);
}

let running: Promise<void> = Promise.resolve();
/**
 * One change after the other, however fast they are pressed. The list is taken up as it is stored then: another window may
 * have changed it, and it is written whole.
 */
function attempt(dayId: string, failure: string, work: () => Promise<unknown>): Promise<void> {
  running = running.then(async () => {
    const stored = await ask(questionBank, {});
    if (!stored.ok) throw new Error(stored.error);
    holdBank(stored.bank);
    await work();
    _vqRepaint(dayId);
  });
  return (running = running.catch((error: unknown) => _vqFail(failure, error)));
}

export function _vqTick(dayId: string, key: string, isOn: boolean): Promise<void> {
  return attempt(dayId, 'Could not change it', async () => {
    const { [key]: _, ...others } = ticksNow();
    await _vqSaveDay(dayId, isOn ? { ...others, [key]: true } : others);
  });
}

export async function _vqMove(dayId: string, key: string, direction: -1 | 1): Promise<void> {
  await attempt(dayId, 'Could not reorder', async () => {
    const at = _vqBank.findIndex((question) => question.key === key);
    const other = _vqBank[at + direction];
    if (at < 0 || !other) return;
    const ticks = ticksNow();
    await _vqSaveBank(dayId, _vqBank.with(at, other).with(at + direction, _vqBank[at]!));
    await followBank(dayId, ticks);
  });
}

export async function _vqRemove(dayId: string, key: string): Promise<void> {
  const question = _vqBank.find((one) => one.key === key);
  if (!question) return;
  if (!(await showConfirm(`Remove “${question.label}” from your repository?`, ['Days already published keep it.'], 'Remove'))) return;
  await attempt(dayId, 'Could not remove it', async () => {
    const { [key]: wasAsked, ...others } = ticksNow();
    await _vqSaveBank(
      dayId,
      _vqBank.filter((one) => one.key !== key),
    );
    if (wasAsked) await _vqSaveDay(dayId, others);
  });
}

export function _vqMakeDefault(dayId: string): Promise<void> {
  return attempt(dayId, 'Could not set the defaults', async () => {
    const ticks = ticksNow();
    await _vqSaveBank(
      dayId,
      _vqBank.map((question) => ({ ...question, on: ticks[question.key] === true })),
    );
    showToast({ kind: 'success', title: 'New days will ask these' });
  });
}

/** Opens the form, for a new question or for the one of this key; pressed again, it closes. */
export function _vqForm(dayId: string, key = ''): void {
  const known = _vqBank.find((question) => question.key === key);
  const options = known?.options?.map(({ l }) => l).join(', ') ?? '';
  form = form?.key === key ? undefined : { key, label: known?.label ?? '', kind: known?.kind ?? 'chips', options };
  _vqRepaint(dayId);
  document.querySelector<HTMLInputElement>('#vqLabel')?.focus();
}

/** Kept as it is typed, so that no redraw takes it away. */
export function _vqTyped(): void {
  if (!form) return;
  const kind = (typed('vqKind') || 'chips') as Kind;
  const isOther = kind !== form.kind;
  form = { ...form, label: typed('vqLabel'), kind, options: document.querySelector('#vqOpts') ? typed('vqOpts') : form.options };
  if (isOther && _sdRec) _vqRepaint(_sdRec.id);
}

/** What the form says; throws the sentence that it lacks something. */
function readForm(): Pick<Question, 'label' | 'kind'> & { options?: { l: string }[] } {
  _vqTyped();
  const { label = '', kind = 'chips', options = '' } = form ?? {};
  const choices = options
    .split(',')
    .map((one) => one.trim())
    .filter(Boolean);
  if (!label) throw new Error('The question needs some words.');
  if (kind === 'chips' && choices.length < 2) throw new Error('Give it at least two choices.');
  return { label, kind, ...(kind === 'chips' && { options: choices.map((l) => ({ l })) }) };
}

export function _vqEditSave(dayId: string, key: string): Promise<void> {
  return attempt(dayId, 'Could not save it', async () => {
    // Pressed twice, it was saved the first time.
    if (!form) return;
    const [written, ticks] = [readForm(), ticksNow()];
    const bank = _vqBank.map((question) => {
      if (question.key !== key) return question;
      const { options: _options, max = 5, ...rest } = question;
      return { ...rest, ...written, ...(written.kind === 'scale' && { max }) };
    });
    await _vqSaveBank(dayId, bank);
    await followBank(dayId, ticks);
    form = undefined;
    showToast({ kind: 'success', title: 'Question saved', msg: 'Press Update the Vozi Zevir to send it to the page.' });
  });
}

export function _vqAddSave(dayId: string): Promise<void> {
  return attempt(dayId, 'Could not add it', async () => {
    if (!form) return;
    const written = readForm();
    const known = new Set(_vqBank.map(({ key }) => key));
    const ticks = ticksNow();
    const bank = await _vqSaveBank(dayId, [..._vqBank, { ...written, on: true, ...(written.kind === 'scale' && { max: 5 }) }]);
    const added = bank.find(({ key }) => !known.has(key));
    form = undefined;
    await _vqSaveDay(dayId, { ...ticks, ...(added && { [added.key]: true }) });
  });
}

const kinds: { readonly [Name in Kind]: string } = { chips: 'Pick one', scale: 'A scale', text: 'Free words' };

function describe({ kind, options = [], max = 5 }: Question): string {
  return kind === 'chips' ? options.map(({ l }) => l).join(' · ') : kind === 'scale' ? `1 to ${max}` : kinds.text;
}

function formHtml(dayId: string, { key, label, kind, options }: Form): Html {
  const input = call('_vqTyped');
  const choices = Object.entries(kinds).map(([value, words]) => ({ value, label: words }));
  return html`<div class="form sd-question">
      ${field({ label: 'Question', over: true, full: true, value: label, input, more: { id: 'vqLabel', maxlength: 120 } })}
      ${select({ label: 'Answered by', over: true, value: kind, choices, change: input, more: { id: 'vqKind' } })}
      ${kind === 'chips' && field({ label: 'Choices, best first, with commas', over: true, full: true, value: options, input, more: { id: 'vqOpts' } })}
    </div>
    <div class="card-foot">${button({ label: 'Cancel', small: true, press: call('_vqForm', dayId, key) })}<span class="grow"></span>
      ${button({ label: key ? 'Save the question' : 'Add the question', kind: 'line', small: true, press: key ? call('_vqEditSave', dayId, key) : call('_vqAddSave', dayId) })}</div>`;
}

function questionRow(dayId: string, question: Question, at: number, isAsked: boolean): Html {
  const { key, label } = question;
  const act = (words: string, icon: 'up' | 'down' | 'pencil' | 'close', press: ReturnType<typeof call>, disabled = false): Html =>
    iconButton({ label: `${words}: ${label}`, icon, small: true, press, disabled });
  return html`<div class="li">
      ${checkbox({ label: '', checked: isAsked, change: call('_vqTick', dayId, key, checked), more: { id: `vq-${key}`, 'aria-label': label } })}
      <label class="two" for="vq-${key}" title="${label}"><span class="cut">${label}</span><span class="cut">${describe(question)}</span></label>
      <span class="sd-acts-end">${act('Move up', 'up', call('_vqMove', dayId, key, -1), at === 0)}${act('Move down', 'down', call('_vqMove', dayId, key, 1), at === _vqBank.length - 1)}${act('Change', 'pencil', call('_vqForm', dayId, key))}${act('Remove', 'close', call('_vqRemove', dayId, key))}</span>
    </div>
    ${form?.key === key && formHtml(dayId, form)}`;
}

export function questionsHtml(dayId: string): Html {
  const ticks = ticksNow();
  const listed = _vqBank.filter(({ key }) => ticks[key]).length;
  const left = Object.keys(ticks).length - listed;
  const own = _sdRec?.questions?.length ? 'This day asks its own' : 'This day asks what new days do';
  return html`<p class="sd-line sd-sum">${own}: ${listed} of ${_vqBank.length}${left > 0 && `, and ${left} no longer on your list`}</p>
    ${_vqBank.map((question, at) => questionRow(dayId, question, at, ticks[question.key] === true))}
    ${form?.key === '' && formHtml(dayId, form)}
    <div class="card-foot">${button({ label: 'Add a question', icon: 'plus', small: true, press: call('_vqForm', dayId, '') })}<span class="grow"></span>
      ${button({ label: 'Ask these on new days', small: true, press: call('_vqMakeDefault', dayId) })}</div>`;
}

export function _vqRepaint(dayId: string): void {
  drawInto('vqList', questionsHtml(dayId));
}
