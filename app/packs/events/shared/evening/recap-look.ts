/** The words and the rows of the mails that tell of an event. All values are escaped here. */
import { counted } from '#core/shared/counted.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { sumsInWords, type Sums } from '#book/documents/shared/receipt.ts';
import { moneyIn } from '#book/records/shared/short-money.ts';
import { answeredOf, type FeedbackSummary } from './feedback.ts';
import type { AttendanceStats } from './ratings.ts';

export interface RecapPerson {
  name: string;
  company: string;
  email: string;
  walkIn: boolean;
  ratings: { label: string; color: string; by: string }[];
  notes: string[];
  /** The guest's own rating of the event; 0 for none. */
  feedback: number;
}
export interface RecapData {
  stats: Pick<AttendanceStats, 'registered' | 'attended' | 'noShow' | 'walkIns' | 'turnoutPct' | 'quality'> & { ratings: { hot: number } };
  feedback?: Pick<FeedbackSummary, 'avg' | 'count' | 'attended'> | null;
  costs?: { sums: Sums } | null;
}

export function headline({ stats, feedback, costs }: RecapData): string {
  const { registered, attended, noShow, walkIns, turnoutPct, quality, ratings } = stats;
  if (!registered) return 'Nobody was registered for this event.';
  const { avg = null, count = 0 } = feedback ?? {};
  const answered = count > 0 ? ` (${answeredOf(count, feedback?.attended || attended)} answered)` : '';
  const sums = costs?.sums ?? {};
  const [[currency, total] = [], ...others] = Object.entries(sums);
  const each = currency && !others.length && attended > 0 ? `, ${moneyIn(currency, total! / attended)} a guest` : '';
  return [
    `${attended} of ${counted(registered, 'registered guest')} came (${turnoutPct}% turnout)${walkIns > 0 ? `, ${counted(walkIns, 'walk-in')} among them` : ''}.`,
    avg === null ? '' : `Guests rated it ${avg} of 5${answered}.`,
    quality === null
      ? ''
      : `The hosts put lead quality at ${quality} of 100${ratings.hot > 0 ? `, with ${counted(ratings.hot, 'hot lead')}` : ''}.`,
    currency ? `It cost ${sumsInWords(sums)}${each}.` : '',
    noShow > 0 ? `${counted(noShow, 'person', 'people')} registered and did not come.` : '',
  ]
    .filter(Boolean)
    .join(' ');
}

const muted = 'color:#5b6475';
const cell = 'style="padding:10px 0;border-top:1px solid #e3e8f2;font-size:14px;line-height:1.5"';

export function personH({ name, company, email, walkIn, ratings, notes, feedback }: RecapPerson): string {
  const chips = ratings.map(
    ({ label, color, by }) =>
      `<span style="display:inline-block;margin-right:10px;white-space:nowrap;font-size:12px;color:${/^#[0-9a-f]{3,8}$/i.test(color) ? color : '#5b6475'}">${xmlText(label)}${by ? ` · ${xmlText(by)}` : ''}</span>`,
  );
  const lines = [
    `<span style="font-weight:600">${xmlText(name || 'Unknown')}</span>${company ? `<span style="${muted}"> · ${xmlText(company)}</span>` : ''}${walkIn ? ' &nbsp;<span style="font-size:11px;color:#067647">WALK-IN</span>' : ''}`,
    email ? `<span style="font-size:12px;${muted}">${xmlText(email)}</span>` : '',
    chips.join(''),
    feedback ? `<span style="font-size:12px">${'★'.repeat(feedback)}${'☆'.repeat(5 - feedback)} &nbsp;their own rating</span>` : '',
    ...notes.map((note) => `<span style="display:block;padding-left:10px;border-left:2px solid #e3e8f2">${xmlText(note)}</span>`),
  ];
  return `<tr><td ${cell}>${lines
    .filter(Boolean)
    .map((line) => `<div>${line}</div>`)
    .join('')}</td></tr>`;
}

/** The same person in the text of the mail. */
function personT({ name, company, ratings, notes }: RecapPerson): string[] {
  const given = ratings.map(({ label, by }) => `${label}${by ? ` (${by})` : ''}`).join(', ');
  return [`  • ${[name || 'Unknown', company, given].filter(Boolean).join(' — ')}`, ...notes.map((note) => `      ${note}`)];
}
export function peopleText(label: string, people: readonly RecapPerson[]): string {
  if (!people.length) return '';
  return `${[`${label} (${people.length})`, ...people.flatMap(personT)].join('\n')}\n\n`;
}

const mostInSection = 60;
const heading = (label: string): string => `<div style="margin-top:24px;font-size:12px;font-weight:bold;${muted}">${xmlText(label)}</div>`;
const table = (rows: string): string =>
  `<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="margin:6px 0 14px">${rows}</table>`;

export function sectionH(label: string, people: readonly RecapPerson[]): string {
  if (!people.length) return '';
  const left = people.length - mostInSection;
  const more = left > 0 ? `<tr><td ${cell}>…and ${left} more</td></tr>` : '';
  return heading(`${label} (${people.length})`) + table(people.slice(0, mostInSection).map(personH).join('') + more);
}

/** Rows of labelled facts; those without a value are left out. */
export function dtl(label: string, value: unknown, link = ''): string {
  const shown = xmlText(String(value ?? '')).replaceAll('\n', '<br>');
  if (!shown) return '';
  // A guest's whole name would push the rest off a phone.
  const wraps = label.length > 20 ? 'word-break:break-word' : 'white-space:nowrap';
  const words = /^https?:\/\//i.test(link) ? `<a href="${xmlText(link)}">${shown}</a>` : shown;
  return `<tr><td style="padding:8px 16px 8px 0;${wraps};vertical-align:top;font-size:12px;${muted}">${xmlText(label)}</td><td style="padding:8px 0;font-size:14px">${words}</td></tr>`;
}
export function details(label: string, rows: readonly string[]): string {
  return rows.some(Boolean) ? (label && heading(label)) + table(rows.join('')) : '';
}

export interface Frame {
  accent: string;
  eyebrow: string;
  title: string;
  /** HTML whose values are escaped. */
  content: string;
}
export function frame({ accent, eyebrow, title, content }: Frame): string {
  return `<div style="max-width:600px;margin:0 auto;font:15px/1.5 'Helvetica Neue',Arial,sans-serif;color:#0e1729">
<div style="height:4px;background:${/^#[0-9a-f]{6}$/i.test(accent) ? accent : '#4f46e5'}"></div>
<div style="margin:20px 0 4px;font-size:12px;font-weight:bold;${muted}">${xmlText(eyebrow)}</div>
<h1 style="margin:0 0 16px;font-size:22px;line-height:1.3">${xmlText(title)}</h1>
${content}</div>`;
}
export const paragraph = (words: string): string => `<p style="margin:0 0 14px">${xmlText(words).replaceAll('\n', '<br>')}</p>`;
