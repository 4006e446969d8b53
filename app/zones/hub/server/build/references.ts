import { createHash, randomBytes } from 'node:crypto';
import type { Viewer, Viewers } from '../../shared/payload.ts';

const plain = (text = ''): string => text.trim().toLowerCase();

/**
 * A reader keeps their reference from publish to publish. A new one's is random; in a preview, which stores nothing, it is
 * one that stays the same from edit to edit.
 */
export function referenced(people: Viewer[], known: Viewers, isPreview = false): Viewers {
  const viewers = new Map<string, Viewer>();
  const free = (matches: (viewer: Viewer) => unknown): string | undefined =>
    Object.keys(known).find((ref) => !viewers.has(ref) && matches(known[ref]!));
  for (const person of people) {
    const email = plain(person.email);
    if ([...viewers.values()].some(({ id }) => id === person.id)) continue;
    const kept =
      free(({ id }) => id === person.id) ??
      free((viewer) => email && plain(viewer.email) === email && !people.some(({ id }) => id === viewer.id));
    viewers.set(
      kept ??
        (isPreview
          ? `preview-${createHash('sha256')
              .update(person.id ?? '')
              .digest('hex')
              .slice(0, 12)}`
          : randomBytes(12).toString('hex')),
      person,
    );
  }
  return Object.fromEntries(viewers);
}
