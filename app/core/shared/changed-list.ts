/** What somebody changed in a list since it was drawn, done to the list as it is stored: others may have added to it meanwhile. */
export function changedList<Entry>(stored: readonly Entry[], before: readonly Entry[], now: readonly Entry[]): Entry[] {
  const has = (list: readonly Entry[], entry: Entry): boolean => list.some((one) => JSON.stringify(one) === JSON.stringify(entry));
  const stays = now.filter((entry) => has(stored, entry) || !has(before, entry));
  return [...stays, ...stored.filter((entry) => !has(before, entry) && !has(now, entry))];
}
