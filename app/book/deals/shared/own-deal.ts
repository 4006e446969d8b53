import { text } from '#book/records/shared/first-text.ts';

/** Whether the user answers for a deal: as the owner that it names, by one of their names in lower case, else as whoever made it. */
export function isOwnDeal(
  { owner, syncedFromInstall }: { owner?: unknown; syncedFromInstall?: unknown },
  names: readonly string[],
): boolean {
  const named = text(owner).toLowerCase();
  return named ? names.includes(named) : !syncedFromInstall;
}
