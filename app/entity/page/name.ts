import { firstText, type Fields } from '#records/shared/first-text.ts';

/** What a record is called: its name, else a person's two names, else its id. */
export function nameOf(record: Fields, id: string): string {
  return firstText(record, 'name', 'companyName', 'title') || `${firstText(record, 'firstName')} ${firstText(record, 'lastName')}`.trim() || id;
}
