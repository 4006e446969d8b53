import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { localDay, startOfLast } from '#book/records/shared/calendar-day.ts';
import { wentOut } from '#mail/mailbox/shared/message.ts';
import { abTests } from '#outreach/sequences/server/door.ts';
import { erfc } from '#outreach/sequences/shared/ab-test.ts';
import {
  bucketDays,
  type Bucket,
  type Factor,
  type Group,
  type Rates,
  type Scope,
  type SendAnalytics,
  type SequenceRow,
  type StepRow,
} from '../../shared/analysis.ts';
import { dayMs, trackedSends, type Tracked } from './sends.ts';

const matureMs = 72 * 3_600_000;

export function raw(sends: readonly Tracked[]): Rates {
  const n = sends.length;
  const count = (what: 'opened' | 'clicked' | 'replied'): number => sends.filter((send) => send[what]).length;
  const [opens, clicks, replies] = [count('opened'), count('clicked'), count('replied')];
  return { n, opens, clicks, replies, openRate: n && opens / n, clickRate: n && clicks / n, replyRate: n && replies / n };
}

/** The lower end of where a rate may truly lie: 1 of 1 is worth less than 30 of 40. */
function believed(hits: number, n: number): number {
  if (!hits) return 0;
  const [z, rate] = [1.64, hits / n];
  const spread = z * Math.sqrt((rate * (1 - rate) + (z * z) / (4 * n)) / n);
  return (rate + (z * z) / (2 * n) - spread) / (1 + (z * z) / n);
}

function aggregate(sends: readonly Tracked[]): Rates & { score: number; clickScore: number } {
  const counts = raw(sends);
  return { ...counts, score: believed(counts.replies, counts.n), clickScore: believed(counts.clicks, counts.n) };
}

function group(
  sends: readonly Tracked[],
  keyOf: (send: Tracked) => string,
  labelOf: (key: string, sends: readonly Tracked[]) => string = (key) => key,
  least = 1,
): Group[] {
  return [...Map.groupBy(sends, keyOf)]
    .filter(([key, list]) => key && list.length >= least)
    .map(([key, list]) => ({ key, label: labelOf(key, list) || key, ...aggregate(list) }))
    .toSorted((a, b) => b.score - a.score || b.n - a.n);
}

const marker = /^(?:re|fwd?|aw|wg|sv|external)$/;
const lettersOf = (word: string): string => word.replace(/[^\p{L}\p{N}'’]/gu, '').toLowerCase();

/** The first word of a subject that its writer chose. */
export function openingWord(subject = ''): string {
  return (
    subject
      .split(/\s+/)
      .map(lettersOf)
      .find((word) => word && !marker.test(word)) ?? ''
  );
}

interface Person {
  firstName: string;
  company: string;
}
const traits: Record<string, { label: string; has(subject: string, person: Person | undefined): boolean }> = {
  question: { label: 'Asks a question', has: (subject) => subject.includes('?') },
  personalized: {
    label: 'Personalized',
    has: (subject, person) =>
      [person?.firstName, person?.company].some(
        (word) => word && word.trim().length > 2 && subject.toLowerCase().includes(word.trim().toLowerCase()),
      ),
  },
  number: { label: 'Has a number', has: (subject) => /[0-9]/.test(subject) },
  caps: { label: 'Word in CAPS', has: (subject) => /\b[A-Z]{3,}\b/.test(subject) },
  emoji: { label: 'Has an emoji', has: (subject) => /[\u{203C}-\u{3299}\u{1F000}-\u{1FAFF}]/u.test(subject) },
  rePrefix: { label: 'Begins with Re: or Fwd:', has: (subject) => /^\s*(?:re|fwd?)\s*:/i.test(subject) },
  bracket: { label: 'Has brackets', has: (subject) => /[[(]/.test(subject) },
};

/** Whether two shares differ by more than chance; the probability that they don't. */
function compare(hitsA: number, nA: number, hitsB: number, nB: number): { p: number; significant: boolean } {
  if (!nA || !nB) return { p: 1, significant: false };
  const pooled = (hitsA + hitsB) / (nA + nB);
  const z = (hitsA / nA - hitsB / nB) / Math.sqrt(Math.max(1e-9, pooled * (1 - pooled) * (1 / nA + 1 / nB)));
  const p = Math.min(1, erfc(Math.abs(z) / Math.SQRT2));
  return { p, significant: p < 0.05 && Math.min(nA, nB) >= 10 };
}

function factorOf(key: string, sends: readonly Tracked[], has: (send: Tracked) => boolean): Factor {
  const [yes, no] = [raw(sends.filter(has)), raw(sends.filter((send) => !has(send)))];
  const reply = compare(yes.replies, yes.n, no.replies, no.n);
  const lift = (a: number, b: number): number => (b ? a / b - 1 : a ? 1 : 0);
  return {
    key,
    label: traits[key]!.label,
    withN: yes.n,
    withoutN: no.n,
    withReply: yes.replyRate,
    withoutReply: no.replyRate,
    replyLift: lift(yes.replyRate, no.replyRate),
    ...reply,
    withClick: yes.clickRate,
    withoutClick: no.clickRate,
    clickLift: lift(yes.clickRate, no.clickRate),
    clickSignificant: compare(yes.clicks, yes.n, no.clicks, no.n).significant,
  };
}

export function series(sends: readonly Tracked[], days: number): Bucket[] {
  const length = bucketDays(days) * dayMs;
  /** As if the clock of this computer showed UTC, so that its days are whole ones. */
  const shown = (time: number): number => time - new Date(time).getTimezoneOffset() * 60_000;
  const buckets = Map.groupBy(
    sends.filter(({ time }) => !Number.isNaN(time)),
    ({ time }) => Math.floor(shown(time) / length),
  );
  return [...buckets]
    .toSorted(([a], [b]) => a - b)
    .map(([at, list]) => {
      const { n, replies, opens, clicks, replyRate } = raw(list);
      return { at: new Date(at * length).toISOString().slice(0, 10), n, replies, opens, clicks, replyRate };
    });
}

type Template = (send: Pick<Tracked, 'id' | 'subject'> | undefined) => string;

function sequenceRows(app: App, sends: readonly Tracked[], all: ReadonlyMap<string, number>, templateOf: Template): SequenceRow[] {
  const idOf = new Map(app.store.getAll('sequence').map(({ id, name = '' }) => [name, id]));
  const rows = [...Map.groupBy(sends, ({ sequenceName = '' }) => sequenceName)].filter(([name]) => name);
  return rows
    .map(([name, list]): SequenceRow => {
      const steps = Map.groupBy(list, ({ stepNum }) => String(stepNum ?? '?'));
      for (const key of all.keys())
        if (key.startsWith(`${name}\n`) && !steps.has(key.slice(name.length + 1))) steps.set(key.slice(name.length + 1), []);
      const number = (step: string): number => Number(step) || 999;
      return {
        key: name,
        label: name,
        seqId: list.find(({ sequenceId }) => sequenceId)?.sequenceId ?? idOf.get(name) ?? '',
        sends: all.get(name) ?? list.length,
        tracked: list.length,
        ...aggregate(list),
        steps: [...steps]
          .toSorted(([a], [b]) => number(a) - number(b))
          .map(([step, own]): StepRow => {
            const last = own.reduce((latest, { time }) => Math.max(latest, time), 0);
            return {
              step: Number(step) || step,
              sends: all.get(`${name}\n${step}`) ?? own.length,
              tplName: templateOf(own.at(-1)),
              lastAt: last ? new Date(last).toISOString() : '',
              matureN: own.filter(({ time }) => time < app.now() - matureMs).length,
              ...raw(own),
            };
          }),
      };
    })
    .toSorted((a, b) => b.score - a.score || b.n - a.n);
}

/** What the sequence of a send is called now: its mails keep the name that it had when they left. */
type Named = (send: { sequenceId?: unknown; sequenceName?: unknown }) => string;
function sequenceNames({ store }: App): Named {
  const names = new Map(store.findLite('sequence', ['name']).map(({ id, name }) => [id, String(name ?? '')]));
  return ({ sequenceId, sequenceName }) => names.get(String(sequenceId ?? '')) || String(sequenceName ?? '');
}

/** Sends of each sequence and of each of its steps, tracked or not. */
async function sendCounts(
  { store }: App,
  since: number,
  isFrom: (account: unknown) => boolean,
  nameOf: Named,
): Promise<Map<string, number>> {
  const counts = new Map<string, number>();
  for (const { sequenceId, sequenceName, stepNum, status, sentAt, accountEmail, syncedFromInstall } of await store.findLiteSoon(
    'email_send',
    ['sequenceId', 'sequenceName', 'stepNum', 'status', 'sentAt', 'accountEmail', 'syncedFromInstall'],
  )) {
    const name = nameOf({ sequenceId, sequenceName });
    if (syncedFromInstall || !name || !isFrom(accountEmail) || !wentOut({ status }) || !(Date.parse(String(sentAt ?? '')) >= since))
      continue;
    for (const key of [name, `${name}\n${String(stepNum ?? '?')}`]) counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}

/** The template that a mail was made from; of one that was written by hand, the one whose subject it bears with its variables filled in. An answer in its thread is none. */
async function templates({ store }: App): Promise<Template> {
  const [library, used] = [store.findLite('followup', ['name', 'subject']), new Map<unknown, unknown>()];
  await eachInSteps(
    await store.findLiteSoon('email_send', ['trackId', 'followupId']),
    ({ trackId, followupId }) => trackId && followupId && used.set(trackId, followupId),
  );
  const names = new Map<unknown, string>(library.map(({ id, name }) => [id, String(name ?? '')]));
  const patterns = library.flatMap(({ name, subject }) => {
    const parts = String(subject ?? '').split(/\{\{[^}]*\}\}/);
    if (parts.join('').trim().length < 3) return [];
    const escaped = parts.map((part) => part.trim().replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`));
    return [{ name: String(name ?? ''), pattern: new RegExp(`^${escaped.join('.{0,80}')}$`, 'i') }];
  });
  const known = new Map<string, string>();
  return (send) => {
    const { id, subject = '' } = send ?? {};
    if (used.has(id)) return names.get(used.get(id)) ?? '';
    if (!known.has(subject)) known.set(subject, patterns.find(({ pattern }) => pattern.test(subject.trim().slice(0, 300)))?.name ?? '');
    return known.get(subject)!;
  };
}

const clock = (time: number, read: (date: Date) => number): number => read(new Date(time));

export async function analyseSends(app: App, { days = 90, seq = 'all', acct = 'all' }: Scope): Promise<SendAnalytics> {
  const since = startOfLast(days, app.now());
  const nameOf = sequenceNames(app);
  const recent = (await trackedSends(app)).filter(({ time }) => time >= since);
  const all = recent.map((send): Tracked => ({ ...send, sequenceName: nameOf(send) }));
  const isFrom = (account: unknown): boolean => acct === 'all' || String(account ?? '').toLowerCase() === acct.toLowerCase();
  const inSlice = ({ sequenceName = '', accountEmail }: Tracked): boolean =>
    isFrom(accountEmail) &&
    (seq === 'all' || (seq === '__seq__' ? Boolean(sequenceName) : seq === '__none__' ? !sequenceName : sequenceName === seq));
  const sends = all.filter(inSlice);
  const people = new Map<string, Person>();
  const wanted = new Set(sends.map(({ address }) => address));
  await eachInSteps(await app.store.findLiteSoon('contact', ['email', 'firstName', 'company']), ({ email, firstName, company }) => {
    const address = String(email ?? '').toLowerCase();
    if (wanted.has(address)) people.set(address, { firstName: String(firstName ?? ''), company: String(company ?? '') });
  });
  const templateOf = await templates(app);
  const names = (of: (send: Tracked) => string | undefined): string[] => [...new Set(all.flatMap((send) => of(send) || []))].toSorted();
  const by = (read: (date: Date) => number, count: number): Rates[] => {
    const groups = Map.groupBy(sends, ({ time }) => clock(time, read));
    return Array.from({ length: count }, (_, at) => raw(groups.get(at) ?? []));
  };
  return {
    ok: true,
    window: {
      days,
      sends: sends.length,
      from: sends.length ? localDay(new Date(sends.reduce((first, { time }) => Math.min(first, time), Infinity))) : '',
    },
    totals: { ...raw(sends), suspectOpens: sends.filter(({ suspect }) => suspect).length },
    series: series(sends, days),
    hours: by((date) => date.getHours(), 24).map((rates, hour) => ({ hour, ...rates })),
    dows: by((date) => date.getDay(), 7).map((rates, dow) => ({ dow, ...rates })),
    subjects: group(sends, ({ subject = '' }) => subject.trim()),
    openings: group(sends, ({ subject }) => openingWord(subject), undefined, 3),
    templatePerformance: group(sends, templateOf),
    factors: Object.entries(traits).map(([key, { has }]) =>
      factorOf(key, sends, ({ subject = '', address }) => has(subject, people.get(address))),
    ),
    sequences: sequenceRows(app, sends, await sendCounts(app, since, isFrom, nameOf), templateOf),
    seqNames: names(({ sequenceName }) => sequenceName),
    acctNames: names(({ accountEmail }) => accountEmail?.toLowerCase()),
    abTests: await app.use(abTests).list(days),
  };
}
