import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy, watchFields } from '#core/server/perf/table-watch.ts';
import type { Store, Write } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { accountFilter, primaryMailbox } from '../../shared/account-query.ts';
import type { AccountCounts } from '../../shared/diagnosis.ts';
import { bulkKey, leadsKey, type DayCount, type InboxBucket, type IndexedMail, type LiteMail } from '../../shared/inbox-lists.ts';
import type { MailTable } from '../../shared/message.ts';
import { indexKeeper } from '../mail-index/keeper.ts';
import { readInSteps } from '../mail-index/sources.ts';
import { _ctTallyOne, noCounts, type Counts } from './tally.ts';

/** `acctQ` is an account query: whose mail the list shows. Every list stands newest first. */
export interface InboxLists {
  /** One bucket for each company, folder and open lead with mail, and those for what is left. */
  buckets(acctQ?: string): Promise<InboxBucket[]>;
  /** One bucket for each person. */
  parties(acctQ?: string): Promise<InboxBucket[]>;
  /** Every mail that a list may show, archived and done ones too; filter by `bk` or `pty` for a bucket's. Shared: change none. */
  mails(acctQ?: string): Promise<IndexedMail[]>;
  /** What the flat list draws of some mails of a table, in the order of the ids. */
  _thLiteRows(table: MailTable, ids: readonly string[]): Promise<LiteMail[]>;
  today(acctQ?: string): Promise<DayCount>;
  /** How much mail each of some accounts has. */
  accountCounts(ids: Iterable<string>): Promise<Record<string, AccountCounts>>;
  noteWrite(write: Write): void;
}

type Facts = Omit<InboxBucket, keyof Counts>;

const companyFacts = ['companyName', 'name', 'companyUrl', 'url', 'website', 'isPartner', 'inboxGroup', 'placeKind', 'companyLogo', 'logo'];
const personFacts = ['name', 'firstName', 'lastName', 'email', 'company'];

function plainFacts(key: string, name: string): Facts {
  return { key, companyId: '', name, url: '', partner: false, etype: '', group: '', placeKind: '', hasLogo: false };
}

function companyBucket(store: Store, id: string): Facts {
  const company = store.get('company', id);
  const record = (company ?? store.get('partner', id)) as AnyRecord | null;
  if (!record) return { ...plainFacts(id, id), companyId: id };
  return {
    key: id,
    companyId: id,
    name: firstText(record, 'companyName', 'name') || id,
    url: firstText(record, 'companyUrl', 'url', 'website'),
    partner: !company || Boolean(company.isPartner),
    etype: company ? 'company' : 'partner',
    group: firstText(record, 'inboxGroup'),
    placeKind: firstText(record, 'placeKind'),
    hasLogo: firstText(record, 'companyLogo', 'logo') !== '',
  };
}

function leadBucket(store: Store, key: string, leadId: string): Facts {
  const lead = (store.get('lead', leadId) ?? { id: leadId }) as AnyRecord;
  const leadName = displayName('lead', lead) || leadId;
  const label = [leadName, firstText(lead, 'company')].filter(Boolean).join(' · ');
  return { ...plainFacts(key, label), etype: 'lead', leadId, leadName };
}

/** Of the buckets that no record stands for; the configuration names some. */
function ownBucket(key: string, { inboxFolders = [], inboxGroups = [] }: Config): Facts | undefined {
  if (key.startsWith('__')) return plainFacts(key, { [bulkKey]: 'Newsletters & notifications', [leadsKey]: 'Leads' }[key] ?? 'Unmatched');
  if (key.startsWith('folder:')) return plainFacts(key, inboxFolders.find(({ id }) => key === `folder:${id}`)?.name ?? 'Folder');
  if (!key.startsWith('grp:')) return undefined;
  const group = inboxGroups.find(({ id }) => key === `grp:${id}`);
  return { ...plainFacts(key, group?.name ?? 'Unmatched'), group: group?.id ?? '' };
}

function recordBucket(store: Store, key: string): Facts {
  return key.startsWith('lead:') ? leadBucket(store, key, key.slice('lead:'.length)) : companyBucket(store, key);
}

function partyBucket(store: Store, key: string): Facts {
  if (key.startsWith('em:')) return plainFacts(key, key.slice('em:'.length));
  const contact = store.get('contact', key) as AnyRecord | null;
  return { ...plainFacts(key, (contact && displayName('contact', contact)) || key), companyId: key, etype: 'contact' };
}

const liteFields = `messageId inReplyTo references from replyTo fromName fromAddr to cc addr subject snippet
  dir direction kind status source via accountEmail sentAt date at createdAt
  companyId contactId contactEmail contactName mailClass listUnsub sequenceName attMeta
  inboxUnread inboxFolder inboxArchived inboxDone flagColor replied forwarded noreply companyPinned`.split(/\s+/);

/** SQLite picks the fields out of the stored text, so that no mail's HTML or files are parsed. */
function liteRows(store: Store, table: MailTable, ids: readonly string[]): LiteMail[] {
  const rows = store.rawAll<{ id: string; fields: string; body: string; attN: number }>(
    `SELECT mail.id, json_extract(data, ${liteFields.map((field) => `'$.${field}'`).join(', ')}) AS fields,
       substr(coalesce(data ->> '$.body', data ->> '$.bodyText', ''), 1, 3000) AS body,
       coalesce(json_array_length(data, '$.attachments'), 0) AS attN
     FROM json_each(?) wanted JOIN ${table} mail ON mail.id = wanted.value WHERE json_valid(data) ORDER BY wanted.key`,
    [JSON.stringify(ids)],
  );
  return rows.map(({ id, fields, body, attN }) => {
    const values = (JSON.parse(fields) as unknown[]).flatMap((value, at) => (value === null ? [] : [[liteFields[at], value]]));
    return { id, ...Object.fromEntries(values), body, attN };
  });
}

export function makeInboxLists(app: App): InboxLists {
  const { store, use } = app;
  const watch = watchFields(store, { company: companyFacts, partner: companyFacts, contact: personFacts, lead: personFacts });
  /** What the records say of their buckets, until one of them is written. */
  const named = keptBy(app, 'names of buckets', watch.version, async () => new LargeMap<Facts>());

  async function remembered(factsOf: (store: Store, key: string) => Facts): Promise<(key: string) => Facts> {
    const facts = await named();
    return (key) => {
      if (!facts.has(key)) facts.set(key, factsOf(store, key));
      return facts.get(key)!;
    };
  }

  async function listOf(kind: 'bk' | 'pt', acctQ: string, factsOf: (key: string) => Facts): Promise<InboxBucket[]> {
    const began = performance.now();
    const primary = primaryMailbox(app.loadConfig());
    const match = accountFilter(acctQ, primary);
    const buckets = new Map<string, InboxBucket>();
    function _bktGet(key: string): InboxBucket {
      let bucket = buckets.get(key);
      if (!bucket) buckets.set(key, (bucket = Object.assign(noCounts(), factsOf(key))));
      return bucket;
    }
    const groups = await use(indexKeeper)._mxInboxRead();
    if (groups) {
      await eachInSteps(await groups[kind](), (group) => {
        if (match(group)) _ctTallyOne(_bktGet(group.bk), group.last, group.bd, group.un, group.n);
      });
    } else {
      await eachInSteps(await use(indexKeeper).mails(), (mail) => {
        const key = kind === 'bk' ? mail.bok && mail.bk : mail.pok && mail.pty;
        if (key && match(mail)) _ctTallyOne(_bktGet(key), mail.at, mail.dir, mail.bun);
      });
      if (kind === 'bk') use(indexKeeper)._mxShadowBuckets(buckets, acctQ, primary, performance.now() - began);
    }
    // Mails and groups come newest first, and so did each bucket's first one.
    return [...buckets.values()];
  }

  async function mails(acctQ = ''): Promise<IndexedMail[]> {
    const match = accountFilter(acctQ, primaryMailbox(app.loadConfig()));
    const shown: IndexedMail[] = [];
    await eachInSteps(await use(indexKeeper).mails(), (mail) => void (mail.bok && match(mail) && shown.push(mail)));
    return shown;
  }

  return {
    async buckets(acctQ = '') {
      const [config, ofRecord] = [app.loadConfig(), await remembered(recordBucket)];
      return listOf('bk', acctQ, (key) => ownBucket(key, config) ?? ofRecord(key));
    },
    parties: async (acctQ = '') => listOf('pt', acctQ, await remembered(partyBucket)),
    mails,
    _thLiteRows(table, ids) {
      store.ensureTable(table);
      return readInSteps(ids, (some) => liteRows(store, table, some));
    },
    async today(acctQ) {
      const day = localDay(new Date(app.now()));
      const count: DayCount = { received: 0, sent: 0, unread: 0 };
      await eachInSteps(await mails(acctQ), ({ at, dir, bun, snt }) => {
        count.unread += bun;
        if (_cfDayOf(at) !== day) return;
        count.received += Number(dir === 'in');
        count.sent += snt;
      });
      return count;
    },
    async accountCounts(ids) {
      const counts = new Map([...ids].map((id) => [id, { received: 0, sent: 0, lastAt: '' }]));
      await eachInSteps(await mails(), function scan({ acct, dir, at }) {
        const count = counts.get(acct);
        if (!count) return;
        count[dir === 'in' ? 'received' : 'sent'] += 1;
        if (at > count.lastAt) count.lastAt = at;
      });
      return Object.fromEntries(counts);
    },
    noteWrite: watch.noteWrite,
  };
}
