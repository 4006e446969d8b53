/** What the sync asks of each CRM, and what all of their adapters do alike. */
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { ObjectKind, SyncFieldType } from '../../shared/plan.ts';
import type { Notes, Values } from '../../shared/sync.ts';

export interface SourceField {
  name: string;
  label: string;
  type: SyncFieldType;
  readOnly: boolean;
  /** The system's own bookkeeping: listed in the dry run, never imported. */
  system: boolean;
  options?: string[];
  refTo?: string;
}
export interface SourceObject {
  name: string;
  label: string;
  labelSingular: string;
  kind: ObjectKind;
  fields: SourceField[];
}
/** A choice is given by its label, several as a list, a reference as the other record's id. */
export interface SourceRow {
  id: string;
  updatedAt: string;
  /** When a deal began there. */
  startedAt?: string;
  /** The rows that were merged into it there. */
  mergedIds?: string[];
  /** The row that it was merged into, where the system goes on listing it: it is no record of its own any more. */
  mergedInto?: string;
  fields: Values;
}
/** `sent` holds each field that went out, as `list` will give it from now on; `notes` says by field why the others did not. */
export type Pushed = { ok: true; notes: Notes; sent: Values } | { ok: false; error: string; willPass?: boolean };

/** Something is wrong with the system, the way to it or the sign-in, and not with what was asked: the same may go later. */
export class SystemTrouble extends Error {}

/** The system has no such record, or has it no more. */
export class NotThere extends Error {}

export interface Adapter {
  id: string;
  label: string;
  /** What connects it. */
  hint: string;
  /** The field in which records keep their id there, where a one-way import from the same system knows them by it. */
  idField?: string;
  connected(config: Config): boolean;
  describe(config: Config): Promise<{ objects: SourceObject[] }>;
  list(config: Config, object: string, options: { cursor?: string | null }): Promise<{ rows: SourceRow[]; next: string | null }>;
  /** One record as it stands there now. */
  read?(config: Config, object: string, extId: string): Promise<SourceRow>;
  /** Never throws. `values` are the changes under the app's keys. Without it the system is only read. */
  push?(config: Config, object: string, extId: string, fields: Values, values: Values): Promise<Pushed>;
}

export interface Choice {
  label: string;
  value: string;
}
/** A field as an adapter keeps it: with the values that its choices are stored as. */
export interface Described extends Omit<SourceField, 'options'> {
  options: Choice[];
  /** A date with its time of day: the system refuses a bare day. */
  hasTime?: boolean;
}
export interface DescribedObject {
  label: string;
  one: string;
  kind: ObjectKind;
  fields: Map<string, Described>;
}

export function byName(fields: Described[]): Map<string, Described> {
  return new Map(fields.map((field) => [field.name, field]));
}

export function schemaOf(
  name: string,
  { label, one, kind, fields }: DescribedObject,
  adjust = (field: Described): Described => field,
): SourceObject {
  const told = ({ options, ...field }: Described): SourceField => ({
    ...field,
    ...(options.length && { options: options.map((choice) => choice.label) }),
  });
  return { name, label, labelSingular: one, kind, fields: [...fields.values()].map(adjust).map(told) };
}

export const patienceMs = 60_000;

export function requestOf(token: string, method: string, body?: object, headers: Record<string, string> = {}): RequestInit {
  const usual = { authorization: `Bearer ${token}`, accept: 'application/json', ...(body && { 'content-type': 'application/json' }) };
  return {
    method,
    headers: { ...usual, ...headers },
    signal: AbortSignal.timeout(patienceMs),
    ...(body && { body: JSON.stringify(body) }),
  };
}

/** A path under a system's address, or a whole address of that same system: its token goes nowhere else. */
export function addressIn(base: string, path: string): string {
  if (!/^https?:/i.test(path)) return base + path;
  if (new URL(path).origin !== new URL(base).origin) throw new Error('The next page was said to be at another address.');
  return path;
}

type Trouble = { message?: string; error?: { message?: string } };

/** What a system answered; a refusal fails with its name, the status and its own words. */
export async function answerOf<Answer>(system: string, asked: Promise<Response>): Promise<Answer> {
  const response = await asked.catch((error: unknown) => {
    throw new SystemTrouble(
      error instanceof TypeError ? `${system} can’t be reached. Check the connection and try again.` : reasonOf(error),
    );
  });
  const text = await response.text();
  let answer: unknown = {};
  try {
    answer = JSON.parse(text) ?? {};
  } catch {}
  if (response.ok) return answer as Answer;
  const [{ message, error } = {}] = [answer].flat() as Trouble[];
  const reason = String(message ?? error?.message ?? '').slice(0, 300);
  const willPass =
    [401, 408, 429].includes(response.status) || response.status >= 500 || (response.status === 403 && /limit/i.test(reason));
  throw new (willPass ? SystemTrouble : response.status === 404 ? NotThere : Error)(`${system} ${response.status}: ${reason}`);
}

export function labelOf({ options }: Described, value: unknown): string {
  return options.find((choice) => choice.value === String(value))?.label ?? String(value);
}

export function labelsOf(field: Described, values: unknown, separator = ';'): string[] {
  return String(values)
    .split(separator)
    .map((value) => labelOf(field, value));
}

export function labelled(options: Choice[], text: unknown): Choice | undefined {
  return options.find(
    ({ label }) =>
      label.toLowerCase() ===
      String(text ?? '')
        .trim()
        .toLowerCase(),
  );
}

/** What a field is sent as, and how it reads afterwards; or why it is not sent, where that needs saying. */
export type Writing = { value: unknown; readsAs?: unknown } | { note?: string };

export function oneChoice({ name, options }: Described, given: unknown): Writing {
  const choice = labelled(options, given) ?? options.find(({ value }) => value === String(given));
  return choice ? { value: choice.value, readsAs: choice.label } : { note: `${name}: "${String(given ?? '')}" is not one of its choices` };
}

/** The choices that a list names. A typed list is cut at its commas, and a choice may hold one of its own: "Food, beverages". */
function choicesIn(options: Choice[], items: readonly string[]): Choice[] {
  for (let count = items.length; count > 0; count -= 1) {
    const choice = labelled(options, items.slice(0, count).join(', '));
    if (choice) return [choice, ...choicesIn(options, items.slice(count))];
  }
  return items.length ? choicesIn(options, items.slice(1)) : [];
}

/** Items that name no choice are dropped. */
export function severalChoices({ options }: Described, given: unknown, separator = ';'): Writing {
  const items = Array.isArray(given) ? given.map((item) => String(item).trim()) : String(given ?? '').split(/\s*[;,]\s*/);
  const chosen = choicesIn(options, items.filter(Boolean));
  return { value: chosen.map(({ value }) => value).join(separator), readsAs: chosen.map(({ label }) => label) };
}

export function yesOrNo(given: unknown): Writing {
  const value = /^(?:yes|true|1)$/i.test(String(given));
  return { value, readsAs: value ? 'Yes' : 'No' };
}

/** An emptied number is sent as none, not as 0. For a size that is known only roughly, "51-200", the whole record would be refused. */
export function aNumber({ name }: Described, given: unknown): Writing {
  const text = String(given ?? '').replace(/[$,%\s]/g, '');
  if (!text) return { value: null };
  return Number.isFinite(Number(text)) ? { value: Number(text) } : { note: `${name}: "${String(given)}" is not a number` };
}

export function dayOf(given: unknown): string {
  return String(given ?? '').slice(0, 10);
}

/** A day as a date field takes it: with a time, the moment at which the day begins here. Empty for none. */
export function dateFor({ hasTime }: Described, given: unknown): string {
  const day = dayOf(given);
  const begins = hasTime ? new Date(`${day}T00:00`) : undefined;
  return begins && !Number.isNaN(begins.getTime()) ? begins.toISOString() : day;
}

export interface Change {
  body: Values;
  sent: Values;
  notes: Notes;
}

export function changeOf(fields: Values, write: (name: string, value: unknown) => Writing): Change {
  const change: Change = { body: {}, sent: {}, notes: {} };
  for (const [name, given] of Object.entries(fields)) {
    const writing = write(name, given);
    if ('value' in writing) {
      change.body[name] = writing.value;
      change.sent[name] = writing.readsAs ?? writing.value;
    } else if (writing.note) change.notes[name] = writing.note;
  }
  return change;
}

export function pushed(work: () => Promise<Change>): Promise<Pushed> {
  return work().then(
    ({ notes, sent }) => ({ ok: true, notes, sent }),
    (error: unknown) => failed(error),
  );
}

export function failed(error: unknown): Pushed {
  return { ok: false, error: reasonOf(error), willPass: error instanceof SystemTrouble };
}
