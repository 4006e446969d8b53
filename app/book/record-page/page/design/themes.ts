import type { CardDesign, CardGroup } from '#book/records/shared/card-design.ts';

type Bucket = 'money' | 'long' | 'reach' | 'date' | 'id' | 'rest';

/** What a field holds, as its key tells. */
const _CL_RE: { readonly [Kind in Exclude<Bucket, 'rest'>]: RegExp } = {
  money: /amount|price|cost|revenue|budget|salary|value$|total|fee|rate$|^(arr|mrr|acv|tcv)$|(Arr|Mrr|Acv|Tcv)$/i,
  long: /description|notes?$|summary|about|comment|details$|message|terms$|bio$/i,
  reach: /email|phone|mobile|fax|website|url$|linkedin|address|(?<!capa)city$|state$|zip|postal|country|location|street/i,
  date: /[Dd]ate|[Dd]eadline|[Dd]ue$|[Bb]irthday|[Aa]nniversary|(At|On)$|_(at|on)$/,
  id: /number$|(^|_)no$|No$|id$|code|sku|serial|reference|ref$|mls|vin$|license/i,
};
const byType: { readonly [type: string]: Bucket } = {
  currency: 'money',
  url: 'reach',
  email: 'reach',
  phone: 'reach',
  date: 'date',
};

function bucketOf(key: string, type: string): Bucket {
  if (Object.hasOwn(byType, type)) return byType[type]!;
  return (Object.keys(_CL_RE) as Exclude<Bucket, 'rest'>[]).find((kind) => _CL_RE[kind].test(key)) ?? 'rest';
}

/** How many of twelve columns a field usually needs. */
export function _clGuessSpan(key: string, type = ''): number {
  if (_CL_RE.long.test(key)) return 12;
  if (type === 'url' || /email|address|url$|website|linkedin/i.test(key)) return 6;
  return type === 'pill' || /zip|state$|qty|count/i.test(key) ? 3 : 4;
}

type Groups = readonly (readonly [label: string, ...buckets: Bucket[]])[];
interface Theme {
  label: string;
  hero: readonly ('pill' | 'money' | 'date')[];
  groups: Groups;
}

const usual = ['pill', 'money', 'date'] as const;
export const themes: { readonly [theme: string]: Theme } = {
  record: {
    label: 'Record',
    hero: usual,
    groups: [
      ['Details', 'rest', 'id'],
      ['Where', 'reach'],
      ['Money', 'money'],
      ['Dates', 'date'],
      ['Notes', 'long'],
    ],
  },
  ledger: {
    label: 'Ledger',
    hero: ['money', 'pill', 'date'],
    groups: [
      ['Amounts', 'money'],
      ['Reference', 'id', 'rest'],
      ['Dates', 'date'],
      ['Where', 'reach'],
      ['Notes', 'long'],
    ],
  },
  asset: {
    label: 'Asset',
    hero: usual,
    groups: [
      ['What it is', 'id', 'rest'],
      ['Lifecycle', 'date'],
      ['Cost', 'money'],
      ['Where', 'reach'],
      ['Notes', 'long'],
    ],
  },
  directory: {
    label: 'Directory',
    hero: usual,
    groups: [
      ['Reach them', 'reach'],
      ['Details', 'id', 'rest'],
      ['Money', 'money'],
      ['Dates', 'date'],
      ['Notes', 'long'],
    ],
  },
  compact: { label: 'Compact', hero: [], groups: [] },
};

const plain = { v: 1, accent: '', density: 'comfortable', groupStyle: 'ruled', band: 'full', headMap: 'on' } as const;

/** The arrangement that a theme begins with, for fields that nobody has arranged. */
export function _clThemeBuild(
  theme: string | undefined,
  fields: readonly string[],
  fieldTypes: { readonly [field: string]: string } = {},
): CardDesign {
  const typeOf = (key: string): string => fieldTypes[key] ?? '';
  const keys = fields.filter((key) => key.toLowerCase() !== 'name');
  if (theme === 'compact') {
    return {
      ...plain,
      theme,
      density: 'compact',
      groupStyle: 'plain',
      hero: [],
      groups: [{ label: '', fields: keys.map((key): [string, number] => [key, 3]) }],
    };
  }
  const inBucket = Map.groupBy(keys, (key) => bucketOf(key, typeOf(key)));
  const stats = { pill: keys.find((key) => typeOf(key) === 'pill'), money: inBucket.get('money')?.[0], date: inBucket.get('date')?.[0] };
  const { hero, groups } = themes[theme ?? ''] ?? themes['record']!;
  const filled = groups.map(([label, ...buckets]): CardGroup => ({
    label,
    fields: buckets.flatMap((bucket) => inBucket.get(bucket) ?? []).map((key) => [key, _clGuessSpan(key, typeOf(key))]),
  }));
  return {
    ...plain,
    theme: theme || 'record',
    hero: [...new Set(hero.flatMap((stat) => stats[stat] ?? []))],
    groups: filled.filter((group) => group.fields.length),
  };
}
