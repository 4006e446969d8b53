import { counted } from '#core/shared/counted.ts';
import { rawLines } from '#core/shared/raw-lines.ts';

export type Letter = 'A' | 'B' | 'C' | 'D' | 'F' | '—';

/** What went back and forth with one person, or with several added up. */
export interface CommunicationMetrics {
  /** Mails that the user sent, and those that came back. */
  outbound?: number;
  inbound?: number;
  meetings?: number;
  /** Completed activities, meetings among them. */
  activities?: number;
  /** Null when no touch has a date. */
  daysSinceLastTouch?: number | null;
}
export interface Rating {
  letter: Letter;
  /** From 0 to 100; null when there is nothing to rate. */
  score: number | null;
  /** One sentence. */
  reason: string;
}

function letterFrom(score: number, [a, b, c, d]: readonly [number, number, number, number]): Letter {
  return score >= a ? 'A' : score >= b ? 'B' : score >= c ? 'C' : score >= d ? 'D' : 'F';
}
const rungs = [85, 70, 55, 40] as const;

export function _ratingLetter(score: number): Letter {
  return letterFrom(score, [80, 65, 50, 40]);
}

/** What came back, counted: `1 meeting + 3 replies`. */
export function tallyOf(meetings: number, inbound: number, other: number): string {
  return [meetings && counted(meetings, 'meeting'), inbound && counted(inbound, 'reply', 'replies'), other && counted(other, 'text/call')]
    .filter(Boolean)
    .join(' + ');
}

/** Says in words what a letter stands for. */
export function _ratingReason(letter: Letter, meetings: number, other: number, inbound: number, days: number | null): string {
  const counted = tallyOf(meetings, inbound, other);
  const tally = counted && ` (${counted})`;
  const quietFor = (most: number): boolean => (days ?? 0) > most;
  if (letter === 'A') return `Strong two-way relationship${tally}.`;
  if (letter === 'B') return `Active back-and-forth${tally}${quietFor(30) ? ', cooling lately' : ''}.`;
  if (letter === 'C') return `Some engagement${tally}${quietFor(30) ? ', going quiet' : ''}.`;
  if (meetings) return `A meeting happened${tally} but two-way traction is still thin${quietFor(45) ? ', and cooling' : ''}.`;
  return `Limited engagement — ${inbound || other ? 'thin two-way activity' : 'mostly one-sided so far'}.`;
}

function recency(days: number | null): number {
  if (days === null) return 7;
  return days <= 14 ? 15 : days <= 30 ? 11 : days <= 90 ? 6 : 2;
}

/** How well the user knows somebody, by what went back and forth. */
export function _ratingFromMetrics({
  outbound = 0,
  inbound = 0,
  meetings = 0,
  activities = 0,
  daysSinceLastTouch: days = null,
}: CommunicationMetrics): Rating {
  const other = Math.max(0, activities - meetings);
  if (!(outbound + inbound + activities)) return { letter: '—', score: null, reason: 'No logged communication yet.' };
  const twoWay = inbound + other + meetings;
  if (!twoWay)
    return {
      letter: 'F',
      score: Math.min(25, outbound * 2),
      reason: 'All outreach is one-directional — no replies, texts, or meetings yet.',
    };
  const reciprocity = 32 * Math.min(1, twoWay / Math.max(1, outbound) / 0.5);
  const depth = 26 * Math.min(1, twoWay / 12);
  const sum = Math.min(100, Math.round(reciprocity + depth + Math.min(30, 16 * meetings) + recency(days)));
  const score = meetings ? Math.max(42, sum) : sum;
  const letter = _ratingLetter(score);
  return { letter, score, reason: _ratingReason(letter, meetings, other, inbound, days) };
}

export interface Depth {
  letter: Letter;
  score: number | null;
  label: string;
  engaged?: number;
  total?: number;
}

/** On how many people a relationship with an account stands. */
export function _depthRating(engaged: number, total: number): Depth {
  if (!total) return { letter: '—', score: null, label: 'No contacts on account' };
  const score = engaged > 4 ? Math.min(96, 85 + 3 * (engaged - 4)) : ([12, 45, 62, 75, 85][engaged] ?? 12);
  const label = engaged ? `${engaged} of ${counted(total, 'contact')} engaged` : 'No contacts engaged yet';
  return { letter: letterFrom(score, rungs), score, label, engaged, total };
}

/** What titles hold, from the top; blanks keep an entry to whole words. */
const tiers: readonly (readonly [tier: number, label: string, entries: RegExp])[] = [
  [
    5,
    'C-level / Owner',
    / (?:ceo|cto|cfo|coo|cmo|ciso|cio|cro|cpo|cxo) |chief (?!of staff)|(?<! (?:product|process|system|service|data)) owner | founder|co founder|(?<! vice) president |managing director| managing partner/,
  ],
  [
    4,
    'VP / Head',
    / [es]?vp |vice president| head of | chief of staff|(?<! business) partner (?!manager|success|sales|marketing|development|account)/,
  ],
  [3, 'Director', / director | dir |general manager| gm /],
  [2, 'Manager / Lead', / manager | mgr | lead | supervisor| principal /],
];

const inWords = (titles: string): RegExp => new RegExp(`(?<= )(?:${titles})(?= )`, 'u');
/** The same in lists from abroad; German ones write many a title in one word. */
const tiersAbroad: readonly (readonly [tier: number, titles: RegExp])[] = [
  [
    5,
    inWords(rawLines`
      gesch(?:ä|ae)ftsf(?:ü|ue)hr\p{L}+|gesch(?:ä|ae)ftsleitung|inhaber(?:in)?|eigent(?:ü|ue)mer(?:in)?|gründer(?:in)?|vorst[aä]nd\p{L}*|
      pdg|direct(?:eur|rice) générale?|gérante?|fondat(?:eur|rice)|directora? general|consejer[oa] delegad[oa]|dueñ[oa]|fundador[ae]?|
      propietari[oa]|amministrat(?:ore|rice) (?:delegat|unic)[oa]|titolare|proprietari[oa]|direttore generale|eigenaar|prezes|
      właściciel(?:ka)?|verkställande direktör|daglig leder|adm(?:inistrerende)? direktør|ägare
    `),
  ],
  [
    4,
    inWords(rawLines`
      (?:einkaufs|vertriebs|verkaufs|bereichs|abteilungs|marketing|finanz|personal|werks|betriebs)?leit(?:er(?:in)?|ung)|prokurist(?:in)?
    `),
  ],
  [3, inWords('direktor(?:in)?|direct(?:eur|rice)|direttore|direttrice|directora|direktør|direktör|dyrektor')],
  [2, inWords('\\p{L}+leiter(?:in)?|responsable|responsabile|jef[ea]|gerente|kierownik')],
];

export function _powerTier(title = ''): { tier: number; label: string } {
  const text = ` ${title
    .toLowerCase()
    // "C.E.O." is one word, and a profile's headline parts its titles by any mark.
    .replace(/(?<!\p{L})(\p{L})\.(?=\p{L}(?!\p{L}))/gu, '$1')
    .replace(/[.,/\s|;:•·()–—-]+/g, ' ')
    // Whoever assists the CEO is none.
    .replace(/\b(assistant|[ep]a|secretary|advis[eo]r|chief of staff) to .*/, '$1')
    .replace(/(?<!\p{L})(assisten[tz]\p{L}*|assistante|sekret\p{L}+|secrétaire|asistente) .*/u, '$1')
    .trim()} `;
  if (!text.trim()) return { tier: 0, label: 'Unknown role' };
  const abroad = tiersAbroad.find(([, titles]) => titles.test(text))?.[0];
  const [tier, label] = tiers.find(([tier, , entries]) => tier === abroad || entries.test(text)) ?? [1, 'Individual contributor'];
  return { tier, label };
}

export interface Power {
  letter: Letter;
  score: number;
  tier: number;
  label: string;
}
/** The user's own words for whom they sell to. */
export type Persona = { readonly [Key in 'contacts' | 'targetPersona' | 'targetCustomer' | 'valueProp']?: string | undefined };

/** How much of a person's power reaches the user, by how the two are in touch. */
export function _engagementWeight(engagement: Letter): number {
  return { A: 1, B: 0.95, C: 0.85, D: 0.7, F: 0.5, '—': 0.4 }[engagement];
}

/** What a person's power is worth to the user as long as they are engaged so far and no further. */
export function _effPower(titleScore: number | null, engagement: Letter): { score: number; letter: Letter; weight: number } {
  const weight = _engagementWeight(engagement);
  const score = Math.max(0, Math.min(100, Math.round((titleScore ?? 0) * weight)));
  return { score, letter: letterFrom(score, rungs), weight };
}

const asksForExecutives = /c-level|c level|ceo|cto|cfo|coo|chief|executive|owner|founder|president|\bvp\b|decision[- ]?maker/;
const asksForManagers = /director|manager|head of|team lead|\blead\b/;

/** How much a person decides, read from their title; a role that the user sells to counts a little more. */
export function _powerRating(title: string | undefined, persona?: Persona | null): Power {
  const { tier, label } = _powerTier(title);
  const wanted = (persona?.contacts || persona?.targetPersona || persona?.targetCustomer || persona?.valueProp || '').toLowerCase();
  const managers = tier >= 1 && asksForManagers.test(wanted);
  const more = tier >= 4 && asksForExecutives.test(wanted) ? 4 : managers && tier === 2 ? 6 : managers && tier === 3 ? 4 : 0;
  const score = Math.min(100, ([20, 32, 48, 62, 78, 95][tier] ?? 20) + more);
  return { letter: letterFrom(score, rungs), score, tier, label };
}
