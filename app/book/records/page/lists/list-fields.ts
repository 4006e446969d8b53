import { outreachFields } from '#book/contacts/shared/outreach-words.ts';

const contact = [
  'firstName',
  'lastName',
  'name',
  'email',
  'phone',
  'mobile',
  'company',
  'companyId',
  'partnerId',
  'jobTitle',
  'title',
  ...outreachFields,
  'personState',
];
const usual = ['name', 'title', 'firstName', 'lastName', 'email', 'company'];
const byType: { readonly [type: string]: readonly string[] } = {
  company: ['companyName', 'name', 'companyUrl', 'url', 'companyIndustry', 'companyLogoFrom', 'space', 'contactsCount'],
  contact,
  opportunity: ['name', 'company', 'companyId', 'partnerName', 'stage', 'stageEnteredAt', 'closedDay'],
  lead: [...usual, 'companyId', 'createdAt'],
  partner: ['name', 'companyName', 'companyLogoFrom'],
};

/** What a list needs of each record beside the columns that it shows: its name, its place, what other screens ask of its rows. */
export function listFields(type: string): readonly string[] {
  return byType[type] ?? usual;
}
