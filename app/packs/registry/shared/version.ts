/** The numbers of a version, whatever parts them; nothing where it has none. */
export function parts(version: unknown): number[] | undefined {
  const found = String(version ?? '').match(/[0-9]+/g);
  return found ? found.map(Number) : undefined;
}

/** The order of two versions: a missing number counts as 0, and a version without any comes first. */
export function cmp(a: unknown, b: unknown): -1 | 0 | 1 {
  const [first, second] = [parts(a), parts(b)];
  if (!first || !second) return first ? 1 : second ? -1 : 0;
  for (let at = 0; at < Math.max(first.length, second.length); at += 1) {
    const by = (first[at] ?? 0) - (second[at] ?? 0);
    if (by) return by > 0 ? 1 : -1;
  }
  return 0;
}

/** Whether a pack may stand in for the one that this app brings. */
export function newerThanApp(packVersion: unknown, appVersion: unknown): boolean {
  if (!parts(packVersion)) return false;
  return !parts(appVersion) || cmp(packVersion, appVersion) > 0;
}
