/** The one modal in which a company, a contact, a lead or a deal is begun. Each of them brings its own form. */
import { comparableName } from '../../shared/comparable.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, row } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { madeIn } from '../../shared/own-life.ts';
import { type Repeated, type Saved, saveRecord } from '../../shared/record-routes.ts';
import { displayName } from '../../shared/record-name.ts';
import { type RefHit, refSearch } from '../../shared/ref-routes.ts';
import { likelyScore, preCheck } from '../../shared/review-routes.ts';
import { loadList } from './list.ts';

export interface NewForm {
  kind: 'company' | 'contact' | 'lead' | 'opportunity';
  subtitle: string;
  fields: Html;
  /** Gives what is to happen once the modal has closed, or why nothing was saved. */
  save(): Promise<(() => unknown) | string | Refused | Repeated>;
}

/** A new record that looks like one on file, and is saved only if the user says so. */
interface Likely extends Repeated {
  isLikely: true;
}

interface Open {
  form: NewForm;
  dialog: HTMLDialogElement;
  isSaving: boolean;
  isSure: boolean;
  /** The form itself refused what was typed, so a link that is found then may be what it lacked. */
  isIncomplete: boolean;
}
let open: Open | undefined;

export function closeNewEntityModal(): void {
  open?.dialog.close();
  open = undefined;
}

/** The arrows lead from a field into its suggestions, and back. */
function walkPicks(press: KeyboardEvent): void {
  const from = press.target as HTMLElement;
  const picker = from.closest('.new-picker');
  const step = press.key === 'ArrowDown' ? 1 : press.key === 'ArrowUp' ? -1 : 0;
  if (!picker || !step) return;
  press.preventDefault();
  const stops = [...picker.querySelectorAll<HTMLElement>('input, .new-picks:not([hidden]) button')];
  stops[stops.indexOf(from) + step]?.focus();
}

export function _newEntityOpen(form: NewForm): void {
  closeNewEntityModal();
  const dialog = openDialog({
    id: 'newEntityModal',
    titleId: 'newEntityTitle',
    title: `New ${capital(form.kind)}`,
    width: 560,
    body: html`<p class="muted" id="newEntitySubtitle">${form.subtitle}</p>
      <div class="form wide new-record" id="new${capital(form.kind)}Fields">${form.fields}</div><p class="late" id="newEntityError" role="alert" hidden></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Create', kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  open = { form, dialog, isSaving: false, isSure: false, isIncomplete: false };
  const inputs = [...dialog.querySelectorAll<HTMLInputElement>('input:not([type=checkbox]), textarea')];
  let isTyped = false;
  dialog.addEventListener('input', () => {
    isTyped = inputs.some(({ value, defaultValue }) => value !== defaultValue);
    show('newEntityError', false);
  });
  keepsTyped(dialog, () => isTyped);
  dialog.addEventListener('keydown', walkPicks);
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    void saveNewEntity();
  });
  inputs[0]?.focus();
}

/** What was typed stays until it is saved. A record that is on file already can be opened in place of a second one. */
export async function saveNewEntity(): Promise<void> {
  const asked = open;
  if (!asked?.dialog.open || asked.isSaving) return;
  asked.isSaving = true;
  const rest = atWork(asked.dialog.querySelector<HTMLButtonElement>('button[type=submit]'), 'Creating…');
  const outcome = await asked.form.save().finally(() => {
    asked.isSaving = false;
    rest();
  });
  if (typeof outcome === 'function') {
    asked.dialog.close();
    return void (await outcome());
  }
  asked.isIncomplete = typeof outcome === 'string';
  const known = typeof outcome === 'object' && 'dupe' in outcome && outcome.dupe.id;
  const way = known && button({ label: 'Open it', small: true, press: call('_newEntityOpenKnown', asked.form.kind, known) });
  const anyway =
    typeof outcome === 'object' &&
    'isLikely' in outcome &&
    button({ label: 'Save anyway', small: true, press: call('_newEntitySaveAnyway') });
  const line = asked.dialog.querySelector('#newEntityError');
  if (line) line.innerHTML = html`${typeof outcome === 'string' ? outcome : outcome.error} ${way} ${anyway}`.text;
  show('newEntityError', true);
}

export async function _newEntitySaveAnyway(): Promise<void> {
  const asked = open;
  if (!asked) return;
  asked.isSure = true;
  await saveNewEntity().finally(() => (asked.isSure = false));
}

export async function _newEntityOpenKnown(type: string, id: string): Promise<void> {
  closeNewEntityModal();
  await on._openEntityPage(type, id);
}

/** A field that names another record, with its list of suggestions and its hint: `{name}Dropdown` and `{name}Hint`. */
export function _newEntityPicker(label: string, id: string, name: string, input: Call): Html {
  return html`<div class="new-picker">${field({ label, over: true, input, more: { id, autocomplete: 'off' } })}
    <div${attributes({ id: `${name}Dropdown`, class: 'new-picks', hidden: true })}></div><p class="hint"><span id="${name}Hint" role="status"></span></p></div>`;
}

export function _newEntitySuggest(
  name: string,
  hint: string,
  picks: readonly { title: string; detail?: string; press: Call }[] = [],
): void {
  const list = document.getElementById(`${name}Dropdown`);
  if (list) list.innerHTML = html`${picks.map((pick) => row(pick))}`.text;
  show(`${name}Dropdown`, picks.length > 0);
  const isLinked = hint.startsWith('✓');
  say(`${name}Hint`, hint, isLinked ? 'ok' : 'muted');
  if (isLinked && open?.isIncomplete) show('newEntityError', false);
}

/** The accounts whose name or website answers to what was typed, and the one that has this name, with or without its "GmbH". */
export async function _newEntityAccounts(words: string, types = 'company'): Promise<{ matches: RefHit[]; exact: RefHit | undefined }> {
  const answer = words.length > 1 ? await ask(refSearch, { types, q: words }) : undefined;
  const found = answer?.ok ? answer.results : [];
  const named = (alike: (name: string) => string): RefHit | undefined => found.find(({ name }) => alike(name) === alike(words));
  return { matches: found.slice(0, 8), exact: named(comparableName) ?? named(_coNameCanon) };
}

/** What can't be checked counts as new. */
async function likely(type: Table, record: Partial<AnyRecord>): Promise<Likely | undefined> {
  const answer = open?.isSure ? undefined : await ask(preCheck, { entityType: type, record });
  const found = answer?.ok ? answer.duplicates.filter(({ score }) => score >= likelyScore) : [];
  const names = found.map((one) => displayName(type, one.record) || one.name);
  const [first] = found;
  return first && { ok: false, isLikely: true, error: `On file already? ${names.join(', ')}.`, dupe: { id: first.id, name: names[0]! } };
}

/** Saves a new record with what is filled in of its fields, by the ids of their inputs; a note goes onto its timeline. */
export async function _newEntitySave(
  type: Table,
  inputs: { [field: string]: string },
  more: object = {},
  noteInput = '',
): Promise<Saved | Refused | Repeated | Likely> {
  const filled = Object.entries(inputs).flatMap(([key, id]) => (typed(id) ? [[key, typed(id)] as const] : []));
  const text = typed(noteInput);
  const record = { ...Object.fromEntries(filled), ...more, ...madeIn(on._zvUiMode(), type, more) };
  const repeated = await likely(type, record);
  if (repeated) return repeated;
  const answer = await ask(saveRecord, { type, record });
  if (!answer.ok) return answer;
  const noted = text ? await ask(saveRecord, { type: 'note', record: { entityType: type, entityId: answer.id, text } }) : answer;
  if (!noted.ok) showToast({ kind: 'error', title: 'The note was not saved', msg: `${noted.error} It said: ${text}` });
  await loadList(type);
  return answer;
}
