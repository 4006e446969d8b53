import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerList } from '#ai/models/shared/answer-object.ts';
import { companies, partnerIndex } from '#book/companies/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { createActivity, placeOn } from '#day/calendar/shared/activity-routes.ts';
import { customers } from '#mail/filing/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import type { BulkAction, BulkDone, BulkItem, IcpCandidate } from '../shared/territory.ts';
import { US_STATES } from '../shared/us-states.ts';

/** Gives accounts without a website the domain from which their people write, where all of them use the same one. */
export async function fillDomains(app: App): Promise<number> {
  const bare = new Map<string, Set<string>>();
  await eachInSteps(
    await app.store.findLiteSoon('company', ['companyUrl']),
    ({ id, companyUrl }) => void (companyUrl || bare.set(id, new Set())),
  );
  await eachInSteps(await app.store.findLiteSoon('contact', ['companyId', 'email']), ({ companyId, email }) => {
    const domain = /@([^@\s>]+)$/.exec(String(email ?? '').trim())?.[1]?.toLowerCase();
    if (domain && !isFreeMail(domain)) bare.get(String(companyId ?? ''))?.add(domain);
  });
  let updated = 0;
  const index = await app.use(companies).index();
  const own = new Set(_ownMailIdentity(app.loadConfig()).domains);
  // A domain that people of several accounts write from is that of their group.
  const byDomain = Map.groupBy(bare, ([, domains]) => (domains.size === 1 ? [...domains][0]! : ''));
  for (const [domain, [[id] = [''], another]] of byDomain) {
    if (!domain || another || own.has(domain) || index.at(domain) || app.store.get('company', id)?.companyUrl) continue;
    await app.store.patch('company', id, { companyUrl: `https://${domain}` });
    updated += 1;
  }
  return updated;
}

const mostCandidates = 12;

/** Companies of a state that are like those whom the user sells to, by the AI's own knowledge; nothing is written. */
export async function findFits(
  app: App,
  state: string,
): Promise<{ ok: true; candidates: IcpCandidate[] } | { ok: false; error: string; needsAi?: boolean }> {
  const model = app.use(ai);
  if (!model._aiReady()) return { ok: false, error: 'Set one up in Settings → Integrations → AI, then look again.', needsAi: true };
  const { aiPersona, companyDescription } = app.loadConfig();
  const rows = await app.store.findLiteSoon('company', ['companyName', 'companyIndustry', 'icpGrade']);
  const buyers = await app.use(customers).ids();
  const best = rows.filter(({ id, icpGrade }) => buyers.has(id) || /^A/i.test(String(icpGrade ?? ''))).slice(0, 15);
  const prompt = [
    `Name up to ${mostCandidates} real companies in ${US_STATES[state]} that fit this seller’s ideal customer.`,
    companyDescription && `The seller: ${companyDescription}`,
    aiPersona?.targetCustomer && `Ideal customer: ${aiPersona.targetCustomer}`,
    best.length &&
      `Good customers today: ${best.map(({ companyName, companyIndustry }) => [companyName, companyIndustry].filter(Boolean).join(', ')).join('; ')}`,
    'Answer with a JSON list of {"name","domain","city","why"}. Leave the domain empty where you are not sure. Name no company that you do not know.',
  ];
  const answer = await model._aiGen({ task: 'analyze', feature: 'Mapper', prompt: prompt.filter(Boolean).join('\n'), maxTokens: 1500 });
  if (!answer.ok) return { ok: false, error: answer.error };
  // A partner is on file too, though it is no company.
  const onFile = [await app.use(companies).index(), await partnerIndex(app.store)];
  const named = listIn(answer.text);
  if (!named) return { ok: false, error: 'The AI’s answer could not be read. Try again.' };
  const candidates = named.flatMap((one): IcpCandidate[] => {
    const said = (key: string): string => (typeof one[key] === 'string' ? one[key].trim().slice(0, 300) : '');
    const domain = said('domain')
      .toLowerCase()
      .replace(/^(?:https?:\/\/)?(?:www\.)?/, '')
      .replace(/\/.*$/, '');
    const isKnown = onFile.some((index) => index.named(said('name')) || (domain && index.at(domain)));
    if (!said('name') || isKnown) return [];
    return [
      {
        name: said('name'),
        domain: /^[\w-]+(?:\.[\w-]+)+$/.test(domain) ? domain : '',
        city: said('city').split(',')[0]!.trim(),
        state,
        why: said('why'),
      },
    ];
  });
  if (!candidates.length) return { ok: false, error: 'The AI named no company that is not on file already.' };
  return { ok: true, candidates: candidates.slice(0, mostCandidates) };
}

const listIn = (text: string): { [key: string]: unknown }[] | undefined =>
  answerList(text)?.filter((one): one is { [key: string]: unknown } => Boolean(one) && typeof one === 'object');

interface BulkRequest {
  action: BulkAction;
  items: readonly BulkItem[];
  sequenceId?: string;
  text?: string;
}
type Results = BulkDone['results'];

async function enrol(app: App, items: readonly BulkItem[], sequenceId: string): Promise<Results> {
  const people = items.filter(({ type }) => type === 'contact').map(({ id }) => id);
  const { reasons } = await app.use(enrolment).enroll(people, sequenceId);
  return items.map(({ type, id }) => {
    if (type !== 'contact') return { ok: false, note: 'Only contacts can be enrolled.' };
    return reasons[id] ? { ok: false, note: reasons[id] } : { ok: true };
  });
}

export async function actOnMany(app: App, { action, items, sequenceId = '', text = '' }: BulkRequest): Promise<BulkDone | Reply> {
  const subject = text.trim();
  if (action === 'task' && !subject) return refuse(400, 'Say what is to be done.');
  const results = action === 'enroll' ? await enrol(app, items, sequenceId) : [];
  for (const { type, id } of action === 'task' ? items : []) {
    const record = isTableName(type) ? app.store.get(tableName(type), id) : null;
    const task = { activityType: 'task', subject, status: 'open', dueDate: localDay(new Date(app.now())) };
    const activity = record && { ...placeOn(type, record), ...task };
    const answer = activity && (await app.api(createActivity, { action: 'create', activity }));
    results.push(answer?.ok ? { ok: true } : { ok: false, note: answer?.error ?? 'One record is not on file any more.' });
  }
  const done = results.filter(({ ok }) => ok).length;
  return { ok: true, done, skipped: results.length - done, results };
}
