import { FM_PROTECTED, STAMPS } from '#book/records/shared/columns.ts';

/** What neither a model nor a paired device may write. */
export const AI_PROTECTED_FIELDS: ReadonlySet<string> = new Set([
  ...FM_PROTECTED,
  ...STAMPS,
  ...'contactId installId ownerInstallId stageHistory sharedRoomIds sharedToRoom'.split(' '),
]);
const inLowerCase = new Set([...AI_PROTECTED_FIELDS].map((field) => field.toLowerCase()));

/** Routes find a field whatever its capitals; and what begins with an underscore is the app's own. */
export function isAiProtected(field: string): boolean {
  return field.startsWith('_') || inLowerCase.has(field.toLowerCase());
}
