/** The inbox's lists: the buckets, a page of messages, and the accounts to file under. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service, type Shape } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { makeRespCache } from '#core/server/perf/resp-cache.ts';
import { storedJson } from '#core/server/reply.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { beginsAs } from '#book/companies/shared/named-by-site.ts';
import { accountOfDomain } from '#mail/mailbox/shared/domain-from-email.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { findable, searched } from '#core/shared/searched.ts';
import { inboxLists, mailFiling, type MailFiling } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { folderKey, type InboxBucket, unmatchedKey } from '../shared/bucket.ts';
import {
  findAccounts,
  listBuckets,
  listMessages,
  listRowIds,
  todaysMail,
  type AccountChoice,
  type BucketList,
  type Identities,
  type ListQuery,
  type UnreadBucket,
} from '../shared/routes.ts';
import { domainOf } from '../shared/turns/names.ts';
import { _inboxCleanSubject } from '../shared/turns/threads.ts';
import { lastSentTo } from './last-sent.ts';
import { slimMessages, wholeMessages } from './messages.ts';
import { selectRows } from './select.ts';

/** A list shows the first of a mail's people. A stranger may write to thousands, and would slow down every look at it. */
const mostOfLine = 4000;

type Context = Awaited<ReturnType<MailFiling['accountContext']>>;
export const filingContext = (app: App): Promise<Context> => app.use(mailFiling).accountContext(app.loadConfig());

/** The account that a domain's mail goes to: by what the user taught, else by the account's site. */
export function accountAt({ ruleMap, maps, ownDoms }: Context, domain: string): string {
  const id = accountOfDomain(domain, ruleMap, maps.domainMap) ?? '';
  return !ownDoms.has(domain) && maps.byId.has(id) ? id : '';
}

/** A group of companies has fewer levels than this. */
const mostParents = 6;

/** The parents of some accounts, and theirs in turn, by the id of the child. */
export function parentsOf({ store }: App, ids: Iterable<string>): Record<string, string> {
  const found = new Map<string, string>();
  for (let id of new Set(ids)) {
    for (let level = 0; level < mostParents && !found.has(id); level++) {
      const parent = store.get('company', id)?.parentCompanyId;
      if (!parent) break;
      found.set(id, parent);
      id = parent;
    }
  }
  return Object.fromEntries(found);
}

/** `written` names firms that have no website on file, by their domain. */
function identitiesFor(app: App, context: Context, domains: Iterable<string>, written?: ReadonlyMap<string, string>): Identities {
  const { emails, domains: meDomains } = _ownMailIdentity(app.loadConfig());
  const accounts = [...new Set(domains)].map((domain) => [domain, accountAt(context, domain)] as const);
  const named = accounts.map(([domain, id]) => [domain, context.maps.byId.get(id)?.name ?? written?.get(domain) ?? '']);
  return {
    meEmails: emails,
    meDomains,
    domainCompanyId: Object.fromEntries(accounts),
    domainCompany: Object.fromEntries(named),
    companyParents: parentsOf(
      app,
      accounts.flatMap(([, id]) => id || []),
    ),
  };
}

/** So many of the newest buckets show how their last mail begins; the others its subject, which the index holds. */
const mostPreviews = 80;

/** Tells the mail that no account has and nobody filed away. What colleagues write to one another belongs to none. */
export function waitsToBeFiled({ loadConfig }: App): (mail: IndexedMail) => boolean {
  const { emails, domains } = _ownMailIdentity(loadConfig());
  const own = new Set([...emails, ...domains]);
  return ({ bk, archived, done, addr }) =>
    bk === unmatchedKey && !archived && !done && addr !== '' && !own.has(addr) && !own.has(domainOf(addr));
}

/** Also counts the mail that waits to be filed, and the unread mail by the key of its account's bucket. */
async function withPreviews(
  app: App,
  buckets: InboxBucket[],
  acct: string,
  byPeople: boolean,
): Promise<{ toFile: number; unread: Map<string, number> }> {
  const waits = waitsToBeFiled(app);
  const unread = new Map<string, number>();
  let toFile = 0;
  const [newest, received] = [new Map<string, IndexedMail>(), new Map<string, IndexedMail>()];
  await eachInSteps(await app.use(inboxLists).mails(acct), (mail) => {
    const key = byPeople ? mail.pty : mail.bk;
    if (waits(mail)) toFile += 1;
    if (mail.bun) unread.set(mail.bk, (unread.get(mail.bk) ?? 0) + 1);
    if (!newest.has(key)) newest.set(key, mail);
    if (byPeople && mail.dir === 'in' && !received.has(key)) received.set(key, mail);
  });
  const read = await slimMessages(
    app,
    buckets.slice(0, mostPreviews).flatMap(({ key }) => newest.get(key) ?? []),
  );
  const beginnings = new Map(read.map(({ id, dir, snippet }) => [id, snippet && dir === 'out' ? `You: ${snippet}` : snippet]));
  await eachInSteps(buckets, (bucket) => {
    const mail = newest.get(bucket.key);
    // Who is no contact is called as they sign themselves, or else as the user wrote to them.
    const signed = bucket.key.startsWith('em:') && _emailHeaderAddrs((received.get(bucket.key) ?? mail)?.who)[0];
    if (signed && signed.name && `em:${signed.email}` === bucket.key) bucket.name = signed.name;
    bucket.preview = beginnings.get(mail?.id ?? '') || _inboxCleanSubject(mail?.subject);
  });
  return { toFile, unread };
}

function unreadBucket({ store }: App, key: string, unread: number): UnreadBucket {
  const account = store.get('company', key) ?? store.get('partner', key);
  return { key, group: key.startsWith('grp:') ? key.slice('grp:'.length) : (account?.inboxGroup ?? ''), unread };
}

function emptyFolder(key: string, name: string): InboxBucket {
  const facts = { companyId: '', url: '', partner: false, etype: '', group: '', placeKind: '', hasLogo: false };
  return { key, name, ...facts, inCount: 0, outCount: 0, total: 0, unread: 0, lastAt: '', lastInAt: '' };
}

/** The answer as JSON in pieces: a large book has tens of thousands of buckets. */
async function bucketListText(app: App, acct: string, byPeople: boolean): Promise<string[]> {
  const { inboxFolders: folders = [], inboxGroups: groups = [], domainLabels = {} } = app.loadConfig();
  const all: InboxBucket[] = await (byPeople ? app.use(inboxLists).parties(acct) : app.use(inboxLists).buckets(acct));
  const { toFile, unread } = await withPreviews(app, all, acct, byPeople);
  const folderBuckets = folders.map(({ id, name }) => all.find(({ key }) => key === folderKey(id)) ?? emptyFolder(folderKey(id), name));
  const buckets = all.filter((bucket) => !folderBuckets.includes(bucket));
  const rest: Omit<BucketList, 'buckets'> = {
    ok: true,
    toFile,
    folders,
    groups,
    folderBuckets,
    ...(byPeople && { unreadBuckets: [...unread].map(([key, count]) => unreadBucket(app, key, count)) }),
    ...identitiesFor(app, await filingContext(app), Object.keys(domainLabels)),
  };
  const pieces = [`${JSON.stringify(rest).slice(0, -1)},"buckets":[`];
  const starts = Array.from({ length: Math.ceil(buckets.length / 500) }, (_, at) => at * 500);
  await eachInSteps(starts, (from) => pieces.push((from ? ',' : '') + JSON.stringify(buckets.slice(from, from + 500)).slice(1, -1)));
  return [...pieces, ']}'];
}

export interface Lists {
  /** `warm` builds it anew without counting as a reader. */
  buckets(acct: string, byPeople: boolean, warm: boolean): Promise<string[]>;
  rows(query: ListQuery): Promise<IndexedMail[][]>;
  /** Builds the bucket lists that are in use again, where what they were made of has changed. */
  refresh(): void;
}
export const lists: Service<Lists> = service('the lists of the inbox');

export function makeLists(app: App): Lists {
  const _inboxCache = makeRespCache<string[]>({
    db: app.store,
    config: app.config,
    tables: ['email', 'email_send', 'company', 'contact', 'lead', 'email_rule', 'partner'],
    warm: (key) => buckets(...(JSON.parse(key) as [string, boolean]), true),
  });
  /** The list that is being scrolled through. */
  let last: { key: string; rows: IndexedMail[][] } | undefined;

  async function buckets(acct: string, byPeople: boolean, warm: boolean): Promise<string[]> {
    const [key, stamp] = [JSON.stringify([acct, byPeople]), _inboxCache.stampNow()];
    const kept = _inboxCache.get(key, warm);
    const text = kept ?? (await bucketListText(app, acct, byPeople));
    if (!kept) _inboxCache.set(key, text, stamp);
    return text;
  }
  return {
    buckets,
    refresh: _inboxCache.refresh,
    async rows({ offset, limit: _limit, lite: _lite, ...query }) {
      const key = _inboxCache.stampNow() + JSON.stringify(query);
      // A search begins anew: the day has moved on, and the index of texts may have caught up.
      if (last?.key === key && (offset || !query.q)) return last.rows;
      const { byId } = (await filingContext(app)).maps;
      last = { key, rows: await selectRows(app, query, (id) => byId.get(id)?.name) };
      return last.rows;
    },
  };
}

const mostAccounts = 10;

/** Those whose name begins with the text come first. Only the best are held, so nothing long is sorted. */
async function accountsNamed({ maps }: Context, text: string): Promise<AccountChoice[]> {
  const best: { rank: string; choice: AccountChoice }[] = [];
  await eachInSteps(text ? maps.byId : [], ([id, { name, isPartner }]) => {
    const spellings = findable(name);
    const at = spellings.indexOf(text);
    const rank = (at && spellings[at - 1] !== '\n' ? '1' : '0') + spellings;
    if (at < 0 || (best.length === mostAccounts && rank >= best.at(-1)!.rank)) return;
    best.splice(best.findLastIndex((one) => one.rank <= rank) + 1, 0, { rank, choice: { id, name, partner: isPartner } });
    best.length = Math.min(best.length, mostAccounts);
  });
  return best.map(({ choice }) => choice);
}

const text = z.string().optional();
const one = z.coerce.number().pipe(z.literal(1)).optional();
const count = z.coerce.number().int().min(0).optional();
const by = z.enum(['company', 'people']).optional();
const listQuery: Shape<ListQuery> = {
  companyId: z.string(),
  acct: text,
  by,
  lite: one,
  tab: z.enum(['received', 'sent', 'all', 'archived']).optional(),
  folder: text,
  q: z.string().max(1000).optional(),
  sort: z.enum(['date', 'sender', 'subject', 'company']).optional(),
  reverse: one,
  threads: one,
  offset: count,
  limit: count,
};

/** For a caller that names no limit. */
const usualRows = 500;
const idsOf = (rows: IndexedMail[][]): string[][] => rows.map((row) => row.map(({ id }) => id));

export const listRoutes: Answered[] = [
  answer(listBuckets, { acct: text, by }, async ({ acct = '', by }, app, { req }) =>
    storedJson(await app.use(lists).buckets(acct, by === 'people', req.headers['x-zv-warm'] === '1')),
  ),
  answer(listMessages, listQuery, async (query, app) => {
    const { offset = 0, limit = usualRows } = query;
    const [all, context] = await Promise.all([app.use(lists).rows(query), filingContext(app)]);
    const rows = all.slice(offset, offset + limit);
    const messages = await (query.lite ? slimMessages(app, rows.flat()) : wholeMessages(app, rows.flat(), false));
    const domains = new Set<string>();
    const written = new Map<string, string>();
    await eachInSteps(messages, ({ from, to, cc, companyId = '' }) => {
      const name = context.maps.byId.get(companyId)?.name;
      for (const { email } of [from, to, cc].flatMap((line) => _emailHeaderAddrs(String(line ?? '').slice(0, mostOfLine)))) {
        const domain = domainOf(email);
        domains.add(domain);
        if (name && !written.has(domain) && beginsAs(name, _domainBrand(domain).dom)) written.set(domain, name);
      }
    });
    const companies = [...new Set(messages.map(({ companyId = '' }) => companyId))].flatMap((id) => {
      const account = context.maps.byId.get(id);
      return account ? { id, name: account.name, partner: account.isPartner } : [];
    });
    const lastSent = await lastSentTo(app, messages);
    return {
      ok: true,
      messages,
      rows: idsOf(rows),
      total: all.length,
      companies,
      lastSent,
      ...identitiesFor(app, context, domains, written),
    };
  }),
  answer(listRowIds, listQuery, async (query, app) => {
    const { offset = 0, limit = Infinity } = query;
    return { ok: true, rows: idsOf((await app.use(lists).rows(query)).slice(offset, offset + limit)) };
  }),
  answer(findAccounts, { q: z.string().max(200) }, async ({ q }, app) => ({
    ok: true,
    companies: await accountsNamed(await filingContext(app), searched(q.trim())),
  })),
  answer(todaysMail, { acct: text }, async ({ acct }, app) => {
    const { received, sent, unread } = await app.use(inboxLists).today(acct);
    return { ok: true, in: received, out: sent, unread };
  }),
];
