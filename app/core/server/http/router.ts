import type { Answered } from '../feature.ts';

interface Place {
  method: string;
  path: string;
}
export interface Found<Entry = Answered> {
  entry: Entry;
  /** What the path itself says: the values of its `:name` parts. */
  named: Record<string, string>;
}
export type Router<Entry> = (method: string, path: string) => Found<Entry> | undefined;

/** One part of a path, with what may follow it. */
interface Step {
  fixed: Map<string, Step>;
  any?: Step;
  end?: End;
}
interface End {
  entry: Place;
  /** The `:name` parts and where in the path they stand. */
  names: [name: string, index: number][];
}

/** A fixed path beats a pattern; two answers to one route stop the start. */
export function makeRouter<Entry extends Place>(entries: Entry[]): Router<Entry> {
  const roots = new Map<string, Step>();
  for (const entry of entries) {
    let step = stepTo(roots, entry.method);
    const names: End['names'] = [];
    for (const [index, part] of entry.path.split('/').entries()) {
      if (!index) continue;
      if (part.startsWith(':')) names.push([part.slice(1), index]);
      step = part.startsWith(':') ? (step.any ??= { fixed: new Map() }) : stepTo(step.fixed, part);
    }
    if (step.end) throw new Error(`two answers to ${entry.method} ${entry.path}`);
    step.end = { entry, names };
  }
  return (method, path) => {
    const root = roots.get(method);
    const parts = path.split('/');
    const end = root && walk(root, parts, 1);
    if (!end) return undefined;
    const named: Record<string, string> = {};
    for (const [name, index] of end.names) named[name] = decodeURIComponent(parts[index]!);
    return { entry: end.entry as Entry, named };
  };
}

function stepTo(steps: Map<string, Step>, part: string): Step {
  const known = steps.get(part);
  if (known) return known;
  const step = { fixed: new Map() };
  steps.set(part, step);
  return step;
}

function walk(step: Step, parts: string[], index: number): End | undefined {
  const part = parts[index];
  if (part === undefined) return step.end;
  const next = step.fixed.get(part);
  return (next && walk(next, parts, index + 1)) ?? (step.any && part ? walk(step.any, parts, index + 1) : undefined);
}
