import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, field, openDialog, row } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { accountTypes, recordSearch, type RecordQuery } from '../shared/record-search.ts';
import './pickers.css';

export interface Picked {
  id: string;
  name: string;
  sub?: string;
  email?: string;
}
export interface CompanyQuestion {
  title: string;
  /** The text that the search starts from. */
  guess?: string;
  /** Offers to create what was typed; the caller is given the name, and makes the company. */
  allowCreate?: boolean;
  /** Offers partners too. */
  partners?: boolean;
  /** Rows of the caller's own, which stand first. */
  extra?: Picked[];
}
export interface ContactQuestion {
  title: string;
  guess?: string;
  /** The account whose people stand first. */
  companyId?: string;
}
type Choice = Picked | { create: string };

function choiceRow(choice: Choice, at: number): Html {
  const words = 'create' in choice ? { title: `+ Create “${choice.create}”` } : { title: choice.name, detail: choice.sub ?? '' };
  return row({ ...words, more: { class: 'li can-press', role: 'option', id: `recordPick${at}`, 'data-at': at } });
}

function pick({ title, guess = '', allowCreate, extra = [] }: CompanyQuestion, query: RecordQuery): Promise<Choice | undefined> {
  const { promise, resolve } = Promise.withResolvers<Choice | undefined>();
  const more = {
    autofocus: true,
    placeholder: 'Search by name…',
    role: 'combobox',
    'aria-expanded': 'true',
    'aria-controls': 'recordPickList',
  };
  const dialog = openDialog({
    id: 'recordPick',
    title,
    width: 460,
    body: html`${field({ label: 'Search by name', bare: true, type: 'search', value: guess, more })}
      <div class="wide record-pick" id="recordPickList" role="listbox" aria-label="Found"></div>`,
    closed: () => resolve(undefined),
  });
  const input = dialog.querySelector('input')!;
  const list = dialog.querySelector<HTMLElement>('.record-pick')!;
  let choices: Choice[] = [];
  let marked = 0;

  function mark(at: number): void {
    marked = (at + choices.length) % choices.length || 0;
    for (const [place, option] of list.querySelectorAll('[role=option]').entries()) option.ariaSelected = String(place === marked);
    list.children[marked]?.scrollIntoView({ block: 'nearest' });
    if (choices.length) input.setAttribute('aria-activedescendant', `recordPick${marked}`);
    else input.removeAttribute('aria-activedescendant');
  }
  function choose(at: number): void {
    if (!choices[at]) return;
    resolve(choices[at]);
    dialog.close();
  }
  const finding = typedSearch(
    120,
    (q) => ask(recordSearch, { ...query, q }),
    (answer, text) => {
      const own = extra.filter(({ name }) => comparableName(name).includes(comparableName(text)));
      const found = [...own, ...(answer.ok ? answer.results : [])];
      const isNew = allowCreate && answer.ok && text && !found.some(({ name }) => comparableName(name) === comparableName(text));
      choices = isNew ? [...found, { create: text }] : found;
      const nothing = answer.ok ? (text.length < 2 ? 'Type at least two letters.' : 'Nothing by that name.') : answer.error;
      list.innerHTML = html`${choices.length ? choices.map(choiceRow) : empty({ text: nothing })}`.text;
      list.role = choices.length ? 'listbox' : 'status';
      mark(0);
    },
  );

  input.addEventListener('input', () => {
    // Enter must not take a row that answers an earlier text.
    choices = [];
    finding.search(input.value.trim());
  });
  input.addEventListener('keydown', (press) => {
    if (press.key === 'Enter') choose(marked);
    // Of a name that was typed, the browser's first Escape empties the line.
    else if (press.key === 'Escape' && input.value === guess) dialog.close();
    else if (press.key === 'ArrowDown' || press.key === 'ArrowUp') mark(marked + (press.key === 'ArrowDown' ? 1 : -1));
    else return;
    press.preventDefault();
  });
  list.addEventListener('click', ({ target }) => choose(Number((target as Element).closest<HTMLElement>('[data-at]')?.dataset['at'])));
  input.select();
  finding.search(guess.trim());
  return promise;
}

/** Asks for an account; nothing when the user closes the picker. */
export function _zvCompanyPick(question: CompanyQuestion): Promise<Choice | undefined> {
  return pick(question, { type: question.partners ? accountTypes : 'company' });
}

/** The company of an answer of the picker. A new one is made first; nothing where that fails, which is said. */
export async function companyOf(choice: Choice): Promise<Picked | undefined> {
  if (!('create' in choice)) return choice;
  const name = choice.create;
  const made = await ask(saveRecord, { type: 'company', record: { name, ...madeIn(on._zvUiMode(), 'company') } });
  if (made.ok) return { id: made.id, name };
  on.showToast({ kind: 'error', title: 'Could not create company', msg: made.error });
  return undefined;
}

/** Pages and mails write "Dr. Anna Huber, MBA" for whom contacts have without either. */
export function _zvContactPick({ companyId, guess = '', ...question }: ContactQuestion): Promise<Picked | undefined> {
  const name = withoutTitle(_personNameStrip(guess));
  return pick({ ...question, guess: name }, { type: 'contact', ...(companyId && { scope: `company:${companyId}` }) }) as Promise<
    Picked | undefined
  >;
}
