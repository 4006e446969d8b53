/** A section heading, standing before the field at this place. */
export interface QuoteGroup {
  label: string;
  at: number;
}
export interface QuoteFields {
  fields: string[];
  groups: QuoteGroup[];
}

/** The most questions a zone asks for a quote, and the most headings among them. */
export const mostQuoteFields = 60;
/** Marks a heading that travels inside the list of fields. */
const headingMark = '## ';
const longestLabel = 60;

/** The heading that a line of a list is: empty while nothing stands behind its mark, undefined for a field. */
export function headingIn(line: string): string | undefined {
  const found = /^\s*##(?:\s+(.*))?$/s.exec(line);
  return found ? (found[1] ?? '').trim() : undefined;
}

/**
 * The pricing questions of a zone as its page reads them: labels alone, with the headings beside them. `clean` cuts a
 * text to a length; `where` names the caller in the log.
 */
export function _qfTrim(
  list: readonly unknown[],
  clean: (value: unknown, max: number) => string,
  where = 'publish',
  groups: readonly Partial<QuoteGroup>[] = [],
  log: (line: string) => void = console.warn,
): QuoteFields {
  const labelOf = (value: unknown): string => clean(value, longestLabel).trim();
  const { fields, headings, dropped } = takeHeadings(list, labelOf);
  for (const group of groups) {
    const label = labelOf(group.label);
    const at = Math.max(0, Math.min(Number(group.at ?? 0), fields.length));
    const isKnown = headings.some((one) => one.label === label && one.at === at);
    if (label && at < fields.length && !isKnown) headings.push({ label, at });
  }
  if (dropped) log(`[room] ${where} dropped ${dropped} quote metric field(s) — over the ${mostQuoteFields} cap`);
  return { fields, groups: headings.sort((a, b) => a.at - b.at).slice(0, mostQuoteFields) };
}

/** Lifts the headings out of a list; one that stands before no field goes. */
function takeHeadings(
  list: readonly unknown[],
  labelOf: (value: unknown) => string,
): { fields: string[]; headings: QuoteGroup[]; dropped: number } {
  const fields: string[] = [];
  const headings: QuoteGroup[] = [];
  let pending: string[] = [];
  let dropped = 0;
  for (const entry of list) {
    const text = String(entry ?? '');
    const heading = headingIn(text);
    const label = labelOf(heading ?? text);
    if (!label) continue;
    if (heading) pending.push(label);
    else if (fields.length === mostQuoteFields) dropped += 1;
    else {
      headings.push(...pending.map((heading) => ({ label: heading, at: fields.length })));
      pending = [];
      fields.push(label);
    }
  }
  return { fields, headings, dropped };
}

/** Fields and the headings beside them as one list, each heading as a line before its field. */
export function _qfMerge(fields: readonly (string | null | undefined)[] = [], groups: readonly Partial<QuoteGroup>[] = []): string[] {
  const headings = groups.flatMap(({ label, at }) => (label?.trim() ? { at: Number(at ?? 0), line: headingMark + label.trim() } : []));
  const before = (place: number): string[] => headings.filter(({ at }) => at === place).map(({ line }) => line);
  const after = headings.filter(({ at }) => at >= fields.length).sort((a, b) => a.at - b.at);
  return [...fields.flatMap((field, place) => [...before(place), field ?? '']), ...after.map(({ line }) => line)];
}
