import type { Headings } from '#book/imports/shared/column-names.ts';

const rider = String.raw`(?:rider|athlete|player|member|child|student|participant)(?:['’]?s)?`;
const parent = String.raw`(?:(?:parent|guardian|mother|father|mom|dad)s?(?: ?(?:/|or|and) ?guardians?)?)(?:['’]s)?(?: ?1)?`;
const heading = (words: string): RegExp => new RegExp(`^(?:${words})$`, 'i');

/** What clubs call the columns of their rosters. */
export const rosterHeadings: Headings = [
  ['name', heading(`${rider}(?: (?:full )?name)?|full name`)],
  ['contact', heading(`${parent}(?: (?:full )?name| e-?mail(?: address)?)?`)],
  ['emergencyPhone', heading(`(?:${parent}|emergency(?: contact)?)(?: ?(?:phone|mobile|cell)(?: number)?| number)`)],
  ['birthYear', heading('year of birth|yob')],
  ['group', heading('team|squad|practice group')],
  ['medicalNotes', heading('allerg(?:y|ies)|medical(?: (?:notes?|conditions?|info(?:rmation)?))?')],
];

/** What treasurers call the columns of the payments that they kept in a list. */
export const paymentHeadings: Headings = [
  ['paidDate', heading('(?:(?:payment|paid|transaction|deposit) )?date(?: paid)?|paid(?: on)?')],
  ['member', heading(`(?:paid )?for|${rider}(?: (?:full )?name)?`)],
  ['amount', heading('(?:(?:dues|total) )?amount(?: paid)?|dues(?: paid)?|total')],
  ['paymentNote', heading('notes?|memo|description')],
  ['method', heading('(?:payment )?method|paid by|paid via')],
];
