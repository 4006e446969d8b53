import type { z } from 'zod';
import { workedMs } from '#core/shared/testing.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';

type Definition = z.core.$ZodTypeDef & {
  shape?: Record<string, z.ZodType>;
  element?: z.ZodType;
  items?: z.ZodType[];
  innerType?: z.ZodType;
  keyType?: z.ZodType;
  valueType?: z.ZodType;
  in?: z.ZodType;
  options?: z.ZodType[];
};

/** What fits a field and still means nothing there, or something else than its writer thought of. */
const oddTexts =
  `constructor||a'b"c%|../../x|Comp-1|-1|company|😀[|__proto__|null|true|javascript:x|ann@quill.example|2026-02-30|2026-02-03|\
2026-02-03T25:00:00Z|09:61|#fff|https://quill.example/a?b=%|data:image/png;base64,AAAA|${'0'.repeat(24)}|${'f'.repeat(64)}`.split('|');
const oddObjects = [{}, { id: null }, { id: 'Comp-1', type: 7, name: {}, items: 'x', text: [null] }];
const odd: readonly unknown[] = [...oddTexts, null, 0, -1, 0.5, 1e308, 2 ** 53, true, false, ...oddObjects, [], [null], [[]], [{}], [7]];
const wrong: readonly unknown[] = [{ length: -1 }, null, 7, [null], 'x', [['__proto__']], true];
/** On these a careless expression or loop takes minutes. */
const endless: readonly string[] = 'a| |<|(|"|\n|@|a.|-|0|<a |&|\\|%25|http://a|é, |[[|<!--'
  .split('|')
  .map((text) => text.repeat(100_000 / text.length))
  .flatMap((text) => [text, `${text}!`]);

/** Routes that a test leaves alone: they open programs of this computer, print, lock the app or never end. */
export const actsOutside: RegExp =
  /^\/(?:events|api\/(?:lock|policy|run|print|apps\/open|save-eml|export\/contacts-app|(?:data-|nam-)?report-(?:pdf|eml)|spotlight|teamsync\/qbr\/pdf)\b)/;

/** `at` goes up with each value, so that no two fields get the same one. */
interface Turn {
  at: number;
  texts: 'odd' | 'endless';
}
const known = new WeakMap<z.ZodType, unknown[]>();

function fitting(schema: z.ZodType, texts: Turn['texts']): unknown[] {
  if (texts === 'endless' && schema.safeParse(endless[0]).success) return [...endless];
  const values = known.get(schema) ?? odd.filter((value) => schema.safeParse(value).success);
  known.set(schema, values);
  return values;
}

/** A value that a schema takes. */
function taken(schema: z.ZodType, turn: Turn): unknown {
  const { type, shape, element, items, innerType, keyType, valueType, in: given, options } = schema._zod.def as Definition;
  const at = (turn.at += 1);
  if (shape) return Object.fromEntries(Object.entries(shape).map(([field, one]) => [field, taken(one, turn)]));
  if (type === 'array') return [taken(element!, turn)];
  if (type === 'tuple') return items!.map((one) => taken(one, turn));
  if (type === 'record') return { [String(taken(keyType!, turn))]: taken(valueType!, turn) };
  if (type === 'optional' && at % 3 === 0) return undefined;
  const inner = innerType ?? given ?? options?.[at % options.length];
  const value = inner && taken(inner, turn);
  if (inner && schema.safeParse(value).success) return value;
  const values = [...fitting(schema, turn.texts), ...(schema._zod.values ?? [])];
  return values.length ? values[at % values.length] : 'x';
}

/** The fields of a hostile request: they fit the schema, hold texts without an end, or are of other types. */
export function hostile(schema: z.ZodType, kind: Turn['texts'] | 'wrong', at: number): Record<string, unknown> {
  const { shape = {} } = schema._zod.def as Definition;
  if (kind === 'wrong') return Object.fromEntries(Object.keys(shape).map((field, index) => [field, wrong[(at + index) % wrong.length]]));
  return onlyGiven(Object(taken(schema, { at, texts: kind })));
}

export interface Place {
  method: string;
  path: string;
  rawBody?: boolean;
}

/** Where and how these fields are sent; an address holds only so much of them. */
export function requestWith({ method, path, rawBody }: Place, fields: Record<string, unknown>): { path: string; init: RequestInit } {
  const asText = (value: unknown): string => (typeof value === 'object' ? JSON.stringify(value) : String(value)).slice(0, 3000);
  const address = path.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(asText(fields[name] ?? 'x')) || 'x');
  const query = new URLSearchParams(Object.entries(fields).map(([field, value]): [string, string] => [field, asText(value)]));
  const isInBody = method !== 'GET' && !rawBody;
  return {
    path: isInBody ? address : `${address}?${query}`.slice(0, 12_000).replace(/%\w?$/, ''),
    init: {
      method,
      redirect: 'manual',
      ...(method !== 'GET' && { body: rawBody ? asText(Object.values(fields)[0]) : JSON.stringify(fields) }),
    },
  };
}

/** What a sentence for people never holds. */
const jargon =
  /\n\s+at |Error:|Cannot (?:read|set|convert|destructure|access)|is not (?:a function|iterable|defined|a constructor)|SQLITE_|Unexpected (?:token|end|non)|\[object |call stack|no such (?:table|column)|constraint failed|Invalid (?:array length|time value)|\bE[A-Z]{5,}: /;

/** Why an answer is none for people, or took the server more work than `mostMs`; empty when all is well. */
export async function faultOf(ask: () => Promise<Response>, mostMs: number = Infinity, isAgain: boolean = false): Promise<string> {
  const before = workedMs();
  const answer = await ask();
  const said = await answer.text();
  const ms = workedMs() - before;
  const { ok = answer.status < 400, error = said } = said.startsWith('{') ? (JSON.parse(said) as { ok?: boolean; error?: string }) : {};
  if (answer.status === 500 || (!ok && (!said || jargon.test(error.slice(0, 2000))))) return `${answer.status} ${error.slice(0, 300)}`;
  if (ms <= mostMs) return '';
  // What an earlier request set off may have run meanwhile.
  return isAgain ? `${Math.round(ms)} ms of work` : faultOf(ask, mostMs, true);
}
