import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { text } from '#book/records/shared/first-text.ts';
import { ownNames } from '#team/dashboard/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import type { OwnDeal } from './door.ts';
import { lightDeals } from './light-deals.ts';

/**
 * Tells the user's own deals: those that name them as the owner, and those without an owner that were made on a computer of
 * theirs. Where all name
 * one and the same person, that is the user by another name.
 */
export async function ownDeals({ store, use }: App): Promise<OwnDeal> {
  const names = new Set(use(ownNames)());
  const others = new Set<string>();
  const installs = use(teammates).ownInstalls();
  const isMadeByUser = (install: unknown): boolean => !install || installs.has(text(install));
  await eachInSteps(await lightDeals(store), ({ owner, syncedFromInstall }) => {
    const named = text(owner).toLowerCase();
    if (named && isMadeByUser(syncedFromInstall)) others.add(named);
    // A second owner settles it.
    return others.size < 2;
  });
  const isAlone = others.size < 2;
  return ({ owner, syncedFromInstall }) =>
    names.has(text(owner).toLowerCase()) || (isMadeByUser(syncedFromInstall) && (isAlone || !text(owner)));
}
