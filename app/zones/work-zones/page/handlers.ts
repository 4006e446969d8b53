// The ways into the screens of Work Zones; the rest comes with the first of them.
import { loader, on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';

export { _zvAzTab } from './files/account-tab.ts';

const screens = loader(() => import('./screens.ts'));

/** Opens the page of one Work Zone, read anew. */
export async function _wzOpen(id: string): Promise<void> {
  const from = shownPanel();
  on._navTrack({ kind: 'panel', panel: 'work-zone' });
  await (await screens()).open(id, from);
}

/** Walks through making a page for one person; with an address, for that one. */
export async function _wzWizard(email: string = ''): Promise<void> {
  await (await screens()).openWalk(email);
}

/** Shares the account of a record with teammates, each on their own page. */
export async function _tzOpen(entityId: string, entityType: string = 'company'): Promise<void> {
  await (await screens()).openSheet(entityId, entityType);
}

/** Fills the Zones tab of an account's page. */
export async function _zvAzFill(place: HTMLElement): Promise<void> {
  await (await screens()).drawAccountZones(place);
}
