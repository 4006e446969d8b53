import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { accountTypes, recordSearch } from '#book/search/shared/record-search.ts';
import { stateCode } from '#insight/maps/shared/us-states.ts';
import { lookupIn, type Lookup } from '../../shared/requests.ts';
import { _dashHistory } from '../thread/messages.ts';
import { _dashRenderSearchHits, mostHits } from './answer.ts';

/** The chat's own words, which are no Markdown. */
function say(text: string): void {
  on._dashAddMsg('ai', html`${text}`);
}

function sayAndRemember(text: string): void {
  say(text);
  _dashHistory.push({ role: 'assistant', content: text });
}

/** The record that a new contact goes on, or the sentence that says why there is none. */
async function targetOf(atCo: string, name: string, who: string): Promise<{ type: string; id: string; name?: string } | string> {
  if (!atCo) {
    const stop = on._navCur;
    if (stop?.kind === 'entity' && stop.type && stop.id) return { type: stop.type, id: stop.id };
    return `Which account should ${who} go on? Open the account first, or say "add contact ${who} at <company>".`;
  }
  const found = await ask(recordSearch, { q: atCo, type: accountTypes });
  if (!found.ok) return `Could not look up "${atCo}" just now — nothing was created.`;
  const { company: companies, partner: partners = [] } = Object.groupBy(found.results, ({ entityType }) => entityType);
  const [company, other] = companies ?? partners;
  if (!company) return `No account called "${atCo}" here. Nothing was created.`;
  if (other) return `More than one account matches "${atCo}" — open the one you mean and say "add contact ${name || who}" again.`;
  return { type: company.entityType, id: company.id, name: company.name || atCo };
}

/** Fills the Add contact form of an account. The form saves; the chat never does. */
export async function _dashLocalAddContact(first: string, last: string, email: string, atCo: string): Promise<void> {
  const name = `${first} ${last}`.trim();
  const who = name || email;
  const target = await targetOf(atCo, name, who);
  if (typeof target === 'string') return say(target);
  // The form takes the account's name from its page.
  if (atCo) await on._openEntityPage(target.type, target.id);
  await on._entityAddContact(target.type, target.id);

  const fields = Object.entries({ ecFirst: first, ecLast: last, ecEmail: email }).map(([id, text]) => {
    const input = document.querySelector<HTMLInputElement>(`#${id}`);
    if (input && text) input.value = text;
    return input;
  });
  const focused = fields[email && !first ? 2 : 0];
  if (!focused) return;
  focused.focus();
  focused.select();
  const details = phrase(' (', email !== who && email, ')') + phrase(' on ', target.name);
  sayAndRemember(`Opened the Add contact form for ${who}${details} — check it and hit Add. Nothing is saved until you do.`);
}

function pickState(value: string): boolean {
  const code = stateCode(value);
  const select = document.querySelector<HTMLSelectElement>('#allContactsStateFilter, #contactStateFilter');
  const option = code && [...(select?.options ?? [])].find((one) => stateCode(one.value) === code);
  if (!select || !option) return false;
  select.value = option.value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
  return true;
}

const lists: { readonly [type: string]: readonly [panel: string, search: string] } = {
  contact: ['allcontacts', '#allContactsSearch'],
  lead: ['allcontacts', '#allContactsSearch'],
  company: ['companies', '#companySearch'],
  opportunity: ['opportunities', '#oppListSearch'],
};

/** Narrows the list of a type, which must be showing, by a text: as if it were typed into the search above it. */
export function _nlApplyPanelFilter(entityType: string, filterValue: string): void {
  const [, box] = lists[entityType] ?? [];
  if (!filterValue || !box || (entityType === 'contact' && pickState(filterValue))) return;
  const search = document.querySelector<HTMLInputElement>(box);
  if (!search) return;
  search.value = filterValue;
  search.dispatchEvent(new Event('input', { bubbles: true }));
}

/** What the book says to a lookup, and how the assistant is told of it later. */
export interface LookedUp {
  shown: Html;
  content: string;
}

/** The lists know people by name, employer and state, and the rest by name; any other wish is the assistant's. */
async function showList(words: string, { type, by }: NonNullable<Lookup['list']>): Promise<LookedUp | undefined> {
  const isPeople = type === 'contact' || type === 'lead';
  const canNarrow = by === 'name' || (by === 'employer' ? isPeople : type === 'contact' && stateCode(words));
  // A window that is the chat alone has no room for a list.
  if (!canNarrow || on.__zvDockOnly) return undefined;
  const [panel] = lists[type] ?? [];
  if (panel) await on.goPanel(panel);
  _nlApplyPanelFilter(type, words);
  const content = `The list is narrowed to "${words}".`;
  return { shown: html`${content}`, content };
}

/** Answers from the book alone; nothing when it has no answer. */
export async function lookUp(text: string): Promise<LookedUp | undefined> {
  const { words, list } = lookupIn(text);
  if (list) return showList(words, list);
  const found = await ask(recordSearch, { q: words });
  if (!found.ok || !found.results.length) return undefined;
  const { results } = found;
  const head = `${results.length > mostHits ? `The ${mostHits} best matches` : counted(results.length, 'match', 'matches')} for "${words}"`;
  const names = results.slice(0, mostHits).map(({ entityType, name, id }) => `${entityType} ${name} (id ${id})`);
  return { shown: html`${head}${_dashRenderSearchHits(results)}`, content: `${head}: ${names.join('; ')}` };
}
