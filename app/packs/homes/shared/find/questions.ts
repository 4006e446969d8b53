// Picks the questions that are still worth asking a buyer, and takes in the answers.
import type { BuyerProfile } from './buyer-profile.ts';
import { areaNames, type Options } from './buyer-profile.ts';
import { applyEdit, fmtMoney } from './chips.ts';

export type AnswerKey = 'where' | 'budget' | 'rooms' | 'when' | 'money';
export interface Question {
  key: AnswerKey;
  ask: string;
  options: { v: string | number; label: string }[];
}
export const FOLLOW: { readonly [key in AnswerKey]: string } = {
  where: 'Where would you like to live?',
  budget: 'What would you like to spend?',
  rooms: 'How many bedrooms, at least?',
  when: 'When would you like to move?',
  money: 'How will you pay for it?',
};
const usualSteps = [300_000, 450_000, 600_000, 800_000];

function budgetOptions(steps: readonly number[]): Question['options'] {
  const [first = 0, last = 0] = [steps[0], steps.at(-1)];
  const between = steps.slice(1).map((high, at) => {
    const low = steps[at] ?? 0;
    return { v: `${low}-${high}`, label: `${fmtMoney(low)}–${fmtMoney(high).slice(1)}` };
  });
  return [
    { v: `0-${first}`, label: `Under ${fmtMoney(first)}` },
    ...between,
    { v: `${last}-`, label: `${fmtMoney(last)}+` },
    { v: 'unsure', label: 'Not sure yet' },
  ];
}

export function followUps(profile: BuyerProfile, options: Options = {}): Question[] {
  const { budgetSteps = usualSteps, max = 2 } = options;
  const choice = (label: string, v: string): { v: string; label: string } => ({ v, label });
  const all: [AnswerKey, boolean, () => Question['options']][] = [
    [
      'where',
      !profile.areas.length,
      () =>
        areaNames(options)
          .slice(0, 8)
          .map((name) => choice(name, name)),
    ],
    ['budget', profile.priceMin === null && profile.priceMax === null, () => budgetOptions(budgetSteps)],
    ['rooms', profile.bedsMin === null, () => [1, 2, 3, 4, 5].map((v) => ({ v, label: `${v}+` }))],
    [
      'when',
      !profile.timeline,
      () => [
        choice('As soon as I can', 'As soon as possible'),
        choice('1–3 months', 'Within 3 months'),
        choice('3–6 months', 'Within 6 months'),
        choice('6+ months', '6 months or more'),
        choice('Just looking', 'Just looking for now'),
      ],
    ],
    [
      'money',
      profile.preApproved === null && !profile.financing,
      () => [
        choice('I’m pre-approved', 'preapproved'),
        choice('Working on it', 'working'),
        choice('Paying cash', 'cash'),
        choice('I need a lender', 'lender'),
        choice('Not sure yet', 'unsure'),
      ],
    ],
  ];
  return all
    .filter(([, isOpen]) => isOpen)
    .slice(0, max)
    .map(([key, , choices]) => ({ key, ask: FOLLOW[key], options: choices() }));
}

const moneyAnswers: { readonly [answer: string]: Partial<BuyerProfile> } = {
  preapproved: { preApproved: true },
  working: { preApproved: false, financing: 'Getting pre-approved' },
  cash: { financing: 'Cash' },
  lender: { preApproved: false, financing: 'Needs a lender' },
};

export function applyAnswer(profile: BuyerProfile, key: string, answer: unknown, options: Options = {}): BuyerProfile {
  const text = String(answer ?? '').trim();
  if (key === 'where') {
    for (const one of [answer].flat()) if (String(one ?? '').trim()) applyEdit(profile, 'Where', String(one), options);
  } else if (key === 'budget' && text && text !== 'unsure') {
    const [, low, high] = /^(\d*)-(\d*)$/.exec(text) ?? [];
    if (low === undefined) return applyEdit(profile, 'Budget', text, options);
    Object.assign(profile, { priceMin: Number(low) || null, priceMax: high ? Number(high) : null });
  } else if (key === 'rooms' && Number(text) > 0) profile.bedsMin = Number(text);
  else if (key === 'when' && text) profile.timeline = text;
  else if (key === 'money' && Object.hasOwn(moneyAnswers, text)) Object.assign(profile, moneyAnswers[text]);
  return profile;
}
