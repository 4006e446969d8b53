import { route, type Route } from '#core/shared/route.ts';
import { type Action, actionsOf, type Rule } from '#outreach/automations/shared/rule.ts';
import { triggerDefaults } from '#outreach/automations/shared/triggers.ts';

/** What counts as a sign of interest, with the rule that acts on it. */
export const signals = {
  click: { id: 'rule_clicked', trigger: 'clicked' },
  opens: { id: 'rule_opens3', trigger: 'opened_multi' },
  reply: { id: 'rule_reply_pause', trigger: 'replied' },
} as const;
export type Signal = keyof typeof signals;
export const signalKeys = Object.keys(signals) as Signal[];

/** The stored rule for a signal: the one under its own id, else the first that the signal sets off. */
export function ruleFor(signal: Signal, rules: readonly Rule[]): Rule | undefined {
  const { id, trigger } = signals[signal];
  const own = rules.filter((rule) => rule.trigger?.type === trigger && !rule.draft);
  return own.find((rule) => rule.id === id) ?? own[0];
}

/** What may be done on a signal, by the type of the rule's action. */
export const chosenActions = { hot: 'flag_hot', task: 'task', draft: 'draft' } as const;
export type Chosen = { [Name in keyof typeof chosenActions]: boolean };
const chosenNames = Object.keys(chosenActions) as (keyof Chosen)[];
const words: { readonly [Name in keyof Chosen]: string } = { hot: 'mark hot', task: 'follow-up task', draft: 'draft a follow-up' };

export interface SignalChoice {
  counts: boolean;
  acts: Chosen;
  /** How many opens of one mail count. */
  count: number;
  approve: boolean;
}

export const countOf = (typed: unknown): number => {
  const count = Number.parseInt(String(typed), 10);
  return count > 0 ? count : triggerDefaults.count;
};

/** The rule as the user wants it. All that they weren't asked about stays: a task's subject, an enrolment, the conditions. */
export function ruleWith(signal: Signal, { counts, acts, count, approve }: SignalChoice, stored?: Rule): Rule {
  const { id, trigger } = signals[signal];
  const before = stored ? actionsOf(stored) : [];
  const kept = (type: string): Action => before.find((action) => action.type === type) ?? { type };
  const asked = new Set<string>(Object.values(chosenActions));
  const first = signal === 'reply' ? [kept('pause_sequence')] : [];
  const others = before.filter(({ type }) => !asked.has(type) && !first.some((action) => action.type === type));
  const chosen = chosenNames.filter((name) => acts[name]);
  const said = chosen.map((name) => words[name]).join(' + ');
  const names = {
    click: `Link clicked → ${said || 'nothing more'}`,
    opens: `Opened ${count}+ times → ${said || 'nothing more'}`,
    reply: `Reply received → pause their sequence${said && ` + ${said}`}`,
  };
  return {
    id,
    conditions: { match: 'all', rules: [] },
    ...stored,
    name: names[signal],
    enabled: counts,
    approve,
    trigger: { ...stored?.trigger, type: trigger, ...(signal === 'opens' && { count }) },
    actions: [...first, ...chosen.map((name) => kept(chosenActions[name])), ...others],
  };
}

/** What stands between blanks, commas and semicolons. */
export const entriesIn = (text: string): string[] => text.split(/[\s,;]+/).filter(Boolean);

const mostDomains = 200;

/** The domains in what was typed, each once; a web address gives its own, and a person's whole address stays. */
export function cleanDomains(given: string | readonly string[]): string[] {
  const entries = typeof given === 'string' ? entriesIn(given) : given;
  const domains = entries.map((entry) =>
    entry
      .trim()
      .toLowerCase()
      .replace(/^@/, '')
      .replace(/^https?:\/\//, '')
      .replace(/\/.*$/, ''),
  );
  return [...new Set(domains.filter((domain) => domain.includes('.')))].slice(0, mostDomains);
}

export interface Flagged {
  name: string;
  company: string;
  /** What counted, and when: an ISO time. */
  why: string;
  when: string;
}
export interface RulesPreview {
  days: number;
  /** The tracked mails of these days. */
  sends: number;
  people: { clicked: number; opened: number; flagged: number; excluded: number };
  /** By the guard's reason, such as `colleague`. */
  excludedBy: { [why: string]: number };
  sample: Flagged[];
  excludedSample: { name: string; label: string }[];
}
/** Whom the rules would have flagged; `opens` is 0 where they don't count. Nothing is written. */
export const rulesPreview: Route<{ days?: number; clicks?: 0 | 1; opens?: number }, { ok: true } & RulesPreview> = route(
  'GET',
  '/api/start/rules-preview',
);
export const ignoreDomains: Route<{ domains: string | string[] }, { ok: true; domains: string[] }> = route(
  'POST',
  '/api/start/rules-ignore',
);
