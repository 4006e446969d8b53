/** What guests say about an event on their own page: the link that asks them, and how answers are read. */
import { readableOn } from '#core/shared/colour.ts';
import { smallInPlace } from '#core/shared/searched.ts';
import { xmlText } from '#core/shared/xml-text.ts';

const mark = 'data-zv-feedback';
const footer = '<div style="border-top:1px solid #e3e8f2;margin-top:22px';
const ridForm = /^[\w-]{4,64}$/;
/** The follow-ups to guests who came. */
const anchors = ['event_day_after', 'event_three_days_after'];

export const isAsking = (anchor: string | undefined): boolean => anchors.includes(anchor ?? '');
export const feedbackPage = (site: string): string => `${site.replace(/\/+$/, '')}/feedback`;
export function feedbackLink(site: string, eventToken: string, rid: string): string {
  return `${feedbackPage(site)}?e=${encodeURIComponent(eventToken)}&r=${encodeURIComponent(rid)}`;
}

export function feedbackBlock(link: string, accent: string): string {
  const colour = /^#[0-9a-f]{6}$/i.test(accent) ? accent : '#4f46e5';
  return `<div ${mark} style="margin:20px 0"><p style="margin:0 0 10px">How was it? Four short questions, one minute.</p><a href="${xmlText(link)}" style="display:inline-block;padding:10px 18px;background:${colour};color:${readableOn(colour)};font-weight:bold;text-decoration:none">Tell us how it was</a></div>`;
}

const count = (html: string, form: RegExp): number => html.match(form)?.length ?? 0;
const opened = /<div\b/gi;
const closed = /<\/div>/gi;

/** The sign-off that the mail of events puts right before its footer. */
function signOff(before: string): number {
  const block = before.lastIndexOf('<div style="margin-top:16px">');
  const rest = before.slice(block);
  if (block >= 0 && count(rest, opened) === count(rest, closed) && /<\/div>\s*$/i.test(rest)) return block;
  const line = before.lastIndexOf('<p style="margin-top:16px">');
  return line >= 0 && /^<p style="margin-top:16px">[^<>]{1,160}<\/p>\s*$/i.test(before.slice(line)) ? line : -1;
}

function startOfSignature(html: string, end: number, signature: string): number {
  const tag = /<div\b[^>]*>\s*\{\{\s*signature\s*\}\}/i.exec(html);
  if (tag) return tag.index;
  const before = end < 0 ? html : html.slice(0, end);
  const own = end < 0 ? -1 : signOff(before);
  if (own >= 0) return own;
  const first = signature
    .replace(/<[^>]*>/g, '\n')
    .split('\n')
    .map((line) => line.trim())
    .find((line) => line.length >= 3);
  const words = first ? before.lastIndexOf(first) : -1;
  if (words < 0) return -1;
  const holder = smallInPlace(before.slice(0, words)).lastIndexOf('<div');
  const isOpen = holder >= 0 && !/<\/div>/i.test(before.slice(holder, words));
  return isOpen && words - holder < 400 ? holder : words;
}

/** Puts the block above the signature of a mail, once. */
export function inject(html: string, block: string, signature = ''): string {
  if (!block || html.includes(mark)) return html;
  const end = html.indexOf(footer);
  const start = startOfSignature(html, end, signature);
  const last = smallInPlace(html).lastIndexOf('</div>');
  const at = [start, end, last].find((place) => place >= 0) ?? html.length;
  return html.slice(0, at) + block + html.slice(at);
}

export type Again = 'yes' | 'maybe' | 'no' | '';
export interface FeedbackAnswer {
  /** The page's. */
  token: string;
  /** The registration's id on the page. */
  rid: string;
  email: string;
  name: string;
  /** 1 to 5, 0 for none. */
  rating: number;
  again: Again;
  question: string;
  comment: string;
  /** In milliseconds. */
  at: number;
  updatedAt: number;
}
export const againWords: Readonly<Record<Exclude<Again, ''>, string>> = { yes: 'Yes', maybe: 'Maybe', no: 'No' };

const cut = (value: unknown, most: number): string => (typeof value === 'string' ? value.trim().slice(0, most) : '');
const whole = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0);

/** Null for what is no answer. */
export function clean(given: unknown): FeedbackAnswer | null {
  if (!given || typeof given !== 'object') return null;
  const raw = given as Partial<Record<keyof FeedbackAnswer, unknown>>;
  const [rid, token] = [cut(raw.rid, 100), cut(raw.token, 100)];
  if (!ridForm.test(rid) || !token) return null;
  const [stars, again, at] = [Math.round(whole(raw.rating)), cut(raw.again, 10).toLowerCase(), whole(raw.at)];
  const answer: FeedbackAnswer = {
    token,
    rid,
    email: cut(raw.email, 200).toLowerCase(),
    name: cut(raw.name, 140),
    rating: stars >= 1 && stars <= 5 ? stars : 0,
    again: Object.hasOwn(againWords, again) ? (again as Again) : '',
    question: cut(raw.question, 1500),
    comment: cut(raw.comment, 1500),
    at,
    updatedAt: whole(raw.updatedAt) || at,
  };
  return answer.rating || answer.again || answer.question || answer.comment ? answer : null;
}

export interface FeedbackSummary {
  count: number;
  attended: number;
  rated: number;
  /** One decimal; null when nobody rated. */
  avg: number | null;
  again: Record<Exclude<Again, ''>, number>;
  /** How many gave 1, 2, 3, 4 and 5. */
  spread: number[];
  questions: { who: string; email: string; text: string; answered: boolean }[];
  comments: { who: string; text: string }[];
}

export function summarize(given: readonly (Partial<FeedbackAnswer> & { answeredAt?: unknown })[], attended: number): FeedbackSummary {
  const rows = given.filter(Boolean).toSorted((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
  const ratings = rows.flatMap(({ rating }) => rating || []);
  const sum = ratings.reduce((total, one) => total + one, 0);
  const saying = (what: Again): number => rows.filter(({ again }) => again === what).length;
  const who = ({ name, email }: Partial<FeedbackAnswer>): string => name || email || 'A guest';
  return {
    count: rows.length,
    attended,
    rated: ratings.length,
    avg: ratings.length ? Math.round((sum / ratings.length) * 10) / 10 : null,
    again: { yes: saying('yes'), maybe: saying('maybe'), no: saying('no') },
    spread: [1, 2, 3, 4, 5].map((stars) => ratings.filter((one) => one === stars).length),
    questions: rows.flatMap((row) =>
      row.question ? [{ who: who(row), email: row.email ?? '', text: row.question, answered: Boolean(row.answeredAt) }] : [],
    ),
    comments: rows.flatMap((row) => (row.comment ? [{ who: who(row), text: row.comment }] : [])),
  };
}

/** How many answered, of those who came; guests whom nobody marked as having come may answer, too. */
export const answeredOf = (count: number, attended: number): string => (count > attended ? `${count}` : `${count} of ${attended}`);

/** The note on the guest's contact. */
export function noteText({ rating, again, question, comment }: FeedbackAnswer, eventName: string): string {
  const parts = [rating ? `rated it ${rating} of 5` : '', again ? `would come again: ${againWords[again].toLowerCase()}` : ''];
  const told = parts.filter(Boolean).join(' · ');
  return [
    `Feedback after ${eventName || 'the event'}${told ? `: ${told}` : ''}.`,
    question && `A question they did not get to ask: “${question}”`,
    comment && `What they would change: “${comment}”`,
  ]
    .filter(Boolean)
    .join('\n');
}
