import { Resolver } from 'node:dns/promises';
import { getDomain } from 'tldts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { address } from '#core/shared/addresses.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { localDay, startOfLast } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Deliverability, DnsBlock, Finding } from '../../shared/analysis.ts';
import { makeMemo } from './memo.ts';
import { trackedSends } from './sends.ts';

const selectors = ['google', 'selector1', 'selector2', 'default', 'k1', 's1', 's2', 'mail', 'smtp', 'dkim'];
const goodForMs = 6 * 3_600_000;
const memo = makeMemo();

/** Where names are asked for; undefined stands for the system's own servers. */
export type DnsServers = readonly string[] | undefined;

function ask(servers: DnsServers): Resolver {
  const resolver = new Resolver({ timeout: 2500, tries: 1 });
  if (servers) resolver.setServers(servers);
  return resolver;
}
const isAbsent = (error: unknown): boolean => ['ENOTFOUND', 'ENODATA'].includes((error as NodeJS.ErrnoException).code ?? '');

/** The texts under a name, none where it has none; undefined where it could not be looked up. */
export async function txtLookup(app: App, name: string, servers?: DnsServers): Promise<string[] | undefined> {
  for (let tries = 0; tries < 2; tries += 1) {
    try {
      return (await ask(servers).resolveTxt(name)).map((parts) => parts.join(''));
    } catch (error) {
      if (isAbsent(error)) return [];
    }
  }
  try {
    const url = `${address(app.loadConfig(), 'dnsUrl')}?${new URLSearchParams({ name, type: 'TXT' })}`;
    const answer = await app.fetch('Check the DNS records of your mail domain', url, { signal: AbortSignal.timeout(5000) });
    const { Status, Answer } = (await answer.json()) as { Status?: number; Answer?: { type: number; data: string }[] };
    if (Status === 3) return [];
    if (Array.isArray(Answer))
      return Answer.filter(({ type }) => type === 16).map(({ data }) => data.replace(/^"|"$/g, '').replaceAll('" "', ''));
    return Status === 0 ? [] : undefined;
  } catch {
    return undefined;
  }
}

const holdsKey = (text: string): boolean => /v=DKIM1|k=rsa|p=[A-Za-z0-9+/]{20}/.test(text);

const isPolicy = (text: string): boolean => /^\s*v=DMARC1\b/i.test(text);

/** The record of the domain, else the one by which the domain above speaks for all below it. */
async function readDmarc(app: App, domain: string, servers?: DnsServers): Promise<DnsBlock['dmarc']> {
  const above = getDomain(domain) ?? domain;
  const own = await txtLookup(app, `_dmarc.${domain}`, servers);
  const isInherited = above !== domain && own !== undefined && !own.some(isPolicy);
  const texts = isInherited ? await txtLookup(app, `_dmarc.${above}`, servers) : own;
  const record = texts?.find(isPolicy) ?? '';
  const policy = (isInherited && /\bsp=([a-z]+)/i.exec(record)) || /\bp=([a-z]+)/i.exec(record);
  return { ok: Boolean(record), unknown: !texts, policy: policy?.[1]?.toLowerCase() ?? '', record: record.slice(0, 300) };
}

export async function readDns(app: App, domain: string, account: string, servers?: DnsServers): Promise<DnsBlock> {
  const own = { domain, account, checkedAt: new Date(app.now()).toISOString() };
  if (isFreeMail(domain)) return { ...own, freebie: true, mx: null, spf: null, dmarc: null, dkim: null };
  const hosts = ask(servers)
    .resolveMx(domain)
    .then(
      (found) =>
        found
          .toSorted((a, b) => a.priority - b.priority)
          .slice(0, 4)
          .map(({ exchange }) => exchange),
      (error: unknown) => (isAbsent(error) ? [] : undefined),
    );
  const probes = selectors.map((selector) => txtLookup(app, `${selector}._domainkey.${domain}`, servers));
  const [mx, texts, dmarc, keys] = await Promise.all([
    hosts,
    txtLookup(app, domain, servers),
    readDmarc(app, domain, servers),
    Promise.all(probes),
  ]);
  const spf = texts?.find((text) => /^\s*v=spf1\b/i.test(text)) ?? '';
  const found = selectors.filter((_, at) => keys[at]?.some(holdsKey));
  const block: DnsBlock = {
    ...own,
    freebie: false,
    mx: { ok: Boolean(mx?.length), unknown: !mx, hosts: mx ?? [] },
    spf: { ok: Boolean(spf), unknown: !texts, record: spf.slice(0, 300), viaGoogle: spf.includes('_spf.google.com') },
    dmarc,
    dkim: { ok: found.length > 0, unknown: !found.length && keys.some((key) => !key), found, probed: selectors },
  };
  return block;
}

class Unsettled extends Error {
  readonly block: DnsBlock;
  constructor(block: DnsBlock) {
    super('some records are missing, or could not be looked up');
    this.block = block;
  }
}

/** Kept for six hours once all is in order: whoever adds a missing record looks here next. */
function dnsOf(app: App, domain: string, account: string): Promise<DnsBlock> {
  return memo(domain, goodForMs, async () => {
    const block = await readDns(app, domain, account);
    if ([block.mx, block.spf, block.dmarc, block.dkim].some((check) => check && !check.ok)) throw new Unsettled(block);
    return block;
  }).catch((error: unknown) => {
    if (error instanceof Unsettled) return error.block;
    throw error;
  });
}

const accepted = new Set(
  'RE FW FWD FYI ROI CRM SaaS API CEO CFO CTO COO USA UPS PDF RFP RFQ SLA KPI FAQ ASAP EOD NDA SOW QBR VIP LLC INC'.split(' '),
);
const spamPhrases = [
  'act now',
  'limited time',
  '100% free',
  'risk free',
  'risk-free',
  'no obligation',
  'click here',
  'buy now',
  'order now',
  'cash bonus',
  'double your',
  'guaranteed',
  'winner',
  'congratulations',
  'urgent',
  'once in a lifetime',
  'cheap',
  'extra income',
  'lowest price',
  'this is not spam',
];

/** What in a mail's copy reads as spam to filters, and whether it offers a way out. */
export function lintOne(where: string, subject: string, body: string): { findings: Finding[]; hasWayOut: boolean } {
  const plain = body.replace(/<[^>]{0,5000}>/g, ' ').replace(/&#?\w{1,10};/g, ' ');
  const shouted = (subject.match(/(?<![\p{L}\p{N}_])\p{Lu}{3,}(?![\p{L}\p{N}_])/gu) ?? []).filter((word) => !accepted.has(word));
  const said = ` ${subject} ${plain} `.toLowerCase().replace(/[^\p{L}\p{N}%-]+/gu, ' ');
  const phrases = spamPhrases.filter((phrase) => said.includes(` ${phrase} `));
  const links = body.match(/https?:\/\//gi)?.length ?? 0;
  const words = plain.split(/\s+/).filter(Boolean).length;
  const tests: [boolean, Finding['level'], string, string][] = [
    [
      shouted.length >= 2,
      'warn',
      'Shouty subject',
      `${shouted.slice(0, 4).join(' ')} — multiple ALL-CAPS words read as spam to filters and humans alike.`,
    ],
    [subject.length > 90, 'info', 'Long subject', `${subject.length} characters — it will be truncated in every inbox list.`],
    [/[!?]\s*[!?]/.test(subject), 'warn', 'Stacked punctuation in subject', 'Repeated ! or ? is a classic filter feature.'],
    [phrases.length > 0, 'warn', 'Spam-trigger phrasing', phrases.slice(0, 5).join(', ')],
    [links > 5, 'warn', `${links} links in one email`, 'Link-heavy mail scores worse — one or two is the sweet spot.'],
    [links >= 1 && words < 25, 'info', 'Thin body around a link', `${words} words plus a link is a low-content pattern filters dislike.`],
  ];
  return {
    findings: tests.flatMap(([applies, level, issue, detail]) => (applies ? [{ where, level, issue, detail }] : [])),
    hasWayOut: /unsubscribe|opt[ -]?out|stop receiving|no longer wish|remove me|not the right person/i.test(plain),
  };
}

export async function checkDeliverability(app: App, days: number): Promise<Deliverability> {
  const { store } = app;
  const config = app.loadConfig();
  // The work address in the settings only tells whose invitations are the user's.
  const account = app.use(sending).leavesFrom(config, {}) || String(config.fromEmail || config.userEmail || '').toLowerCase();
  const domain = account.split('@')[1] ?? '';
  const dns = domain ? dnsOf(app, domain, account) : null;
  const all = await trackedSends(app);
  const since = startOfLast(days, app.now());
  const sends = all.filter(({ time }) => time >= since);
  const engaged = new Set(all.flatMap(({ opened, clicked, address: to }) => (opened || clicked ? to : [])));
  const contacts = (await app.use(recordRows).read('contact', ['email', 'status', 'emailCandidates'])) as readonly Partial<Contact>[];
  const dead = new Set<string>();
  let undeliverableContacts = 0;
  await eachInSteps(contacts, ({ email, status, emailCandidates = [] }) => {
    const isDead = /^(?:undeliverable|bounced)$/i.test(status ?? '');
    if (isDead) undeliverableContacts += 1;
    const tried = (emailCandidates ?? []).flatMap(({ address, deliverable }) => (deliverable === 'bounced' ? address : []));
    for (const address of [isDead ? email : '', ...tried].map(comparable)) if (address) dead.add(address);
  });
  // Where a report tells which mail came back, the ones before it arrived.
  for (const { bounced, address: to } of all) if (bounced) dead.delete(to);
  const hasBounced = ({ bounced, address: to }: (typeof sends)[number]): boolean => Boolean(bounced) || dead.has(to);
  const bounced = sends.filter(hasBounced).length;
  const neverEngaged = sends.filter(({ address: to }) => !engaged.has(to)).length;
  const perDomain = Map.groupBy(sends, ({ address: to }) => (to.indexOf('@') > 0 ? to.slice(to.indexOf('@') + 1) : ''));
  const copy = store.getAll('followup').filter(({ archived }) => !archived);
  const linted = copy
    .slice(0, 200)
    .map(({ name = '', subject = '', body, htmlBody }) => lintOne(name || subject, subject, String(body || htmlBody || '')));
  return {
    ok: true,
    dns: await dns,
    sending: {
      sends: sends.length,
      opened: sends.filter(({ opened }) => opened).length,
      replied: sends.filter(({ replied }) => replied).length,
      bounced,
      bounceRate: sends.length && bounced / sends.length,
      undeliverableContacts,
      neverEngaged,
      neverEngagedShare: sends.length && neverEngaged / sends.length,
      byDay: Object.fromEntries([...Map.groupBy(sends, ({ time }) => localDay(new Date(time)))].map(([day, list]) => [day, list.length])),
      domains: [...perDomain]
        .filter(([name]) => name)
        .map(([name, list]) => ({
          domain: name,
          sends: list.length,
          opens: list.filter(({ opened }) => opened).length,
          replies: list.filter(({ replied }) => replied).length,
        }))
        .toSorted((a, b) => b.sends - a.sends)
        .slice(0, 20),
    },
    findings: linted
      .flatMap(({ findings }) => findings)
      .toSorted((a, b) => Number(b.level === 'warn') - Number(a.level === 'warn'))
      .slice(0, 40),
  };
}
