/** Whatever a model or a transcript gave, in the plan's own shape and bounds. */
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { amountInWords } from '#book/records/shared/typed-number.ts';
import type { DealChanges, OurStep, Plan, Step } from '../../shared/after.ts';
import { dueOf } from '../../shared/due-of.ts';

type Loose = { readonly [key: string]: unknown };
const objectOf = (value: unknown): Loose => (typeof value === 'object' && value && !Array.isArray(value) ? (value as Loose) : {});

/** In one line, without markup. */
export function clean(value: unknown): string {
  if (value === null || value === undefined || typeof value === 'object') return '';
  return String(value)
    .replace(/<\/?[a-z][^<>]*>/gi, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}
const first = (given: Loose, ...keys: string[]): string => keys.map((key) => clean(given[key])).find(Boolean) ?? '';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const sentences = (value: unknown, most: number): string[] => listOf(value).map(clean).filter(Boolean).slice(0, most);

function readSteps(value: unknown): OurStep[] {
  const read = listOf(value).map((item): OurStep => {
    const given = objectOf(item);
    return {
      what: clean(item) || first(given, 'what', 'text', 'step'),
      who: first(given, 'who', 'owner'),
      when: first(given, 'when', 'due', 'by'),
      due: first(given, 'due'),
    };
  });
  return read.filter(({ what }) => what).slice(0, 8);
}
const steps = (value: unknown): Step[] => readSteps(value).map(({ what, who, when }) => ({ what, who, when }));
/** The words tell the day. Where they are in another language, the AI has read them. */
const withDue = (step: OurStep, now: number): OurStep => ({ ...step, due: dueOf(step.when || step.what, now) || dueOf(step.due, now) });

/** What may be written to a deal of what was asked for; nothing for a value that can't be used. */
export function dealValue(field: keyof DealChanges, value: unknown): string | number | undefined {
  const text = clean(value);
  if (field === 'stage') return OPP_STAGES.find((stage) => stage.toLowerCase() === text.toLowerCase());
  if (field !== 'amount') return text || undefined;
  const amount = wholeAmount(value) ?? amountInWords(text) ?? 0;
  return amount > 0 ? amount : undefined;
}

export const dealFields = ['stage', 'nextStep', 'closeDate', 'amount'] as const;

function dealChanges(value: unknown, now: number): DealChanges {
  const changes = dealFields.flatMap((field) => {
    const given = objectOf(value)[field];
    const asked = objectOf(given)['to'] ?? given;
    const to = field === 'closeDate' ? dueOf(clean(asked), now) : dealValue(field, asked);
    return to ? [[field, { to, why: clean(objectOf(given)['why']) }]] : [];
  });
  return Object.fromEntries(changes) as DealChanges;
}

export function normalizePlan(given: unknown, now: number): Plan {
  const plan = objectOf(given);
  const [pricing, email] = [objectOf(plan['pricing']), objectOf(plan['email'])];
  const mentioned = /^(?:yes|true)$/i.test(clean(pricing['mentioned']));
  const suggested = listOf(plan['suggestions']).map((item) => {
    const one = objectOf(item);
    return { title: clean(item) || first(one, 'title', 'what'), why: first(one, 'why'), due: dueOf(first(one, 'due', 'when'), now) };
  });
  return {
    recap: clean(plan['recap']),
    plan: sentences(plan['plan'], 8),
    theirSteps: steps(plan['theirSteps']),
    ourSteps: readSteps(plan['ourSteps']).map((step) => withDue(step, now)),
    pricing: { mentioned, what: clean(pricing['what']), send: mentioned && !/^(?:false|no)$/i.test(clean(pricing['send'])) },
    opp: dealChanges(plan['opp'], now),
    email: {
      subject: clean(email['subject']),
      greeting: clean(email['greeting']),
      thanks: clean(email['thanks']),
      recap: sentences(email['recap'], 6),
      nextSteps: steps(email['nextSteps']),
      pricing: clean(email['pricing']),
      closing: clean(email['closing']),
    },
    suggestions: suggested.filter(({ title }) => title).slice(0, 6),
  };
}
