/** Features that know of changes meant for another record, such as the day of the next event, typed into the last one. */
export type Target = { id: string } | { error: string };
type Redirect = (type: string, id: string, changes: object) => Promise<Target | undefined>;

const redirects: Redirect[] = [];

export function redirectChanges(redirect: Redirect): void {
  redirects.push(redirect);
}

/** The record that changes are for, to be awaited before they are saved: mostly the one on which they were typed. */
export async function meantFor(type: string, id: string, changes: object): Promise<Target> {
  for (const redirect of redirects) {
    const other = await redirect(type, id, changes);
    if (other) return other;
  }
  return { id };
}
