import { expect, onTestFinished, test } from 'vitest';
import type { z } from 'zod';
import type { Answered } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from './features.server.ts';

/** What fits a field and still means nothing there, or something else than its writer thought of. */
const odd = ['constructor', '', 'a\'b"c%', '../../x', 'Comp-1', '-1', 'company', '\u{1F600}['];
type Definition = z.core.$ZodTypeDef & {
  shape?: Record<string, z.ZodType>;
  element?: z.ZodType;
  innerType?: z.ZodType;
  valueType?: z.ZodType;
  in?: z.ZodType;
  options?: z.ZodType[];
  entries?: Record<string, string>;
  values?: unknown[];
};

/** A value that a schema takes, as far as its form goes; each turn gives each text another. */
function oddValue(schema: z.ZodType, turn: { at: number }): unknown {
  const { type, shape = {}, element, innerType, valueType, in: given, options, entries, values } = schema._zod.def as Definition;
  const text = odd[(turn.at += 1) % odd.length]!;
  const inner = innerType ?? given ?? options?.[turn.at % options.length];
  if (type === 'object') return Object.fromEntries(Object.entries(shape).map(([field, one]) => [field, oddValue(one, turn)]));
  if (type === 'array') return [oddValue(element!, turn)];
  if (type === 'record') return { [text]: oddValue(valueType!, turn) };
  if (type === 'optional' && turn.at % 3 === 0) return undefined;
  if (inner) return oddValue(inner, turn);
  if (type === 'number') return turn.at % 5;
  if (type === 'boolean') return turn.at % 2 === 0;
  return entries ? Object.values(entries)[0] : values ? values[0] : type === 'custom' ? 'company' : text;
}

async function ask(app: TestApp, { method, path, sent, rawBody }: Answered, at: number): Promise<string> {
  const fields = Object.entries((oddValue(sent, { at }) ?? {}) as object).filter(([, value]) => value !== undefined);
  const named = Object.fromEntries(fields);
  const address = path.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(String(named[name] ?? 'x')) || 'x');
  const query = new URLSearchParams(
    fields.map(([field, value]) => [field, typeof value === 'object' ? JSON.stringify(value) : String(value)]),
  );
  const body = rawBody ? odd[at % odd.length] : JSON.stringify(named);
  const answer = await app.request(method === 'GET' || rawBody ? `${address}?${query}` : address, {
    method,
    ...(method !== 'GET' && { body }),
  });
  return answer.status === 500 ? `${method} ${path}: ${await answer.text()}` : (await answer.body?.cancel(), '');
}

/** They open programs of this computer, print, lock the app or never end. */
const leftOut =
  /^\/(?:events|api\/(?:lock|policy|run|print|apps\/open|save-eml|export\/contacts-app|(?:data-|nam-)?report-(?:pdf|eml)|spotlight|teamsync\/qbr\/pdf)\b)/;

// It asks each of a thousand routes eight times.
test('no route fails over what it was not made for', { timeout: 240_000 }, async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  app.fetch = () => Promise.reject(new Error('nothing leaves the test'));
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow' });
  const routes = features.flatMap((feature) => feature.routes ?? []).filter(({ path }) => !leftOut.test(path));
  const failed = new Set<string>();
  for (const route of routes) for (const fault of await Promise.all(odd.map((_, at) => ask(app, route, at)))) failed.add(fault);
  failed.delete('');
  expect([...failed]).toEqual([]);
});
