// Offers the people of the company's directory while an address is typed.
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import type { Refused } from '#core/shared/route.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { directory, orgRoster, refreshDirectory, type Directory } from '../shared/routes.ts';

/** Under this id stand the offers, and with `Note` behind it what is said of the directory. */
let list = '';

function show(answer: Directory | Refused): void {
  if (!answer.ok || !answer.on) return;
  const { rows, note, at, total } = answer;
  drawInto(
    list,
    html`${rows.map(({ email, name, title, department }) => html`<option value="${email}">${[name, title, department].filter(Boolean).join(' · ')}</option>`)}`,
  );
  drawInto(
    `${list}Note`,
    html`${note || `${total} people of your company’s directory, read ${nearDay(at)}.`} ${button({ label: 'Read it again', small: true, press: call('_orgDirectoryRefresh') })}`,
  );
}
const search = typedSearch(150, (q) => ask(directory, { q, limit: 12 }), show);

export function _orgDirectoryFind(text: string, listId: string): void {
  list = listId;
  search.search(text);
}
/** Offers the colleagues who have the app, before anything is typed. */
export async function _orgColleaguesInto(listId: string): Promise<void> {
  const answer = await ask(orgRoster, {});
  const colleagues = answer.ok ? answer.people.filter(({ hasInstance, isSelf, email }) => hasInstance && !isSelf && email) : [];
  drawInto(listId, html`${colleagues.map(({ email, name }) => html`<option value="${email}">${name}</option>`)}`);
}
export async function _orgDirectoryRefresh(): Promise<void> {
  show(await ask(refreshDirectory, {}));
}
