import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { companyCore } from '../../shared/company-core.ts';
import { stackToEdit, techCategories, type TechStack } from '../../shared/tech-stack.ts';

function row(category = '', used = ''): Html {
  return html`<div data-tech-row="1" class="form">
    ${field({ label: 'Category', over: true, value: category, more: { list: 'techCategories' } })}
    ${field({ label: 'Uses', over: true, value: used })}
  </div>`;
}

/** A stack that is begun starts with the categories that most accounts have. */
export function techForm(record: Fields): Html {
  const known = Object.entries(stackToEdit(record));
  const rows = known.length
    ? [...known.map(([category, used]) => row(category, used)), row()]
    : techCategories.slice(0, 5).map((category) => row(category));
  return html`<datalist id="techCategories">${techCategories.map((category) => html`<option value="${category}"></option>`)}</datalist>
    <div id="techRows">${rows}</div>
    <div class="empty">${button({ label: 'Add a category', icon: 'plus', small: true, press: call('_techAddRow') })}<span class="grow"></span><span id="techSaveStatus" role="status" class="cut sm"></span></div>`;
}

export function _techAddRow(): void {
  const rows = document.getElementById('techRows');
  rows?.insertAdjacentHTML('beforeend', row().text);
  rows?.lastElementChild?.querySelector('input')?.focus();
}

/** A row counts once both of its fields are filled; of two for one category the later. */
function typedStack(): TechStack {
  const rows = [...document.querySelectorAll('#techRows [data-tech-row]')].map((one) =>
    [...one.querySelectorAll('input')].map(({ value }) => value.trim()),
  );
  return Object.fromEntries(rows.flatMap(([category, used]) => (category && used ? [[category, used]] : [])));
}

function say(text: string, failed = false): void {
  const line = document.getElementById('techSaveStatus');
  if (!line) return;
  line.textContent = text;
  line.className = failed ? 'late cut sm' : 'muted cut sm';
}

export async function _techSave(): Promise<void> {
  const state = on._entityDetailState;
  if (!state) return;
  say('Saving…');
  const answer = await ask(companyCore, { id: state.id, fields: { companyTechStack: typedStack() } });
  if (!answer.ok) return say(answer.error && answer.error !== noServer ? answer.error : 'Save failed', true);
  if (on._entityDetailState?.id !== state.id) return;
  if (answer.record) on._entityDetailState.record = { ...answer.record };
  on._cardEditShrink(['tech_stack']);
  await on._entityDetailRefresh();
}
