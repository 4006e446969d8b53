import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { text } from '#book/records/shared/first-text.ts';
import { ownNames } from '#team/dashboard/server/door.ts';
import type { OwnDeal } from './door.ts';
import { lightDeals } from './light-deals.ts';

/**
 * Tells the user's own deals: those that name them as the owner, and those without an owner that were made here. Where all name
 * one and the same person, that is the user by another name.
 */
export async function ownDeals({ store, use }: App): Promise<OwnDeal> {
  const names = new Set(use(ownNames)());
  const others = new Set<string>();
  await eachInSteps(await lightDeals(store), ({ owner, syncedFromInstall }) => {
    const named = text(owner).toLowerCase();
    if (named && !syncedFromInstall) others.add(named);
    // A second owner settles it.
    return others.size < 2;
  });
  const isAlone = others.size < 2;
  return ({ owner, syncedFromInstall }) => names.has(text(owner).toLowerCase()) || (!syncedFromInstall && (isAlone || !text(owner)));
}
