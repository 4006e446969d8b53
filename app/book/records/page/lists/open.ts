import { call } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { empty, tryAgain } from '#core/page/kit.ts';
import { listLabel } from '../types.ts';
import { addCompanies, loadContacts } from './companies.ts';
import { addContacts, fetchAllContacts, loadAllContacts } from './contacts.ts';
import { addCustom, openCustom } from './custom.ts';
import { takeDroppedFiles } from './drop-file.ts';
import { listHead } from './head.ts';
import { hasList, listOf, loadList, meetNewFilters } from './list.ts';
import { addOpportunities, loadOpportunities } from './opportunities.ts';

interface Way {
  add(): void;
  load(): Promise<void>;
  /** In place of `load` where the user comes back to a list that otherwise starts afresh. */
  resume?(): Promise<void>;
}
const ways: { readonly [type: string]: Way } = {
  company: { add: addCompanies, load: loadContacts },
  contact: { add: addContacts, load: loadAllContacts, resume: fetchAllContacts },
  opportunity: { add: addOpportunities, load: loadOpportunities },
};

function wayFor(type: string): Way {
  const own = Object.hasOwn(ways, type) ? ways[type] : undefined;
  return own ?? { add: () => addCustom(type), load: () => openCustom(type) };
}

const lastKey = 'zv_last_list';

/** Reads the list that was open last before anybody asks for it, so that it is there at once. */
export function readLastList(): void {
  const type = kept(lastKey);
  if (!type || hasList(type)) return;
  wayFor(type).add();
  void loadList(type).catch((error: unknown) => console.warn(`[records] ${type}:`, error));
}

/** Shows the list of a record type in its page, as it was left. */
export async function openListPage(place: HTMLElement, type: string, isReturn = false): Promise<void> {
  const { add, load, resume = load } = wayFor(type);
  if (!hasList(type)) add();
  keep(lastKey, type);
  const { containerId } = listOf(type);
  if (!document.getElementById(containerId)) {
    place.innerHTML = listHead(type, listLabel(type), containerId).text;
    takeDroppedFiles(document.getElementById(containerId) ?? place, type);
  }
  meetNewFilters(type);
  try {
    await (isReturn ? resume() : load());
    // The record that had the focus is gone from view.
    const grid = document.getElementById(containerId)?.querySelector<HTMLElement>('[role=grid]');
    if (isReturn && document.activeElement === document.body) grid?.focus({ preventScroll: true });
  } catch (error) {
    console.error(`[records] ${type}:`, error);
    const container = document.getElementById(containerId);
    const again = tryAgain(call('_etOpenAgain', type));
    if (container) container.innerHTML = empty({ text: 'Error loading', action: again, alert: true }).text;
  }
}
