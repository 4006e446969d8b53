/** A company's star. The inbox's favourites keep the same list of names. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';

const others = (names: readonly string[], name: string): string[] => names.filter((one) => comparable(one) !== comparable(name));
/** As the page shows it: another window may have changed that since. */
function hasStar(name: string): boolean {
  const names = on._zvCfgCache?.starredCompanies ?? [];
  return others(names, name).length < names.length;
}

export function starButton(name: string): Html {
  if (!on._zvCfgCache) void on._zvCfgEnsure?.().then(() => on._zvCfgCache && updateStarButton());
  const isStarred = hasStar(name);
  const title = isStarred ? 'Unstar this company' : 'Star this company';
  const own = {
    type: 'button',
    id: 'companyStarBtn',
    class: isStarred ? 'btn icon starred' : 'btn icon',
    title,
    'aria-label': title,
    onclick: call('toggleCompanyStar'),
  };
  return html`<button${attributes(own)}>${isStarred ? '★' : '☆'}</button>`;
}

export function updateStarButton(): void {
  const star = document.getElementById('companyStarBtn');
  const hadFocus = star === document.activeElement;
  if (star && on.currentCompany) star.outerHTML = starButton(firstText(on.currentCompany, 'name')).text;
  if (hadFocus) document.getElementById('companyStarBtn')?.focus();
}

/** The list is read first: it holds the stars of every other company. */
export async function toggleCompanyStar(): Promise<void> {
  const name = firstText(on.currentCompany ?? {}, 'name');
  if (!name) return;
  const isStarred = hasStar(name);
  const config = await ask(readConfig, {});
  const names = 'ok' in config ? [] : (config.starredCompanies ?? []);
  const starredCompanies = isStarred ? others(names, name) : [...others(names, name), name];
  const answer = 'ok' in config ? config : await ask(writeConfig, { starredCompanies });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The star was not saved', msg: answer.error });
  Object.assign((await on._zvCfgEnsure()) ?? {}, { starredCompanies });
  updateStarButton();
}
