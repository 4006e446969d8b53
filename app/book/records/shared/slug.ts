import { isTableName } from '#core/shared/records.ts';

/** Makes the key of a record type of what a person calls it. */
export function _ceSlug(label: unknown): string {
  const words = String(label ?? '')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '_')
    .replace(/^_|_$/g, '');
  if (!words) return `entity_${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  return isTableName(words) ? words : `e_${words}`;
}
