// What a note asks for: an action, and the deal that is to be made of it.
import { rawLines } from '#core/shared/raw-lines.ts';
import { magnitudesBehind, plainMagnitude, readAmount } from '#book/records/shared/field-format.ts';
import { extractDate, periodNamed } from './day.ts';

/** Whom a note is about, as far as its words tell; an empty name for nobody. */
export interface About {
  person: { name: string };
  company: { name: string };
}

const ahead = /\b(?:needs? to|follow[ -]?up|next steps?|schedule|send|call (?:them|him|her|back)|circle back)\b/i;

/** The line under which a note stands among activities: the clause that tells what is to come, else its beginning. */
export function activitySubject(text: string | null | undefined, { person, company }: About): string {
  const clauses = (text ?? '').split(/[.!?\r\n]/).map((clause) => clause.replace(/\s+/g, ' ').trim());
  const subject = (clauses.find((clause) => ahead.test(clause)) ?? clauses[0] ?? '').slice(0, 120);
  const name = person.name || company.name;
  return name ? `${subject} — ${name}` : subject;
}

const scales = `${plainMagnitude}|k|m|b`;
const scaled = `(${scales})`;
/** Also behind the sign of "250 T€". */
const wordEnds = String.raw`(?:\b|(?<=€))`;
const figure = String.raw`(\d{1,3}(?: \d{3})+(?!\d)|\d[\d,.]*)`;
/** Of "$1.5-2M" the first end, which is scaled as the second. */
const upTo = String.raw`(?:\s?(?:[-–]|to)\s?[$€£]?\d[\d,.]*(?=\s?(?:${scales})${wordEnds}))?`;
/** The price of one piece is no deal's worth. */
const ofOne = String.raw`(?![\d,.]*\d)(?!\s?(?:each\b|apiece\b|(?:per|a|\/)\s?(?:unit|piece|seat|user|item|hour)\b))`;
const money = new RegExp(String.raw`(?:[$€£]|\b(?:usd|eur|gbp))\s?${figure}${upTo}(?:\s?${scaled})?${wordEnds}${ofOne}`, 'i');
const moneyAfter = new RegExp(
  String.raw`(?<![\p{L}\d]|\d[., ])(\d{1,3}(?: \d{3})+|\d[\d,.]*)(?:\s?${scaled})?\s?(?:[€£]|(?:usd|eur|gbp|euros?|dollars)\b)${ofOne}`,
  'iu',
);
/** Thousands of people, or of anything else that is counted, are no sum. */
const counted = rawLines`
  (?!
    \s(?:
      users|people|employees|customers|visitors|followers|members|units|miles|km|run|race|brochures|flyers|copies|leads|records|
      contacts|e?mails
    )\b
  )
`;
const bare = new RegExp(String.raw`(?<![\p{L}\d]|\d[.,])${figure}\s?${scaled}${wordEnds}${counted}${ofOne}`, 'iu');

/** "Raised from 40k to 55k" names a sum that no longer holds. */
const former = /(?<=\b(?:rais|increas|reduc|lower|chang|cut|went|up|down)\w* (?:\w+ ){0,3})from [$€£]?\d[\d,.]*\s?\w* (?=to [$€£]?\d)/gi;

/** The first sum that a text names, in whole units: no deal of €40.000 is worth forty. */
export function extractAmount(given: string | null | undefined): number | null {
  const text = magnitudesBehind(given ?? '').replace(former, '');
  const [, digits = '', magnitude = ''] = [money, moneyAfter, bare].map((form) => form.exec(text)).find(Boolean) ?? [];
  const sum = `${digits} ${magnitude}`;
  const amount = readAmount(sum) ?? readAmount(sum, ',');
  return amount === undefined ? null : Math.round(amount);
}

export interface Intent {
  kind: 'enroll' | 'mark_hot' | 'enrich' | 'find_people' | 'opportunity' | 'lead' | 'task';
  /** Of `enroll`: the sequence, as the note names it. */
  sequence?: string;
  /** Of `find_people`: whom, as the note says it. */
  titles?: string;
}

const enroll = String.raw`\benroll\b[^.\n]{0,200}?\b(?:in|into)\s+(?:the\s+)?`;
const intoSequence = [
  new RegExp(String.raw`${enroll}(?:sequence\s+)?["“]?([^"”.\n]{2,60}?)["”]?(?:\s+sequence\b|[.,\n]|$)`, 'i'),
  new RegExp(`${enroll}([^\\n]{2,60})$`, 'i'),
];
const hot = /\b(?:mark|flag|set|tag)\b[^.\n]{0,30}?\bhot\b/i;
const findPeople =
  /\b(?:find|get|pull|look up|source)\b[^.\n]{0,30}?\b(?:exec(?:utive)?s?|decision makers?|leadership|contacts?|people|prospects?)\b/i;
const seniority = /\b(?:exec(?:utive)?s?|decision makers?|leadership|vps?|c-?level|directors?)\b/i;
const record = '(?:opportunity|opp|deal|pipeline entry|lead|task|to-?do|reminder)';
/** "Add a deal" and "New deal: cold rooms" ask for one; "they add two sites once the deal is signed" doesn't. */
const CREATE_VERB = new RegExp(
  rawLines`
    \bcreate\b|
    \b(?:add|make|open|start|log|set(?: up)?) (?:[^\s.]+ ){0,3}${record}\b|
    (?:^|[.!?\n])\s*new ${record}\b
  `,
  'i',
);
const made: [RegExp, Intent['kind']][] = [
  [/\b(?:opportunity|opp|deal|pipeline entry)\b/i, 'opportunity'],
  [/\blead\b/i, 'lead'],
  [/\b(?:task|to-?do|reminder)\b/i, 'task'],
];

/** The one action that a note asks for. */
export function extractIntent(given: string | null | undefined): Intent | null {
  const text = given ?? '';
  const sequence = intoSequence.map((pattern) => pattern.exec(text)?.[1]).find(Boolean);
  if (sequence) return { kind: 'enroll', sequence: sequence.replace(/\bsequence\s*$/i, '').trim() };
  if (hot.test(text)) return { kind: 'mark_hot' };
  if (/\benrich\b/i.test(text)) return { kind: 'enrich' };
  if (findPeople.test(text)) return { kind: 'find_people', titles: seniority.exec(text)?.[0] ?? '' };
  const kind = CREATE_VERB.test(text) ? made.find(([words]) => words.test(text))?.[1] : undefined;
  return kind ? { kind } : null;
}

export interface NewDeal {
  name: string;
  amount: number | null;
  /** `YYYY-MM-DD`, or empty, with the words that it was read from. */
  closeDate: string;
  datePhrase: string;
  stage: 'Prospecting';
  warnings: string[];
}

const closeClause = /\bclos(?:e|ing)\p{L}*\s?(?:date\b)?\s?(?:(?:of|for|on|is)\b|:)?\s?([^\n]{0,40})/iu;
const dealName = String.raw`\s+["“]?([^"”.,\n]{3,60}?)["”]?(?=\s+(?:for|at|with|worth|closing|close|due|by)\b|\s*(?:[.,\n]|$))`;
/** A deal that is called something; somebody who was called, or called on Monday, gives it no name. */
const called = [
  new RegExp(String.raw`\b(?:deal|opportunity|opp|entry|it|one)\s+(?:(?:is|was)\s+)?(?:called|named)${dealName}`, 'i'),
  new RegExp(
    rawLines`
      (?:(?<!\b(?:[Ii]|[Ww]e|[Hh]e|[Ss]he|[Tt]hey|[Jj]ust|have|has|had|and|then|also)\s)called|named)(?=\s+["“\p{Lu}\d])
      (?!\s+\p{L}*day\b)${dealName}
    `,
    'u',
  ),
];

/** The fields of the deal that a note speaks of. */
export function parseOpportunity(given: string | null | undefined, about: Partial<About> | null | undefined, now: Date): NewDeal {
  const text = given ?? '';
  const amount = extractAmount(text);
  // The day of the next call is no day to close on, so the words about closing come first.
  const clause = closeClause.exec(text);
  const found = (clause && (extractDate(`on ${clause[1]}`, now) ?? periodNamed(clause[0], now, 'last'))) ?? extractDate(text, now);
  const firm = about?.company?.name;
  return {
    name:
      called.map((pattern) => pattern.exec(text)?.[1]?.trim()).find(Boolean) ?? (firm ? `${firm} — new opportunity` : 'New opportunity'),
    amount,
    closeDate: found?.date ?? '',
    datePhrase: found?.phrase ?? '',
    stage: 'Prospecting',
    warnings: [amount === null ? 'no amount found' : '', found ? '' : 'no close date found'].filter(Boolean),
  };
}
