// How an account's customer zone is read, week by week, for a partner who is on that zone too.
import { localDay, localDayOf } from '#book/records/shared/calendar-day.ts';
import { counted } from '#core/shared/counted.ts';
import { isHousekeeping, type Act } from '#zones/hub/shared/acts.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { WorkFact } from '#zones/hub/shared/work.ts';
import { dayText } from '#zones/work-zones/shared/updates.ts';
import { zoneOf } from './shared-parts.ts';

const most = { weeks: 12, people: 8, pages: 6 };

/** Visits, sections read, documents and media opened, and questions or requests. */
export type Counts = Record<'v' | 't' | 'd' | 'q', number>;
export interface ZoneSummary {
  url: string;
  invited: number;
  came: number;
  first: string;
  last: string;
  tot: Counts;
  /** `w` is the Monday of the week. */
  weeks: (Counts & { w: string })[];
  /** Visits of people who are not invited by name. */
  other: number;
  people: (Counts & { name: string; title: string; last: string; wk: number[] })[];
  pages: { label: string; n: number }[];
}

export interface PartnerOnZone {
  name?: string;
  emails: readonly string[];
  domain?: string;
}
const plain = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .toLowerCase();

/** The accounts on whose zones the partner is listed or reads. */
export function partnerOnZones(zones: readonly Zone[], partner: PartnerOnZone): { [cid: string]: true } {
  const [name, domain] = [plain(partner.name), plain(partner.domain).replace(/^www\./, '')];
  const emails = new Set(partner.emails.map(plain).filter(Boolean));
  if (!name && !domain && !emails.size) return {};
  const isIn = ({ content = {} }: Zone): boolean =>
    (content.partners ?? []).some(({ org, email }) => (name && plain(org) === name) || emails.has(plain(email))) ||
    Object.values(content.viewers ?? {}).some(
      ({ kind, email }) => kind === 'partner' && (emails.has(plain(email)) || (domain !== '' && plain(email).split('@')[1] === domain)),
    );
  const accounts = [...new Set(zones.flatMap(({ entityId }) => entityId || []))];
  return Object.fromEntries(
    accounts.flatMap((cid) => {
      const zone = zoneOf(zones, cid);
      return zone && isIn(zone) ? [[cid, true as const]] : [];
    }),
  );
}

const count = (value: unknown): number => (Number.isFinite(value) ? Math.min(99_999, Math.max(0, Math.round(value as number))) : 0);
const dayOf = (value: unknown): string => (/^\d{4}-\d{2}-\d{2}/.test(cut(value, 10)) ? cut(value, 10) : '');
const countsOf = (given: Partial<Counts> = {}): Counts => ({ v: count(given.v), t: count(given.t), d: count(given.d), q: count(given.q) });

/** Within the bounds of a page; nothing without a single week. */
export function clean(given: Partial<ZoneSummary> | null | undefined): ZoneSummary | undefined {
  const weeks = firstOf(given?.weeks, most.weeks).flatMap((week) => (dayOf(week.w) ? { w: dayOf(week.w), ...countsOf(week) } : []));
  if (!given || !weeks.length) return undefined;
  return {
    url: /^https?:\/\/\S+$/i.test(given.url ?? '') ? cut(given.url, 400) : '',
    invited: count(given.invited),
    came: count(given.came),
    first: dayOf(given.first),
    last: dayOf(given.last),
    tot: countsOf(given.tot),
    weeks,
    other: count(given.other),
    people: firstOf(given.people, most.people).flatMap((one) =>
      one.name
        ? {
            name: cut(one.name, 90),
            title: cut(one.title, 90),
            last: dayOf(one.last),
            wk: firstOf(one.wk, most.weeks).map(count),
            ...countsOf(one),
          }
        : [],
    ),
    pages: firstOf(given.pages, most.pages).flatMap(({ label, n }) => (label ? { label: cut(label, 60), n: count(n) } : [])),
  };
}

const counterOf: { readonly [kind: string]: keyof Counts } = {
  view: 'v',
  tab: 't',
  doc: 'd',
  media: 'd',
  download: 'd',
  question: 'q',
  quote: 'q',
  request: 'q',
};
function tally(acts: readonly Act[]): Counts {
  const counts = countsOf();
  for (const { kind } of acts) if (Object.hasOwn(counterOf, kind)) counts[counterOf[kind]!] += 1;
  return counts;
}

function mondayOf(at: string): string {
  const day = new Date(at);
  day.setDate(day.getDate() - ((day.getDay() + 6) % 7));
  return Number.isNaN(day.getTime()) ? '' : localDay(day);
}

/** What the customer's own people did there. */
export function summaryOf({ activity = [], content = {}, url = '' }: Zone): ZoneSummary | undefined {
  const customers = Object.entries(content.viewers ?? {}).filter(([, { kind, internal }]) => !internal && (!kind || kind === 'buyer'));
  const refs = new Set(customers.map(([ref]) => ref));
  const others = new Set(Object.keys(content.viewers ?? {}).filter((ref) => !refs.has(ref)));
  const acts = activity.filter((act) => act && !isHousekeeping(act) && Object.hasOwn(counterOf, act.kind) && !others.has(act.ref ?? ''));
  const times = acts.map(({ at }) => at).sort();
  const byWeek = Map.groupBy(acts, ({ at }) => mondayOf(at));
  const weeks = [...byWeek.keys()].filter(Boolean).sort().slice(-most.weeks);
  const people = customers.flatMap(([ref, { name = '', role = '' }]: [string, Viewer]) => {
    const own = acts.filter((act) => act.ref === ref);
    const last =
      own
        .map(({ at }) => at)
        .sort()
        .at(-1) ?? '';
    return own.length
      ? { name, title: role, last, wk: weeks.map((week) => own.filter(({ at }) => mondayOf(at) === week).length), ...tally(own) }
      : [];
  });
  const pages = [
    ...Map.groupBy(
      acts.filter(({ kind, label }) => kind === 'tab' && label),
      ({ label }) => label ?? '',
    ),
  ];
  return clean({
    url,
    invited: customers.length,
    came: people.length,
    first: localDayOf(times[0] ?? ''),
    last: localDayOf(times.at(-1) ?? ''),
    tot: tally(acts),
    weeks: weeks.map((w) => ({ w, ...tally(byWeek.get(w) ?? []) })),
    other: acts.filter(({ kind, ref }) => kind === 'view' && !refs.has(ref ?? '')).length,
    people: people.sort((a, b) => b.last.localeCompare(a.last)).map((one) => ({ ...one, last: localDayOf(one.last) })),
    pages: pages.map(([label, { length }]) => ({ label, n: length })).sort((a, b) => b.n - a.n),
  });
}

const told = ({ v, t, d, q }: Counts): string =>
  [
    counted(v, 'visit'),
    t > 0 && `${counted(t, 'section')} read`,
    d > 0 && `${counted(d, 'document')} opened`,
    q > 0 && counted(q, 'question'),
  ]
    .filter(Boolean)
    .join(', ');

/** As lines of the account's page. */
export function factsOf({ invited, came, tot, last, weeks, people, pages }: ZoneSummary): WorkFact[] {
  const recent = weeks.slice(-4).map((week) => `Week of ${dayText(week.w)}: ${told(week)}`);
  return [
    { title: `${came} of ${counted(invited, 'person', 'people')} came to their zone`, text: [told(tot), ...recent].join('\n'), at: last },
    ...people.slice(0, 4).map((one) => ({ title: one.name, text: [one.title, told(one)].filter(Boolean).join(' · '), at: one.last })),
    ...(pages.length ? [{ title: 'Read most', text: pages.map(({ label, n }) => `${label} (${n})`).join(', ') }] : []),
  ];
}
