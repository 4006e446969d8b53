/** What a normal deal looks like: the four numbers that an account's engagement is read against. */

export interface Numbers {
  cycleDays: number;
  meetings: number;
  /** How many of their people take part. */
  contacts: number;
  replyDays: number;
}
export interface Baseline extends Numbers {
  source: 'product' | 'overall' | 'preset';
  /** Names the basis, in a reading's last line. */
  label: string;
  productId?: string;
}
/** New business, or a customer who has bought before. */
export type DealKind = 'new' | 'existing';

export type Answers = { [Kind in DealKind]?: Numbers };
export interface Baselines {
  preset?: string;
  /** The product whose answers apply to a deal that names none. */
  main?: string;
  /** `with` names the product whose answers this one shares. */
  products?: { [productId: string]: Answers & { with?: string } };
  overall?: Answers;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    engagementBaselines: Baselines;
  }
}

export type Preset = Numbers & { label: string };
const mid: Preset = { label: 'About three months', cycleDays: 90, meetings: 4, contacts: 3, replyDays: 3 };
export const PRESETS: { readonly [key: string]: Preset } = {
  quick: { label: 'A few weeks', cycleDays: 21, meetings: 2, contacts: 1, replyDays: 1.5 },
  mid,
  long: { label: 'Half a year', cycleDays: 180, meetings: 8, contacts: 5, replyDays: 4 },
  enterprise: { label: 'A year or more', cycleDays: 365, meetings: 14, contacts: 8, replyDays: 5 },
};

export const presetKey = (key: unknown): string => (typeof key === 'string' && Object.hasOwn(PRESETS, key) ? key : 'mid');

export function within(value: unknown, least: number, most: number, otherwise: number): number {
  return typeof value === 'number' && !Number.isNaN(value) ? Math.min(most, Math.max(least, value)) : otherwise;
}

export function cleanBaseline(given: unknown, fallback: Numbers = mid): Numbers {
  const { cycleDays, meetings, contacts, replyDays } = Object(given) as Partial<Numbers>;
  return {
    cycleDays: Math.round(within(cycleDays, 3, 720, fallback.cycleDays)),
    meetings: within(meetings, 1, 60, fallback.meetings),
    contacts: within(contacts, 1, 40, fallback.contacts),
    replyDays: within(replyDays, 0.25, 30, fallback.replyDays),
  };
}

/** Who has bought before decides sooner, and with fewer people. */
export function existingFrom({ cycleDays, meetings, contacts, replyDays }: Numbers): Numbers {
  return {
    cycleDays: Math.max(3, Math.round(cycleDays / 2)),
    meetings: Math.max(1, Math.round(meetings * 0.6)),
    contacts: Math.max(1, Math.round(contacts * 0.7)),
    replyDays,
  };
}

/** Of a deal's products the one with the longest cycle counts; then the overall answers; then the preset. */
export function baselineFor(baselines: Baselines | undefined, productIds: readonly string[] | undefined, kind: string): Baseline {
  const { main, products, overall } = baselines ?? {};
  const preset = PRESETS[presetKey(baselines?.preset)] ?? mid;
  const isExisting = kind === 'existing';
  function from(answers: Answers | undefined, label: string): (Numbers & { label: string }) | undefined {
    const own = answers?.[isExisting ? 'existing' : 'new'];
    if (own) return { ...cleanBaseline(own, preset), label };
    return answers?.new && { ...existingFrom(cleanBaseline(answers.new, preset)), label: `${label}, adjusted for an existing customer` };
  }

  const named = productIds?.filter(Boolean) ?? [];
  const ofProducts = (named.length || !main ? named : [main]).flatMap((productId): Baseline[] => {
    const entry = products?.[productId];
    const found = from((entry?.with && products?.[entry.with]) || entry, 'your answers for this product');
    return found ? [{ ...found, source: 'product', productId }] : [];
  });
  const [longest] = ofProducts.toSorted((a, b) => b.cycleDays - a.cycleDays);
  if (longest) return longest;
  const general = from(overall, 'your overall answers');
  if (general) return { ...general, source: 'overall' };
  const label = `a standard sale of ${preset.label.toLowerCase()}, until you set your own${isExisting ? '; adjusted for an existing customer' : ''}`;
  return { ...(isExisting ? existingFrom(preset) : cleanBaseline(preset)), source: 'preset', label };
}

/** The baselines as they are saved, of whatever was sent. */
export function cleanBaselines(sent: Baselines): Baselines {
  const preset = presetKey(sent.preset);
  const short = (id: unknown): string =>
    String(id ?? '')
      .trim()
      .slice(0, 64);
  const answersIn = (given: Answers | undefined): Answers => ({
    ...(given?.new && { new: cleanBaseline(given.new, PRESETS[preset]) }),
    ...(given?.existing && { existing: cleanBaseline(given.existing, PRESETS[preset]) }),
  });
  const products = Object.entries(sent.products ?? {})
    .map(([id, entry]) => {
      const shared = short(entry?.with);
      return [short(id), { ...answersIn(entry), ...(shared && shared !== short(id) && { with: shared }) }] as const;
    })
    .filter(([id, entry]) => id && Object.keys(entry).length);
  return { preset, main: short(sent.main), products: Object.fromEntries(products), overall: answersIn(sent.overall) };
}
