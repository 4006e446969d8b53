/** The fields that one company or contact hides: its details card shows all of them, and a press hides one or shows it again. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';

type Scope = 'company' | 'contact';
const cardOf = (scope: Scope): string => `${scope}_details`;
/** While the user chooses: what will be hidden. */
let chosen = new Set<string>();

/** Whether the card is there to choose from. */
export const _hideMode = (scope: Scope): boolean => on._cardEditing(cardOf(scope)) === 'hide';

function stored(): Set<string> {
  const hidden = on._entityDetailState?.record['hiddenFields'];
  return new Set(Array.isArray(hidden) ? hidden : []);
}

/** The fields that the open record leaves out; none while the user chooses among all. */
export function hiddenOnRecord(): ReadonlySet<string> {
  return _hideMode('company') || _hideMode('contact') ? new Set() : stored();
}

/** A field that the card shows in a way of its own, so that it can be hidden like the lines of the card. */
export function _hideField(scope: Scope, key: string, drawn: Html | ''): Html | '' {
  if (!drawn || on._cardFieldHidden(scope, key)) return '';
  return _hideMode(scope) ? html`<span data-hide-key="${key}">${drawn}</span>` : drawn;
}

export function _hideHint(scope: Scope): Html | '' {
  return _hideMode(scope) ? html`<p class="muted card-note">Press what to hide on this ${scope}.</p>` : '';
}

function makeSwitch(field: HTMLElement): void {
  const key = field.dataset['hideKey'] ?? field.dataset['fk'] ?? '';
  const show = (): void => {
    const isHidden = chosen.has(key);
    field.ariaChecked = String(!isHidden);
    field.title = isHidden ? 'Hidden — click to show' : 'Click to hide';
  };
  const press = (): void => {
    if (!chosen.delete(key)) chosen.add(key);
    show();
  };
  for (const part of field.children) part.toggleAttribute('inert', true);
  Object.assign(field, { role: 'checkbox', tabIndex: 0, ariaLabel: (field.querySelector('dt') ?? field).textContent, onclick: press });
  field.addEventListener('keydown', (typed) => {
    if (typed.key !== ' ' && typed.key !== 'Enter') return;
    typed.preventDefault();
    press();
  });
  show();
}

/** Makes a switch of each field on the card. */
export function _wireHide(scope: Scope): void {
  const body = document.querySelector(`.card.editing[data-edkey="${cardOf(scope)}"] > .card-body`);
  const lines = body?.querySelectorAll<HTMLElement>('[data-hide-key], :is(.facts, .blank-fields) > [data-fk]') ?? [];
  for (const line of lines) if (!line.closest('.kept-fields')) makeSwitch(line);
}

export function _resetHideUI(scope: Scope): void {
  on._cardEditShrink([cardOf(scope)]);
}

/** Begins the choice, or gives it up. */
export async function toggleHideFields(scope: Scope): Promise<void> {
  if (_hideMode(scope)) _resetHideUI(scope);
  else {
    chosen = stored();
    on._cardEditExpand([cardOf(scope)], 'hide');
  }
  await on._entityDetailRefresh();
  _wireHide(scope);
}

/** Gives the sentence that says why it failed. */
async function save(entityType: Scope, entityId: string, hidden: Iterable<string>): Promise<string | undefined> {
  const answer = await ask(saveFieldValue, { entityType, entityId, key: 'hiddenFields', value: [...hidden] });
  return answer.ok ? undefined : answer.error;
}

async function saveHiddenFieldsFor(scope: Scope): Promise<void> {
  const { id = '' } = on._entityDetailState ?? {};
  on._cardEditSay(cardOf(scope), 'Saving…');
  const failed = await save(scope, id, chosen);
  if (on._entityDetailState?.id !== id) return;
  if (failed) return on._cardEditSay(cardOf(scope), failed, true);
  _resetHideUI(scope);
  await on.loadEntity(scope, id);
}

export const saveHiddenFields = (): Promise<void> => saveHiddenFieldsFor('contact');
export const saveCompanyHiddenFields = (): Promise<void> => saveHiddenFieldsFor('company');

export async function unhideField(field: string): Promise<void> {
  const { type, id = '' } = on._entityDetailState ?? {};
  if (type !== 'company' && type !== 'contact') return;
  const failed = await save(
    type,
    id,
    [...stored()].filter((key) => key !== field),
  );
  if (failed) showToast({ kind: 'error', title: 'The hidden fields were not changed', msg: failed });
  else await on.loadEntity(type, id);
}
