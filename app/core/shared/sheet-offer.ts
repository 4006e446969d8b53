import { counted } from './counted.ts';

/** A spreadsheet that looks like a list of companies or people. */
export interface SheetOffer {
  id: string;
  name: string;
  kind: 'companies' | 'people' | 'both';
  companies: number;
  people: number;
  newCompanies: number;
  newPeople: number;
  /** A few names from the sheet. */
  sample?: string[];
}

export function whatItHolds({ kind, companies, people }: SheetOffer): string {
  const accounts = counted(companies, 'company', 'companies');
  if (kind === 'both') return `${people} people at ${accounts}`;
  return kind === 'people' ? counted(people, 'person', 'people') : accounts;
}

export function whatIsNew({ newPeople, newCompanies }: SheetOffer): string {
  const parts = [newPeople && `${newPeople} new people`, newCompanies && `${newCompanies} new companies`].filter(Boolean);
  return parts.join(', ') || 'all already in zovira';
}
