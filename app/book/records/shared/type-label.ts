import { capital } from '#core/shared/capital.ts';
import type { TypeDefinition } from './type-definition.ts';
import { _ET_PRESETS } from './type-presets.ts';

const builtIn: { readonly [type: string]: readonly [singular: string, plural: string] } = {
  company: ['Company', 'Companies'],
  opportunity: ['Opportunity', 'Opportunities'],
  activity: ['Activity', 'Activities'],
  marketing_event: ['Event', 'Events'],
  email_send: ['Email', 'Emails'],
  prospect_room: ['Zone', 'Zones'],
  shared_room: ['Shared account', 'Shared accounts'],
};

/** What one record of a type is called. */
export function singularLabel(type: string, definition?: TypeDefinition): string {
  return givenName(type, definition?.labelSingular, definition?.label, definition?.labelPlural) ?? ownLabel(type, 0);
}

/** What a grid of the type is headed with. */
export function pluralLabel(type: string, definition?: TypeDefinition): string {
  const { label, labelPlural, labelSingular } = definition ?? {};
  // Whoever types "machines" gets the same for a key, and "machine" for one of them.
  if (label === type && givenName(type, labelSingular)) return capital(label);
  return givenName(type, label, labelPlural, labelSingular) ?? ownLabel(type, 1);
}

const ownWords = new Set([
  ...Object.values(builtIn).flat(),
  ..._ET_PRESETS.flatMap(({ label, labelSingular }) => [label, labelSingular]),
  'Lead',
  'Leads',
  'Contact',
  'Contacts',
  'Product',
  'Products',
]);

/** A label within a sentence: what the user named stays as they wrote it, for German nouns are written large, and so do "Rudi Zadu" and "ATM". */
export function inSentence(label: string, definition?: TypeDefinition): string {
  const isUsers = definition !== undefined && !definition.vertical && !ownWords.has(label);
  return isUsers || /\p{Lu}/u.test(label.slice(1)) ? label : label.toLowerCase();
}
export const singularInSentence = (type: string, definition?: TypeDefinition): string =>
  inSentence(singularLabel(type, definition), definition);
export const pluralInSentence = (type: string, definition?: TypeDefinition): string =>
  inSentence(pluralLabel(type, definition), definition);

/** A definition that nobody named carries the type's key. */
function givenName(type: string, ...labels: (string | undefined)[]): string | undefined {
  return labels.find((label) => label && label !== type);
}

function ownLabel(type: string, form: 0 | 1): string {
  if (Object.hasOwn(builtIn, type)) return builtIn[type]![form];
  const words = type.replaceAll('_', ' ');
  return capital(words) + (form ? 's' : '');
}
