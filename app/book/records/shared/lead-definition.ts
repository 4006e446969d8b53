import type { TypeDefinition } from './type-definition.ts';

/** What a lead is until the registry has a definition of its own; nobody can change it. */
export const leadDefinition: TypeDefinition & { matchKey: string; fields: string[]; system: true } = {
  type: 'lead',
  label: 'Leads',
  labelSingular: 'Lead',
  icon: 'users',
  matchKey: 'email',
  system: true,
  description: 'Unqualified prospects — convert to a contact when they qualify',
  fields: ['name', 'firstName', 'lastName', 'email', 'company', 'jobTitle', 'phone', 'source', 'owner', 'leadScore', 'converted'],
};
