// The sections of an area's page, written by a model from what is known of the place.
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { text } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { areaSections, type Area } from '#packs/homes/shared/home-records.ts';
import { placeKinds, type AreaFacts, type AreaFields } from '../shared/area-page.ts';
import { _areaGather } from './facts.ts';

const wholeDraftMs = 90_000;
const longestSection = 1600;

/** Each fact in a line of its own. */
export function factLines({ loc, wiki, near, places, climate, metros, census }: AreaFacts): string[] {
  const away = ({ mi }: { mi: number | undefined }): string => (mi === undefined ? '' : ` (${mi} mi)`);
  const share = (part: number | undefined): string => (part === undefined ? '' : `${Math.round(part * 100)}%`);
  const figures = census && [
    ['People', census.people?.toLocaleString('en-US')],
    ['Median age', census.medianAge],
    ['Median household income', census.income && fullMoney(census.income.v)],
    ['Median home value', census.homeValue && fullMoney(census.homeValue.v)],
    ['Median rent', census.rent && fullMoney(census.rent.v)],
    ['Homes owned by those who live in them', share(census.ownShare)],
    ['Adults with a degree', share(census.degreeShare)],
    ['Usual commute in minutes', census.commuteMin],
    ['Median year in which homes were built', census.medianYearBuilt],
  ];
  return [
    ...(loc ? [`It lies at ${loc.display}.`] : []),
    ...(wiki ? [`The encyclopedia on ${wiki.title}: ${wiki.extract}`] : []),
    ...near.map((one) => `Nearby: ${one.title}${away(one)}`),
    ...placeKinds.flatMap((kind) => (places?.[kind] ?? []).map((one) => `${kind}: ${one.name}${away(one)}`)),
    ...(climate?.jul ? [`July days reach ${climate.jul.hi}°F and fall to ${climate.jul.lo}°F at night.`] : []),
    ...(climate?.jan ? [`January days reach ${climate.jan.hi}°F and fall to ${climate.jan.lo}°F at night.`] : []),
    ...(climate
      ? [`Last year it rained on ${climate.rainyDays} days, was hot on ${climate.hotDays} and froze on ${climate.freezingDays}.`]
      : []),
    ...metros.map((one) => `Metropolitan area: ${one.title}${away(one)}`),
    ...(figures ?? []).flatMap(([label, value]) => (value ? [`Census ${census!.year}: ${label}: ${value}`] : [])),
  ];
}

const system = `You write the page of a town or neighborhood for a real estate agent, for people who think of buying a home there.
Write only what the facts say; where they say nothing of a section, leave that section out. Plain words, two to five sentences a section, no headings, no lists, no praise without a fact behind it.
Say nothing of who lives there by race, religion, nationality, family status, age, disability or income, nothing of crime, and nothing of which people the place suits: fair housing law forbids it.
Answer with a JSON object whose keys are the section keys and whose values are the texts.`;

/** Nothing is saved of the draft; the facts are kept, for they are what took long. */
export async function draft(app: App, area: Area, fields: AreaFields): Promise<{ ok: true; draft: AreaFields; facts: number } | Reply> {
  const service = app.use(ai);
  if (!service._aiReady()) return refuse(409, 'Set up an AI provider under Settings → Integrations → AI first.');
  const until = app.now() + wholeDraftMs;
  const areaFacts = await _areaGather(app, area);
  if (areaFacts !== area.areaFacts) await app.store.patch('area', area.id, { areaFacts }, { actor: 'system' });
  const lines = factLines(areaFacts);
  if (!lines.length) return refuse(502, 'Nothing could be read about this place. Check its town, state and zips, then try again.');

  const written = areaSections.flatMap(([key, label]) => (text(fields[key]) ? [`${label} (${key}): ${text(fields[key])}`] : []));
  const prompt = [
    `The area: ${[area.name, area.city, area.state].map(text).filter(Boolean).join(', ')}`,
    `Sections: ${areaSections.map(([key, label]) => `${key} = “${label}”`).join(', ')}`,
    `Facts:\n${lines.join('\n')}`,
    ...(written.length ? [`What the agent has written so far; keep what they know of the place:\n${written.join('\n')}`] : []),
  ].join('\n\n');
  const late = Promise.withResolvers<undefined>();
  const timer = setTimeout(late.resolve, Math.max(0, until - app.now()), undefined);
  const call = {
    task: 'draft',
    kind: 'json',
    feature: 'area page',
    system,
    prompt,
    maxTokens: 1800,
    entityType: 'area',
    entityId: area.id,
  } as const;
  const said = await Promise.race([service._aiGen(call), late.promise]);
  clearTimeout(timer);
  if (!said) return refuse(504, 'The AI took too long. What was read about the place is kept, so the next try is quicker.');
  if (!said.ok) return refuse(502, said.error);
  const given = answerObject(said.text) ?? {};
  // Some models put the sections into an object of their own, or a section into a list of sentences.
  const answer = areaSections.some(([key]) => key in given) ? given : (Object(Object.values(given)[0]) as typeof given);
  const sections = areaSections.flatMap(([key]) => {
    const words = [answer[key]].flat().map(text).join(' ').replaceAll('**', '').trim().slice(0, longestSection);
    return words ? [[key, words] as const] : [];
  });
  if (!sections.length) return refuse(502, 'The AI’s answer could not be read. Try again.');
  return { ok: true, draft: Object.fromEntries(sections), facts: lines.length };
}
