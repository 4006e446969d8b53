import { spelled } from '#core/shared/spelled.ts';
import type { Config } from '#core/shared/config.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';

export const LEAD_ACTION_KINDS = ['room', 'activity', 'zone', 'field'] as const;
type Labels = { readonly [key: string]: string };
/** What a reader can do in their zone. */
export const LEAD_ROOM_KINDS: Labels = {
  view: 'Opened their zone',
  tab: 'Read a section',
  doc: 'Opened a document',
  media: 'Played a video',
  question: 'Asked a question',
  form: 'Filled in a form',
  quote: 'Asked for a quote',
  request: 'Sent a request',
  comment: 'Left a comment',
  task: 'Ticked off a step',
};
export const LEAD_ZONE_SIGNALS: Labels = { asked_to_see: 'Asked to see a home', favorited: 'Favorited a home' };

export interface FieldCondition {
  kind: 'field';
  field: string;
  op: 'set' | 'equals' | 'gte';
  value?: string;
}
export type LeadCondition =
  | { kind: 'room'; roomKind: string }
  | { kind: 'activity'; activityType: string }
  | { kind: 'zone'; signal: string }
  | FieldCondition;

/** Extra points for something that a lead did. */
export interface LeadAction {
  id: string;
  label: string;
  points: number;
  /** Scores each time, up to `cap` times, and not once. */
  repeat: boolean;
  cap: number;
  when: LeadCondition;
}
export interface LeadSource {
  /** A pattern for the lead's source, without regard to case. */
  match: string;
  score: number;
  label: string;
}

export interface LeadScoring {
  /** Who set the numbers: `user`, `dashchat`, or `pack:` and its id. */
  origin: string;
  /** The share of each part in the score. */
  weights: Record<'source' | 'engagement' | 'recency', number>;
  /** What each event adds to the engagement part. */
  points: Record<'open' | 'click' | 'reply' | 'meeting', number>;
  /** Added to the score as a whole. */
  bonuses: Record<'workEmail' | 'phone' | 'attended' | 'noShow', number>;
  /** The least score of each letter. */
  bands: Record<'A' | 'B' | 'C' | 'D', number>;
  /** The source part of a lead whose source matches no row. */
  sourceDefault: number;
  sources: LeadSource[];
  actions: LeadAction[];
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The screen, a profile, a pack and the assistant all write it: read it through `_leadScoreCfg` alone. */
    leadScoring: object;
  }
}

export function _leadScoreDefaults(): LeadScoring {
  return {
    origin: 'default',
    weights: { source: 40, engagement: 45, recency: 15 },
    points: { open: 5, click: 12, reply: 30, meeting: 45 },
    bonuses: { workEmail: 3, phone: 2, attended: 10, noShow: -5 },
    bands: { A: 80, B: 65, C: 50, D: 35 },
    sourceDefault: 45,
    sources: [
      { match: 'referr|partner|intro', score: 90, label: 'Referral' },
      { match: 'demo|trial|quote|pricing', score: 85, label: 'Asked to talk' },
      { match: 'web|form|inbound', score: 70, label: 'Website' },
      { match: 'event|conference|open house', score: 60, label: 'Event' },
      { match: 'import|list|cold', score: 25, label: 'List' },
    ],
    actions: [],
  };
}

/** Whether a source's pattern can be run on every lead: it compiles, and repeats nothing in a way that could take for ever. */
export function _leadReOk(match: string): boolean {
  const repeats = match.match(/[*+{]/g)?.length ?? 0;
  if (match.length > 200 || repeats > 3 || /\)[*+{]|\\[1-9]/.test(match)) return false;
  try {
    return new RegExp(match, 'i') instanceof RegExp;
  } catch {
    return false;
  }
}

/** A source's pattern as it was typed, such as `Web | Fair |`: a blank beside the bar is no part of a source, and nothing at all is none. */
export const matchOf = (typed: unknown): string =>
  text(typed)
    .split('|')
    .flatMap((choice) => choice.trim() || [])
    .join('|');

/** Words are found as they stand, too: `Fair (Munich)` is no pattern to whoever types it. */
export function holdsMatch(source: string, match: string): boolean {
  const held = source.toLowerCase();
  return match.split('|').some((words) => held.includes(words.toLowerCase())) || new RegExp(match, 'i').test(source);
}

const fieldsOf = (value: unknown): Fields | undefined => (value && typeof value === 'object' ? (value as Fields) : undefined);
const labelIn = (labels: Labels, key: string): string | undefined => (Object.hasOwn(labels, key) ? labels[key] : undefined);

function within(value: unknown, least: number, most: number, otherwise: number): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.min(most, Math.max(least, number)) : otherwise;
}

function conditionOf(when: Fields): LeadCondition | null {
  const kind = text(when['kind']).toLowerCase();
  const [roomKind, signal] = [text(when['roomKind']).toLowerCase(), text(when['signal']).toLowerCase()];
  const [activityType, field] = [text(when['activityType']), text(when['field'])];
  if (kind === 'room' && roomKind) return { kind, roomKind };
  if (kind === 'activity' && activityType) return { kind, activityType };
  if (kind === 'zone' && labelIn(LEAD_ZONE_SIGNALS, signal)) return { kind, signal };
  if (kind !== 'field' || !field) return null;
  const { op, value } = when;
  return op === 'equals' || op === 'gte' ? { kind, field, op, value: String(value ?? '').slice(0, 120) } : { kind, field, op: 'set' };
}

/** The room kind, activity type, signal or field that a rule keys off. */
export function keyOf(when: LeadCondition): string {
  if (when.kind === 'room') return when.roomKind;
  return when.kind === 'activity' ? when.activityType : when.kind === 'zone' ? when.signal : when.field;
}

function inWords(when: LeadCondition): string {
  if (when.kind === 'activity') return `Logged a ${when.activityType}`;
  if (when.kind === 'field') return `${when.field} is set`;
  return labelIn(when.kind === 'room' ? LEAD_ROOM_KINDS : LEAD_ZONE_SIGNALS, keyOf(when)) ?? keyOf(when);
}

const asId = (words: string): string =>
  spelled(words)
    .replace(/[^a-z\d_]/g, '_')
    .slice(0, 40);

/** Null for a rule that lacks its points, or what its kind needs. */
export function _leadActionClean(given: unknown): LeadAction | null {
  const rule = fieldsOf(given) ?? {};
  const when = conditionOf(fieldsOf(rule['when']) ?? {});
  const points = within(rule['points'], -100, 100, NaN);
  if (!when || Number.isNaN(points)) return null;
  const id = asId(text(rule['id'])) || asId(`${when.kind}_${keyOf(when)}`);
  const label = text(rule['label']).slice(0, 80);
  const cap = within(Number(rule['cap']) || 3, 1, 20, 3);
  return { id, label: label && label !== id ? label : inWords(when), points, repeat: rule['repeat'] === true, cap, when };
}

function numbersOf<Name extends string>(stored: unknown, defaults: Record<Name, number>, least: number): Record<Name, number> {
  const read = Object.entries<number>(defaults).map(([name, value]) => [name, within(fieldsOf(stored)?.[name], least, 100, value)]);
  return Object.fromEntries(read);
}

function sourcesOf(stored: unknown): LeadSource[] {
  const rows = (Array.isArray(stored) ? stored : []).map((row) => fieldsOf(row) ?? {});
  return rows
    .map((row) => ({ match: matchOf(row['match']), score: within(row['score'], 0, 100, 45), label: text(row['label']).slice(0, 60) }))
    .filter(({ match }) => match && _leadReOk(match));
}

function actionsOf(stored: readonly unknown[]): LeadAction[] {
  const rules = stored.map(_leadActionClean).filter((rule) => rule !== null);
  return [...Map.groupBy(rules, ({ id }) => id).values()].map(([first]) => first!).slice(0, 40);
}

/** The numbers that leads are scored by, each of the right type and within its bounds, whoever stored them. */
export function _leadScoreCfg(config: Config): LeadScoring {
  const [stored, defaults] = [fieldsOf(config.leadScoring), _leadScoreDefaults()];
  if (!stored) return defaults;
  const sources = sourcesOf(stored['sources']);
  return {
    origin: text(stored['origin']) || 'user',
    weights: numbersOf(stored['weights'], defaults.weights, 0),
    points: numbersOf(stored['points'], defaults.points, -100),
    bonuses: numbersOf(stored['bonuses'], defaults.bonuses, -100),
    bands: numbersOf(stored['bands'], defaults.bands, 0),
    sourceDefault: within(stored['sourceDefault'] ?? NaN, 0, 100, defaults.sourceDefault),
    sources: sources.length ? sources : defaults.sources,
    actions: Array.isArray(stored['actions']) ? actionsOf(stored['actions']) : defaults.actions,
  };
}

export function _leadFieldHit(record: object, { field, op, value: wanted }: Omit<FieldCondition, 'kind'>): boolean {
  const value = (record as Fields)[field];
  const plain = (one: unknown): string =>
    String(one ?? '')
      .trim()
      .toLowerCase();
  if (op === 'equals') return plain(value) === plain(wanted);
  if (op === 'gte') return Number(value) >= Number(wanted);
  return Array.isArray(value) ? value.length > 0 : (value ?? '') !== '' && value !== false;
}
