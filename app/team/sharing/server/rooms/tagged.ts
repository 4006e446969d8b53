// Who is tagged in a note of a shared account. Everybody there has records of their own, so a tag travels under the id that its record came with.
import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { mentionsOf, type Mention, type Note } from '#book/notes/shared/note.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';

function tagsIn(given: unknown): Partial<Mention>[] {
  return mentionsOf({ mentions: Array.isArray(given) ? given.filter(Boolean) : [] });
}

export function taggedForAll({ nodes = [], copies = {} }: SharedRoom, given: unknown): Partial<Mention>[] {
  const cameAs = (id?: string): string | undefined => nodes.find((node) => id && copies[node.id ?? ''] === id)?.originRef?.id;
  return tagsIn(given).map((tag) => ({ ...tag, id: cameAs(tag.id) ?? tag.id }));
}

/** Under the ids of the user's own records; who is not on file here is named alone. */
export function taggedHere({ store }: App, { nodes = [], copies = {} }: SharedRoom, given: unknown): NonNullable<Note['mentions']> {
  return tagsIn(given).map(({ type = 'contact', id = '', label = '' }) => {
    const copy = copies[nodes.find(({ originRef }) => originRef?.id === id)?.id ?? ''];
    const own = isTableName(type) && [copy, id].find((known) => known && store.get(type, known));
    return own ? { type, id: own, label } : label;
  });
}
