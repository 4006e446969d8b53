import type { Headings } from '#book/imports/shared/column-names.ts';

const rider = String.raw`(?:rider|athlete|player|member|child|student|participant)(?:['’]?s)?`;
const parent = String.raw`(?:(?:parent|guardian|mother|father|mom|dad)s?(?: ?(?:/|or|and) ?guardians?)?)(?:['’]s)?(?: ?1)?`;
const heading = (words: string): RegExp => new RegExp(`^(?:${words})$`, 'i');

/** On a roster without the parents' own columns, the plain address is that of whoever is written to. */
export const vagueRosterHeadings: Headings = [['contact', heading('e-?mail(?: address)?')]];

/** What clubs call the columns of their rosters, of the payments that a treasurer kept, and of their other lists. */
export const clubHeadings: { readonly [type: string]: Headings } = {
  club_member: [
    ['name', heading(`${rider}(?: (?:full )?name)?|full name`)],
    ['contact', heading(`${parent}(?: (?:full )?name| e-?mail(?: address)?)?`)],
    ['emergencyPhone', heading(`(?:${parent}|emergency(?: contact)?)(?: ?(?:phone|mobile|cell)(?: number)?| number)`)],
    ['birthYear', heading('year of birth|yob')],
    ['group', heading('team|squad|practice group')],
    ['medicalNotes', heading('allerg(?:y|ies)|medical(?: (?:notes?|conditions?|info(?:rmation)?))?')],
  ],
  dues_payment: [
    ['paidDate', heading('(?:(?:payment|paid|transaction|deposit) )?date(?: paid)?|paid(?: on)?')],
    ['member', heading(`(?:paid )?for|${rider}(?: (?:full )?name)?`)],
    ['amount', heading('(?:(?:dues|total) )?amount(?: paid)?|dues(?: paid)?|total')],
    ['paymentNote', heading('notes?|memo|description')],
    ['method', heading('(?:payment )?method|paid by|paid via')],
  ],
  club_season: [
    ['startDate', heading('starts?|begins?|from')],
    ['endDate', heading('ends?|until|to')],
    ['duesAmount', heading('dues|fee|amount')],
  ],
  race: [
    ['raceDate', heading('date|day|when')],
    ['location', heading('where|venue|place')],
    ['registrationDeadline', heading('(?:entry |registration )?deadline|register by|closes')],
    ['entryFee', heading('(?:race )?fee|cost|price')],
    ['registrationUrl', heading('(?:registration|sign-?up|race)? ?(?:link|url|website|page)')],
  ],
};
