import { attributes, html, type Html } from '#core/page/html.ts';
import { phrase } from '#core/shared/phrase.ts';

type Tone = 'green' | 'amber' | 'red' | 'muted' | 'text';

const grades: { readonly [letter: string]: Tone } = { A: 'green', B: 'green', C: 'amber', D: 'red', F: 'red' };
/** Levels of engagement and tones of notes, by the words that name them. */
const words: readonly (readonly [word: RegExp, tone: Tone])[] = [
  [/^(un|not|no|dis)\b|unengaged|disengaged/i, 'muted'],
  [/high|hot|strong|champion|positive|excited|happy|good|great/i, 'green'],
  [/medium|moderate|warm|mixed|cautious|hesitant|concern/i, 'amber'],
  [/negative|frustrat|angry|unhappy|bad|risk|blocker/i, 'red'],
];

/** The one colour of a grade, wherever it is shown; `A-` is an A. */
export function _gradeColor(grade: string): string {
  return grades[grade.trim().charAt(0).toUpperCase()] ?? 'muted';
}

/** The one colour of a score from 0 to 100. */
export function _oppStatusColor(score: number): 'green' | 'amber' | 'red' {
  if (score >= 70) return 'green';
  return score >= 45 ? 'amber' : 'red';
}

function chip(name: string, what: string): Html | '' {
  const text = String(name ?? '').trim();
  const tone = words.find(([word]) => word.test(text))?.[1] ?? 'muted';
  return text && html`<span${attributes({ class: `pill ${tone}`, title: `${what}: ${text}` })}>${text.toUpperCase()}</span>`;
}

export function _engChip(level: string): Html | '' {
  return chip(level, 'Engagement');
}

export function _toneChip(label: string): Html | '' {
  return chip(label, 'Note tone');
}

/** A rating and its letter; the tip tells the score, and in a sentence what it rests on. */
export function _scorePill(label: string, grade: string | null | undefined, score?: number | null, why = ''): Html | '' {
  if (!grade) return '';
  const title = `${label} grade ${grade}${score === undefined || score === null ? '' : ` (${score}/100)`}${phrase(': ', why)}`;
  return html`<span${attributes({ class: 'grade', title })}>${label} <b class="${_gradeColor(grade)}">${grade}</b></span>`;
}

const phrases: readonly (readonly [least: number, phrase: string])[] = [
  [85, 'As good as it gets — CLOSE IT!'],
  [70, 'Solid momentum'],
  [55, 'Some legs to it'],
  [40, 'Not looking good'],
  [-Infinity, 'Pure garbage, nothing here…'],
];

/** How a deal stands, in words; one that is won or lost needs no advice. */
export function _oppStatusLabel(score?: number | null, stage?: string | null): string {
  const flat = String(stage ?? '')
    .toLowerCase()
    .replace(/[\s_-]/g, '');
  if (flat.includes('closedwon')) return 'You did it!! CLOSED WON!';
  if (flat.includes('closedlost')) return 'Closed Lost';
  if (score === undefined || score === null) return '';
  return phrases.find(([least]) => score >= least)?.[1] ?? '';
}
