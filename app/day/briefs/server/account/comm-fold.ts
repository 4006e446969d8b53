/** Accounts that have a brief learn from their conversations without anybody pressing Update. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { ai } from '#ai/models/server/door.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { recordIdOf } from '../../shared/account-brief.ts';
import type { BriefItem } from '../door.ts';
import { accountOf } from './doc-fold.ts';
import { folding, isFolded } from './fold.ts';
import { allItems } from './items.ts';

/** A mail may be brought in long after its day, so a sweep looks back over its last one by so much. */
const lookBackMs = 14 * 86_400_000;
const mostAccounts = 20;
const mostItems = 40;

/** What each account got lately, as a text that changes with every new or edited item, however old its own date is. */
async function newsByAccount(app: App, since: string): Promise<Map<string, string>> {
  const { store, use } = app;
  const news = new Map<string, { latest: string; count: number }>();
  const note = (accountId: unknown, at: unknown): void => {
    const [id, time] = [String(accountId ?? ''), String(at ?? '')];
    const { latest, count } = news.get(id) ?? { latest: '', count: 0 };
    if (id && time > since) news.set(id, { latest: time > latest ? time : latest, count: count + 1 });
  };
  await eachInSteps(await store.findLiteSoon('note', ['companyId', 'entityType', 'entityId', 'createdAt', 'updatedAt']), (row) => {
    note(row.companyId || (isAccount(String(row.entityType)) && row.entityId), row.updatedAt || row.createdAt);
  });
  await eachInSteps(await use(mailIndex).mails(), ({ acct, dir, gone, at }) => {
    if (at <= since) return false;
    if (dir === 'in' && !gone) note(acct, at);
    return true;
  });
  for (const { contactId, at } of await use(messages)._smsRecent()) {
    const { companyId, partnerId } = store.get('contact', contactId) ?? {};
    note(companyId || partnerId, at);
  }
  // Documents that teammates share arrive without a reading of their own here.
  await eachInSteps(await store.findLiteSoon('document', ['entityType', 'entityId', 'companyId', 'createdAt', 'updatedAt']), (row) => {
    const at = String(row.updatedAt || row.createdAt || '');
    const document = at > since ? store.get('document', row.id) : null;
    if (document) note(accountOf(app, document), at);
  });
  return new Map([...news].map(([id, { latest, count }]) => [id, `${latest} ${count}`]));
}

/** A mail is new by its own day. Anything else is so by when it came here: people write up last month's fair, and share old files. */
const cameAt = ({ kind, at, rec }: BriefItem): string => {
  const written = kind === 'mail' ? '' : String(rec['updatedAt'] ?? '');
  return written > at ? written : at;
};

/** One pass over the accounts with a brief. What one of them could not take waits for the next pass. */
export async function _commFold(app: App): Promise<void> {
  const { store, use } = app;
  if (!use(ai)._aiReady()) return;
  const folds = use(folding);
  const briefs = await store.findLiteSoon('account_brief', ['companyId']);
  if (!briefs.length) return;
  const markOf = (id: string): { at: string; news: string } => ({ at: '', news: '', ...store.get('brief_mark', `sweep:${id}`) });
  const now = new Date(app.now()).toISOString();
  const before = (at: string): string => new Date((Date.parse(at) || app.now()) - lookBackMs).toISOString();
  const oldest = briefs.reduce((first, { id }) => (markOf(id).at < first ? markOf(id).at : first), now);
  const news = await newsByAccount(app, before(oldest));

  let read = 0;
  for (const { id, companyId } of briefs) {
    const accountId = recordIdOf({ id, companyId: String(companyId ?? '') });
    const [mark, latest = ''] = [markOf(id), news.get(accountId)];
    const type = accountWith(store, accountId)?.type;
    if (!latest || latest === mark.news || !type || folds.busy(accountId)) continue;
    const brief = store.get('account_brief', id);
    const since = before(mark.at);
    const fresh = brief ? (await allItems(app, type, accountId)).filter((item) => cameAt(item) > since && !isFolded(brief, item)) : [];
    try {
      if (fresh.length) await folds._briefFold(accountId, fresh.slice(0, mostItems));
    } catch (error) {
      // What stops one brief, such as a refused key, stops them all.
      return app.log(`[brief] the conversations were not read: ${reasonOf(error)}`);
    }
    if (fresh.length <= mostItems)
      await store.put('brief_mark', { id: `sweep:${id}`, day: now.slice(0, 10), at: now, news: latest }, { actor: 'system' });
    if (fresh.length && ++read === mostAccounts) return;
  }
}
