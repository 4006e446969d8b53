const densities = ['comfortable', 'compact'] as const;
const groupStyles = ['ruled', 'boxed', 'plain'] as const;
const bands = ['full', 'slim', 'card'] as const;
const mapStates = ['on', 'off'] as const;

/** How the card of a type's records is drawn. */
export interface CardDesign {
  v: 1;
  theme: string;
  /** A colour, or empty for the theme's own. */
  accent: string;
  density: (typeof densities)[number];
  groupStyle: (typeof groupStyles)[number];
  /** Where the record's band stands: in the page's header, large or slim, or inside the card. */
  band: (typeof bands)[number];
  headMap: (typeof mapStates)[number];
  /** The fields of the headline row. */
  hero: string[];
  groups: CardGroup[];
  /** The fields of the line under the record's name, in place of the usual ones. */
  sub?: string[];
}
export interface CardGroup {
  label: string;
  /** A field and how many of twelve columns it takes. */
  fields: [field: string, span: number][];
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The designs of built-in types; others keep theirs in their definition. */
    coreCardLayouts: { [type: string]: CardDesign };
    /** Per type, the fields that its records' cards leave out. */
    hiddenCardFields: { [type: string]: string[] };
  }
}

const most = { hero: 4, sub: 3, groups: 16, fields: 60, key: 80, label: 60, theme: 40 };
const usualSpan = 4;

/** A design as it may be stored, whatever was sent; null when that is no design at all. */
export function _cardLayoutClean(sent: unknown): CardDesign | null {
  if (!sent || typeof sent !== 'object' || Array.isArray(sent)) return null;
  const given = sent as Partial<Record<keyof CardDesign, unknown>>;
  const sub = listOf(given.sub).map(keyOf).filter(Boolean).slice(0, most.sub);
  return {
    v: 1,
    theme: textOf(given.theme, most.theme) || 'custom',
    accent: /^#[\da-f]{3,8}$/i.test(String(given.accent)) ? String(given.accent) : '',
    density: oneOf(densities, given.density),
    groupStyle: oneOf(groupStyles, given.groupStyle),
    band: oneOf(bands, given.band),
    headMap: oneOf(mapStates, given.headMap),
    hero: listOf(given.hero).map(keyOf).filter(Boolean).slice(0, most.hero),
    groups: listOf(given.groups)
      .slice(0, most.groups)
      .map(groupOf)
      .filter(({ label, fields }) => label || fields.length),
    ...(sub.length && { sub }),
  };
}

function groupOf(sent: unknown): CardGroup {
  const { label, fields } = (sent ?? {}) as { label?: unknown; fields?: unknown };
  const placed = listOf(fields)
    .slice(0, most.fields)
    .map((entry): [string, number] => {
      const { k, span: own } = (entry ?? {}) as { k?: unknown; span?: unknown };
      const [key, width] = Array.isArray(entry) ? (entry as unknown[]) : [k, own];
      const span = Number(width);
      return [keyOf(key), Number.isInteger(span) && span >= 1 && span <= 12 ? span : usualSpan];
    });
  return { label: textOf(label, most.label), fields: placed.filter(([key]) => key) };
}

function oneOf<Word extends string>(words: readonly [Word, ...Word[]], given: unknown): Word {
  return words.find((word) => word === given) ?? words[0];
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function keyOf(value: unknown): string {
  return textOf(value, most.key);
}

function textOf(value: unknown, longest: number): string {
  return typeof value === 'string' ? value.slice(0, longest).trim() : '';
}
