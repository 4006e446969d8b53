import type { TypeDefinition } from '#book/records/shared/type-definition.ts';

const _LIST_RE = /\blists?\b/i;

/** Whether the records of a type are lists: by its key in any way, by its label as a word. */
export function _listTypeIsListish(key: string, { label, labelPlural }: TypeDefinition): boolean {
  return /list/i.test(key) || _LIST_RE.test(label || labelPlural || '');
}

/** The type that new lists are written into, told from the others by its label, else by its key. */
export function listTypeAmong(types: readonly TypeDefinition[]): TypeDefinition | undefined {
  const plain = (text = ''): string => text.trim().toLowerCase();
  return (
    types.find(
      ({ label, labelPlural, labelSingular }) => ['lists', 'list'].includes(plain(label || labelPlural)) || plain(labelSingular) === 'list',
    ) ??
    types.find(({ label, labelSingular }) => _LIST_RE.test(label || labelSingular || '')) ??
    types.find(({ type }) => _LIST_RE.test(type.replace(/[_-]+/g, ' ')))
  );
}
