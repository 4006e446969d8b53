import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { SD_OPT_MAX } from '#packs/homes/shared/listing.ts';
import { _sdSlug } from '#packs/homes/shared/zone-content.ts';
import type { Question } from './showing-day.ts';

type Bank = { ok: true; bank: Question[] };
/** The user's own list of questions, in its order. */
export const questionBank: Route<object, Bank> = route('GET', '/api/zevir/questions');
/** Keeps the whole list, and answers it as it is stored. */
export const saveQuestionBank: Route<{ bank: object[] }, Bank> = route('POST', '/api/zevir/questions');

/** The question whose answer tells how much somebody wants a home, whatever the user calls it. */
export const asksInterest = ({ key = '', label = '' }: { key?: string; label?: string }): boolean =>
  /interest/i.test(key) || /interest/i.test(label);

/** The most questions of a day, and of the user's list. */
export const SD_Q_MAX = 8;
export const SD_BANK_MAX = 40;

const chips = (label: string, ...options: string[]): object => ({ label, kind: 'chips', options });
/** What a day asks where nobody chose; the best answer of each comes first. */
export const SD_QUESTION_DEFAULTS: readonly object[] = [
  chips('How interested are you?', 'Want it', 'Maybe', 'Not for us'),
  chips('The price is', 'A good price', 'About right', 'Too high'),
  chips('The layout', 'Works well', 'Would do', 'Does not work'),
  chips('Its condition', 'Move right in', 'Some work', 'Too much work'),
  { label: 'What stood out?', kind: 'text' },
];
/** More to choose from, for the user's own list. */
export const _sdQuestionDefaultsAll = (): readonly object[] => [
  ...SD_QUESTION_DEFAULTS,
  chips('The neighborhood', 'Love it', 'Fine', 'Not for us'),
  chips('The kitchen', 'Love it', 'Fine', 'Needs work'),
  chips('The yard', 'Just right', 'Would do', 'Too small', 'Too much work'),
  chips('Light and views', 'Bright', 'Fine', 'Dark'),
  chips('Noise', 'Quiet', 'Some', 'Too loud'),
  { label: 'How does it feel, from 1 to 5?', kind: 'scale', max: 5 },
  { label: 'What would you change first?', kind: 'text' },
];

function optionsOf(given: unknown): NonNullable<Question['options']> {
  const options: NonNullable<Question['options']> = [];
  for (const option of (Array.isArray(given) ? given : []).slice(0, SD_OPT_MAX) as unknown[]) {
    const { l, v } = (typeof option === 'object' && option ? option : { l: option }) as { l?: unknown; v?: unknown };
    const label = text(l).slice(0, 60).trim();
    if (!label) continue;
    const value = _sdSlug(v) || _sdSlug(label);
    const isFree = value !== '' && !options.some((one) => one.v === value);
    options.push({ v: isFree ? value : `o${options.length}`, l: label });
  }
  return options;
}

/** Questions as they are stored: a key and an option's value are made once, so that answers given under them stay theirs. Never empty. */
export function _sdNormalizeQuestions(given: unknown, cap: number = SD_Q_MAX): Question[] {
  const list: readonly unknown[] = Array.isArray(given) && given.length ? given : SD_QUESTION_DEFAULTS;
  const questions: Question[] = [];
  const isTaken = (key: string): boolean => !key || questions.some((one) => one.key === key);
  for (const entry of list.slice(0, cap)) {
    if (typeof entry !== 'object' || !entry) continue;
    const { key: named, kind: wanted, on, max, options: offered } = entry as { [field: string]: unknown };
    const label = firstText(entry, 'label').slice(0, 120).trim();
    if (!label) continue;
    const kind = wanted === 'scale' || wanted === 'text' ? wanted : 'chips';
    let key = _sdSlug(named);
    if (isTaken(key)) key = _sdSlug(label, 'q');
    if (isTaken(key)) key = `${key}${questions.length}`;
    if (isTaken(key)) key = `q${questions.length}`;
    const options = kind === 'chips' ? optionsOf(offered) : [];
    if (kind === 'chips' && !options.length) continue;
    const most = Math.round(Number(max));
    questions.push({
      key,
      label,
      kind,
      ...(typeof on === 'boolean' && { on }),
      ...(kind === 'scale' && { max: most >= 2 && most <= 10 ? most : 5 }),
      ...(kind === 'chips' && { options }),
    });
  }
  return questions.length ? questions : _sdNormalizeQuestions(SD_QUESTION_DEFAULTS);
}

/** The user's own list of questions; all the usual ones until they save one. */
export function _sdBankFor({ zevirQuestionBank }: Config): Question[] {
  if (Array.isArray(zevirQuestionBank) && zevirQuestionBank.length) return _sdNormalizeQuestions(zevirQuestionBank, SD_BANK_MAX);
  return _sdNormalizeQuestions(_sdQuestionDefaultsAll(), SD_BANK_MAX).map((question) => ({ ...question, on: true }));
}
