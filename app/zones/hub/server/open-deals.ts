// The rows of the composer's table of open deals, each with what is known of its account.
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { companies } from '#book/companies/server/door.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { itemTexts } from '#book/notes/shared/evaluation.ts';
import '#book/notes/shared/internal-routes.ts';
import { isKeptToTeam } from '#book/notes/shared/note.ts';
import { columns } from '#book/records/server/door.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type AccountBrief, factText, type Fact, untagged } from '#day/briefs/shared/account-brief.ts';
import { openDeals, type OpenDeal } from '#mail/composer/shared/inserts.ts';
import { wall } from '#mail/filing/server/door.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { cut, firstOf } from '../shared/cut.ts';
import { briefOf } from './material/components.ts';

const mostLines = 8;
const mostCharacters = 750;

type Account = Pick<OpenDeal, 'summary' | 'summaryAt' | 'brief' | 'meetingEval' | 'knownAt' | 'companyId'> & { name: string };
const noAccount: Account = { name: '', companyId: '', summary: '', summaryAt: '', knownAt: '' };

/** The first lines of a summary, each whole. */
export function _sumFmt(text: string): string {
  const taken: string[] = [];
  for (const line of text
    .split('\n')
    .map((one) => one.trim())
    .filter(Boolean)) {
    if (taken.length === mostLines || taken.join('').length > mostCharacters) return [...taken, '…'].join('\n');
    taken.push(line);
  }
  return taken.join('\n');
}

/** Nothing for a brief that says no more than who works there, and with what. */
export function _bTrim(
  brief: AccountBrief | null,
): (OpenDeal['brief'] & { whatTheyDo: string[]; tech: string[]; people: string[] }) | undefined {
  if (!brief) return undefined;
  const list = (facts?: Fact[]): string[] =>
    firstOf(facts, Infinity)
      .map((fact) => cut(untagged(factText(fact)).trim(), 220))
      .filter(Boolean)
      .slice(0, 5);
  const said = {
    summary: cut(brief.summary?.replace(/\s+/g, ' ').trim(), 900),
    whatTheyDo: list(brief.whatTheyDo),
    priorities: list(brief.priorities),
    signals: list(brief.signals),
    risks: list(brief.risks),
  };
  if (Object.values(said).every(({ length }) => !length)) return undefined;
  const people = firstOf(brief.people, 8).flatMap(({ name, title }) =>
    name?.trim() ? name.trim() + (title ? ` — ${cut(title, 80)}` : '') : [],
  );
  return { ...said, tech: list(brief.tech), people, updatedAt: cut(brief.updatedAt, 10) };
}

/** By account: the day of the newest thing filed on it, and its newest note that an AI evaluated. */
async function whatIsFiled(app: App): Promise<{ newest: Map<string, string>; evaluated: Map<string, { id: string; day: string }> }> {
  const { store } = app;
  const [newest, evaluated] = [new Map<string, string>(), new Map<string, { id: string; day: string }>()];
  const today = localDay(new Date(app.now()));
  const note = (account: string, day: string): void => {
    if (day > (newest.get(account) ?? '') && day <= today) newest.set(account, day);
  };
  const fields = ['companyId', 'entityId', 'meetingDate', 'date', 'createdAt', 'aiEvaluation', 'internal', 'scopeOverride', 'noteType'];
  for (const table of ['note', 'activity', 'document'] as const)
    await eachInSteps(await store.findLiteSoon(table, fields), (row) => {
      const account = firstText(row, 'companyId', 'entityId');
      const day = _cfDayOf(firstText(row, 'meetingDate', 'date', 'createdAt'));
      note(account, day);
      // The table goes into mails, whoever they are to.
      if (row['aiEvaluation'] && !isKeptToTeam(row) && day >= (evaluated.get(account)?.day ?? ''))
        evaluated.set(account, { id: row.id, day });
    });
  await eachInSteps(await app.use(inboxLists).mails(''), ({ acct, at }) => note(acct, localDay(new Date(at))));
  return { newest, evaluated };
}

function rowOf(deal: Opportunity, { name, ...account }: Account): OpenDeal {
  const company = name || deal.company || deal.partnerName || '(no account)';
  const plain = Object.entries(deal).filter(([, value]) => value !== undefined && typeof value !== 'object');
  return {
    id: deal.id,
    name: deal.name || '(unnamed deal)',
    company,
    amount: amountOf(deal),
    closeDate: cut(deal.closeDate, 10),
    stage: deal.stage ?? '',
    vals: { ...Object.fromEntries(plain.map(([field, value]) => [field, cut(value, 300)])), company },
    ...account,
  };
}

export const answerOpenDeals: Answered = answer(openDeals, {}, async (_, app) => {
  const { store } = app;
  const [deals, index, filed] = await Promise.all([
    store.findLiteSoon('opportunity', ['stage']),
    app.use(companies).index(),
    whatIsFiled(app),
  ]);

  function accountOf({ companyId = '', company: name = '' }: Opportunity): Account {
    const company = store.get('company', companyId) ?? store.get('company', index.named(name) ?? '');
    if (!company) return noAccount;
    const { id, notesSummary } = company;
    const latest = filed.evaluated.get(id);
    const note = latest && store.get('note', latest.id);
    return {
      name: firstText(company, 'companyName', 'name'),
      companyId: id,
      summary: _sumFmt(notesSummary?.text ?? ''),
      summaryAt: cut(notesSummary?.generatedAt, 10),
      brief: _bTrim(briefOf(app, id)),
      meetingEval: note
        ? { at: latest.day, text: note.aiEvaluation, highlights: itemTexts(note.aiHighlights), nextSteps: itemTexts(note.aiNextSteps) }
        : undefined,
      knownAt: filed.newest.get(id) ?? '',
    };
  }

  const rows: OpenDeal[] = [];
  await eachInSteps(await app.use(wall).ofWork('opportunity', deals), ({ id, stage }) => {
    const deal = isOpen({ stage: String(stage ?? '') }) && store.get('opportunity', id);
    if (deal) rows.push(rowOf(deal, accountOf(deal)));
  });
  return {
    ok: true,
    rows,
    fields: app
      .use(columns)
      .getEntityAvailableFields('opportunity')
      .map((key) => ({ key, label: labelOf(key) })),
  };
});
