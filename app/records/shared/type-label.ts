import type { TypeDefinition } from './type-definition.ts';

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
  return definition?.labelSingular || definition?.label || definition?.labelPlural || ownLabel(type, 0);
}

/** What a grid of the type is headed with. */
export function pluralLabel(type: string, definition?: TypeDefinition): string {
  return definition?.label || definition?.labelPlural || definition?.labelSingular || ownLabel(type, 1);
}

function ownLabel(type: string, form: 0 | 1): string {
  if (Object.hasOwn(builtIn, type)) return builtIn[type]![form];
  const words = type.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1) + (form ? 's' : '');
}
