/** A bucket's star. A company's is shared, by its name, with the star of its own page. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { unmatchedKey } from '../../shared/bucket.ts';
import { inbox } from '../state.ts';

const favouritesKey = 'zovira_inbox_favs';

/** A list that this browser keeps; empty when it can't be read. */
export function keptList(key: string): unknown[] {
  try {
    const list: unknown = JSON.parse(kept(key) ?? '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

export function _inboxFavs(): string[] {
  return keptList(favouritesKey).map(String);
}

export function _inboxStarredNames(): Record<string, 1> {
  return Object.fromEntries((inbox._zvCfgCache?.starredCompanies ?? []).map((name) => [name.toLowerCase(), 1]));
}

export async function _inboxToggleFav(key: string, press: Event | null, name: string): Promise<void> {
  press?.stopPropagation();
  const favourites = _inboxFavs();
  const wasFavourite = favourites.includes(key) || Object.hasOwn(_inboxStarredNames(), name.toLowerCase());
  const isCompany = name !== '' && key !== unmatchedKey;
  const others = favourites.filter((one) => one !== key);
  // A company's star is its shared one alone: kept here too, it would outlive its removal on the company's own page.
  keep(favouritesKey, JSON.stringify(wasFavourite || isCompany ? others : [...others, key]));
  const changed = ({ starredCompanies = [] }: Config): string[] => {
    const others = starredCompanies.filter((one) => one.toLowerCase() !== name.toLowerCase());
    return wasFavourite ? others : [...others, name];
  };
  if (isCompany && inbox._zvCfgCache) inbox._zvCfgCache.starredCompanies = changed(inbox._zvCfgCache);
  on._inboxRender();
  if (!isCompany) return;
  // The list is read first: it holds the stars of every other company, and other windows give some too.
  const stored = await ask(readConfig, {});
  const answer = 'ok' in stored ? stored : await ask(writeConfig, { starredCompanies: changed(stored) });
  if (!answer.ok) showToast({ kind: 'error', title: 'The star was not saved', msg: answer.error });
}
