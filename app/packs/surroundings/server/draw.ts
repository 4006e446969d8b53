/** The reading as HTML: with gauges for a window of the app and a buyer's page, in plain lines for mail. */
import { phrase } from '#core/shared/phrase.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _cfDayOf, shownForm } from '#book/records/shared/calendar-day.ts';
import { _liEsc, _liIcon, _liRing, type Palette } from '#packs/homes/server/door.ts';
import type { LocalInsights, Property } from '#packs/homes/shared/home-records.ts';
import { nearbyKinds, sectionTitles, type Air, type HomePoint, type NearbyKind, type SectionKey } from '../shared/surroundings.ts';

const kinds: Readonly<Record<NearbyKind, readonly [label: string, icon: string]>> = {
  grocery: ['Groceries', 'shop'],
  park: ['Parks', 'tree'],
  cafe: ['Cafés', 'sun'],
  restaurant: ['Restaurants', 'star'],
  pharmacy: ['Pharmacies', 'shield'],
  clinic: ['Doctors', 'people'],
  gym: ['Gyms', 'walk'],
  transit: ['Transit stops', 'car'],
};
const icons: Readonly<Record<SectionKey, string>> = { schools: 'school', nearby: 'walk', air: 'air', crime: 'shield' };
const keys = Object.keys(sectionTitles) as SectionKey[];

/** The air of one hour, which stands on pages that are read weeks later. */
const airDay = ({ at }: Air): string => (_cfDayOf(at) ? shownForm(_cfDayOf(at)) : '');

const count = (value: number): string => value.toLocaleString('en-US');

/** A section in words, one line each. */
function linesOf({ schools, nearby, air, crime }: LocalInsights, key: SectionKey): string[] {
  if (key === 'schools')
    return (schools ?? []).map(({ name, level, grades, dist, ratio }) =>
      [
        name,
        [level, grades && `grades ${grades}`].filter(Boolean).join(', '),
        dist !== undefined && `${dist} mi`,
        ratio && `${ratio} pupils a teacher`,
      ]
        .filter(Boolean)
        .join(' · '),
    );
  if (key === 'nearby')
    return nearbyKinds.flatMap((kind) => {
      const [count, nearest] = [nearby?.counts[kind] ?? 0, nearby?.nearest[kind]];
      return count
        ? [
            `${kinds[kind][0]}: ${count} within 3 miles${nearest ? `, the nearest ${phrase('', nearest.name, ' ')}at ${nearest.dist} mi` : ''}`,
          ]
        : [];
    });
  if (key === 'air') return air?.aqi === undefined ? [] : [`${air.band} (${air.aqi} on the US index)${phrase(' on ', airDay(air))}`];
  const rate = (label: string, own?: number, us?: number): string[] =>
    own === undefined
      ? []
      : [`${label}: ${count(own)} for each 100,000 people in ${crime?.year}${us ? `, ${count(us)} in the whole country` : ''}`];
  return crime?.none || !crime
    ? []
    : [
        ...rate('Violent', crime.violent, crime.usViolent),
        ...rate('Against property', crime.property, crime.usProperty),
        phrase('Reported by ', crime.agency),
      ].filter(Boolean);
}

function gauges(pal: Palette, { nearby, air }: LocalInsights): string {
  const rings = nearbyKinds.flatMap((kind) => {
    const count = nearby?.counts[kind] ?? 0;
    const [label, icon] = kinds[kind];
    return count
      ? [
          _liRing(pal, {
            value: Math.min(count, 20),
            max: 20,
            text: String(count),
            label,
            sub: `${nearby!.within1[kind]} within a mile`,
            icon,
          }),
        ]
      : [];
  });
  const aqi = air?.aqi;
  if (aqi !== undefined) {
    const color = aqi <= 50 ? pal.good : aqi <= 100 ? pal.warn : pal.bad;
    rings.push(
      _liRing(pal, {
        value: Math.max(4, Math.min(aqi, 200)),
        max: 200,
        text: String(aqi),
        label: sectionTitles.air,
        sub: [air!.band, airDay(air!)].filter(Boolean).join(', '),
        color,
        icon: 'air',
      }),
    );
  }
  return rings.length ? `<div style="display:flex;flex-wrap:wrap;gap:14px">${rings.join('')}</div>` : '';
}

export function drawReading(pal: Palette, reading: LocalInsights, rich: boolean): string {
  const { place, countyName } = (reading.where ?? {}) as Partial<HomePoint>;
  const where = [place, countyName].filter(Boolean).join(', ');
  const sections = keys.flatMap((key) => {
    const lines = linesOf(reading, key);
    // The gauges show these already.
    if (!lines.length || (rich && (key === 'nearby' || key === 'air'))) return [];
    const since = reading.stale?.[key];
    const old = since ? ` <span style="font-weight:400;color:${pal.muted}">as of ${shownForm(since.slice(0, 10))}</span>` : '';
    const items = lines.map((line) => `<li>${_liEsc(line)}</li>`).join('');
    return [
      `<div style="margin-top:14px"><b style="color:${pal.text}">${rich ? `${_liIcon(icons[key], 14, pal.dim)} ` : ''}${sectionTitles[key]}${old}</b><ul style="margin:4px 0 0;padding-left:20px;color:${pal.muted}">${items}</ul></div>`,
    ];
  });
  const staleGauges = rich
    ? (['nearby', 'air'] as const).flatMap((key) =>
        reading.stale?.[key] ? [`${sectionTitles[key]} as of ${shownForm(reading.stale[key].slice(0, 10))}`] : [],
      )
    : [];
  return [
    where && `<p style="margin:0 0 10px;color:${pal.muted}">${_liEsc(where)}</p>`,
    rich && gauges(pal, reading),
    staleGauges.length > 0 && `<p style="margin:8px 0 0;font-size:12px;color:${pal.muted}">${staleGauges.join(' · ')}</p>`,
    ...sections,
  ]
    .filter(Boolean)
    .join('');
}
export const subjectOf = (home: Property): string => `Around ${firstText(home, 'address', 'name') || 'this home'}`;
