/** What the engagement rules would have done lately, judged as the live ones judge. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { engagementJudge, type EngagementRow, type Subject } from '#outreach/automations/server/door.ts';
import type { Rule } from '#outreach/automations/shared/rule.ts';
import { workTracks } from '#outreach/tracking/server/door.ts';
import { _trackParseTs } from '#outreach/tracking/shared/open-suspect.ts';
import { cleanDomains, ignoreDomains, ruleFor, rulesPreview, type RulesPreview, type Signal, signals } from '../shared/engagement-rules.ts';

const dayMs = 86_400_000;
const mostDays = 365;
const mostShown = 8;

/** The mails of the window; of those, the ones that somebody opened or clicked. */
async function sendsSince(app: App, since: number): Promise<{ count: number; touched: string[] }> {
  let count = 0;
  const touched: string[] = [];
  const fields = ['sentAt', 'clickCount', 'openCount', 'accountEmail', 'contactId', 'entityId'] as const;
  await eachInSteps(await workTracks(app, await app.store.findLiteSoon('email_track', fields)), (row) => {
    if (!(_trackParseTs(row.sentAt) >= since)) return;
    count += 1;
    if (Number(row.clickCount) > 0 || Number(row.openCount) > 0) touched.push(row.id);
  });
  return { count, touched };
}

interface Person {
  who: Subject | null;
  address: string;
  clicks: number;
  opens: number;
  /** The latest open or click, in milliseconds. */
  at: number;
}

const nameOf = ({ who, address }: Person): string => (who && displayName(who.type, who.rec)) || address;

function companyOf({ store }: App, { who }: Person): string {
  const company = store.get('company', firstText(who?.rec ?? {}, 'companyId'));
  return (company && displayName('company', company)) || firstText(who?.rec ?? {}, 'company');
}

/** The stored rule of a signal with the trigger that is asked about, so that its scope counts as it does live. */
function asked(app: App, signal: Signal, count?: number): Rule {
  const stored = ruleFor(signal, app.store.getAll('automation'));
  return { ...stored, id: signals[signal].id, trigger: { type: signals[signal].trigger, ...(count && { count }) } };
}

async function preview(app: App, { days, clicks, opens }: { days: number; clicks: boolean; opens: number }): Promise<RulesPreview> {
  const judge = app.use(engagementJudge);
  const guard = judge.guard();
  const [click, many] = [clicks && asked(app, 'click'), opens > 0 && asked(app, 'opens', opens)];
  const { count, touched } = await sendsSince(app, app.now() - days * dayMs);
  const flagged = new Map<string, Person>();
  const excluded = new Map<string, { name: string; why: string; label: string }>();
  for (const id of touched) {
    await pause();
    const row: EngagementRow | null = app.store.get('email_track', id);
    const hits = row ? [click, many].filter((rule): rule is Rule => rule !== false && judge.matches(rule, row)) : [];
    if (!row || !hits.length) continue;
    const who = await judge.personOf(row);
    const address = row.toKey ?? row.to?.[0] ?? '';
    const key = who ? `${who.type}/${who.rec.id}` : address;
    const verdict = await guard(row, who);
    if (verdict) {
      excluded.set(key, { name: nameOf({ who, address } as Person), ...verdict });
      continue;
    }
    const fires = (await Promise.all(hits.map((rule) => judge.allows(rule, who)))).map((allowed, at) => allowed && hits[at]);
    const person = flagged.get(key) ?? { who, address, clicks: 0, opens: 0, at: 0 };
    if (click && fires.includes(click)) person.clicks += Number(row.clickCount);
    if (many && fires.includes(many)) person.opens = Math.max(person.opens, Number(row.openCount));
    person.at = Math.max(person.at, ...[row.lastClickAt, row.lastOpenAt, row.sentAt].map((time) => _trackParseTs(time) || 0));
    if (person.clicks || person.opens) flagged.set(key, person);
  }
  // Who counts by one mail and never by another, such as a host who is also a customer, counts.
  for (const key of flagged.keys()) excluded.delete(key);
  const people = [...flagged.values()].toSorted((a, b) => b.at - a.at);
  const reasons = Map.groupBy(excluded.values(), ({ why }) => why);
  const why = ({ clicks: clicked, opens: opened }: Person): string =>
    [clicked > 0 && counted(clicked, 'click'), opened > 0 && `opened ${counted(opened, 'time')}`].filter(Boolean).join(', ');
  return {
    days,
    sends: count,
    people: {
      clicked: people.filter((one) => one.clicks > 0).length,
      opened: people.filter((one) => one.opens > 0).length,
      flagged: people.length,
      excluded: excluded.size,
    },
    excludedBy: Object.fromEntries([...reasons].map(([reason, all]) => [reason, all.length])),
    sample: people.slice(0, mostShown).map((one) => ({
      name: nameOf(one),
      company: companyOf(app, one),
      why: why(one),
      when: new Date(one.at).toISOString(),
    })),
    excludedSample: [...excluded.values()].slice(0, mostShown).map(({ name, label }) => ({ name, label })),
  };
}

const number = z.coerce.number().int().min(0);

export const rulesPreviewRoutes: Answered[] = [
  answer(
    rulesPreview,
    { days: number.max(mostDays).default(30), clicks: number.max(1).default(1) as z.ZodType<0 | 1>, opens: number.default(0) },
    async ({ days = 30, clicks, opens = 0 }, app) => ({ ok: true, ...(await preview(app, { days, clicks: clicks === 1, opens })) }),
  ),
  answer(ignoreDomains, { domains: z.union([z.string(), z.array(z.string())]) }, async ({ domains }, app) => {
    const engIgnoreDomains = cleanDomains(domains);
    await app.saveConfig({ engIgnoreDomains });
    return { ok: true, domains: engIgnoreDomains };
  }),
];
