// The partnership itself, as a partner's page tells it: deals won together, coming events, and who the partner is.
import { firstText } from '#book/records/shared/first-text.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Company, Partner } from '#book/companies/shared/company.ts';
import { oldTechText, techStackOf } from '#book/companies/shared/tech-stack.ts';
import { businessTypeOf, businessTypes } from '#book/deals/shared/business-type.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isWon } from '#book/deals/shared/stages.ts';
import { industryWords } from '#zones/campaigns/shared/items.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import { joinedThree } from '#zones/hub/shared/work-forms.ts';
import type { PartnerEvent, Partnership, PartnerWin } from '#zones/hub/shared/work.ts';
import type { ReaderForm } from '#zones/work-zones/server/door.ts';

const most = { wins: 60, events: 60, shares: 60, shownWins: 24, shownEvents: 12, like: 4, about: 900, text: 900 };

type Given = { by?: string; at?: string };
export type Win = PartnerWin & Given;
export type KeptEvent = PartnerEvent & Given;
declare module '#book/companies/shared/company.ts' {
  interface Partner {
    /** What the partner's people added on their page. */
    wins?: Win[];
    events?: KeptEvent[];
    zoneAbout?: { key: string; text: string; url: string; by: string; at: string };
    /** What they told of single accounts. */
    zoneShares?: { key: string; cid: string; text: string; by: string; at: string }[];
  }
}
type Fields = { readonly [field: string]: unknown };

export const partnerName = (partner: object): string => firstText(partner, 'name', 'companyName');
const dayOf = (value: unknown): string => (/^\d{4}-\d{2}-\d{2}$/.test(cut(value, 10)) ? cut(value, 10) : '');
const webAddress = (value: unknown): string => {
  const text = cut(value, 500).trim();
  return /^https?:\/\/[^\s"'<>]+$/i.test(text) ? text : '';
};
/** A site may be on file without its scheme. */
const siteOf = (partner: object): string => {
  const site = firstText(partner, 'url', 'companyUrl', 'website');
  return webAddress(site && !/^https?:/i.test(site) ? `https://${site}` : site);
};

export function cleanWin(given: unknown): Win | undefined {
  const win = Object(given) as Fields;
  const customer = cut(win['customer'], 120).trim();
  if (!customer) return undefined;
  const year = cut(win['year'], 4);
  return {
    id: cut(win['id'], 48),
    customer,
    title: cut(win['title'], 160),
    summary: cut(win['summary'], most.text),
    industry: cut(win['industry'], 80),
    platform: cut(win['platform'], 160),
    year: /^\d{4}$/.test(year) ? year : '',
    url: webAddress(win['url']),
    source: win['source'] === 'deal' ? 'deal' : 'page',
    by: cut(win['by'], 90),
    at: cut(win['at'], 30),
    closed: dayOf(win['closed']),
    products: cut(win['products'], 160),
    kind: cut(win['kind'], 24),
    rep: cut(win['rep'], 90),
    cid: cut(win['cid'], 48),
  };
}

function cleanEvent(given: unknown): KeptEvent | undefined {
  const event = Object(given) as Fields;
  const [name, date, end] = [cut(event['name'], 120).trim(), dayOf(event['date']), dayOf(event['end'])];
  if (!name || !date) return undefined;
  return {
    id: cut(event['id'], 48),
    name,
    date,
    // One that is typed as over before it begins would never be shown.
    end: end > date ? end : '',
    where: cut(event['where'], 120),
    url: webAddress(event['url']),
    note: cut(event['note'], 300),
    by: cut(event['by'], 90),
    at: cut(event['at'], 30),
  };
}

/** The newest deals that were won with the partner, whichever way it came to them. */
export function wonTogether(
  partner: Partner,
  linked: readonly string[],
  companies: readonly Company[],
  deals: readonly Opportunity[],
): Win[] {
  const [links, named, accounts] = [new Set(linked), partnerName(partner).toLowerCase(), new Map(companies.map((one) => [one.id, one]))];
  // On an account of several partners, a deal that names another was won with that one.
  const isTogether = ({ id, companyId = '', partnerId = '', partnerName: name = '' }: Opportunity): boolean =>
    links.has(id) ||
    (links.has(companyId) && !partnerId && !name.trim()) ||
    partnerId === partner.id ||
    (named !== '' && name.trim().toLowerCase() === named);
  return deals
    .flatMap((deal): Win | [] => {
      const company = accounts.get(deal.companyId ?? '');
      if (!deal.id || !company || !isWon(deal) || !isTogether(deal)) return [];
      const [closed, kind] = [cut(closedAt(deal) || deal.closeDate, 10), businessTypeOf(deal)];
      const tech = company as unknown as Fields;
      return (
        cleanWin({
          id: `d-${cut(deal.id, 44)}`,
          cid: company.id,
          customer: firstText(company, 'companyName', 'name'),
          title: firstText(deal, 'name', 'title'),
          industry: firstText(company, 'companyIndustry', 'industry'),
          platform: Object.values(techStackOf(tech)).join(', ') || oldTechText(tech) || firstText(company, 'platform'),
          products: (deal.products?.length && deal.products.join(', ')) || deal.product,
          kind: kind ? businessTypes[kind] : '',
          rep: deal.owner,
          year: closed.slice(0, 4),
          closed,
          source: 'deal',
        }) ?? []
      );
    })
    .sort((a, b) => (b.closed ?? '').localeCompare(a.closed ?? ''))
    .slice(0, most.wins);
}

const tooGeneral = new Set(
  'and the for with inc llc ltd company group software system systems platform platforms cloud service services solution solutions data server online web app apps tool tools suite management business digital tech technology technologies'.split(
    ' ',
  ),
);
const words = (text = ''): string[] => text.toLowerCase().match(/[\p{L}\p{N}+#]{2,}/gu) ?? [];

export interface LikeAccount {
  cid: string;
  name: string;
  industry?: string;
  tech?: readonly string[];
}
/** The accounts on the page that look like the customer of a win. */
export function similarTo(win: PartnerWin, accounts: readonly LikeAccount[]): { cid: string; name: string; why: string }[] {
  const industry = new Set(industryWords(win.industry ?? ''));
  const platform = words(win.platform).filter((word) => !tooGeneral.has(word));
  const found: { cid: string; name: string; why: string }[] = [];
  for (const { cid, name, industry: own, tech = [] } of accounts) {
    if (!name || cid === win.cid || name.toLowerCase() === win.customer.toLowerCase()) continue;
    const shared = platform.map((word) => tech.find((one) => words(one).includes(word))).find(Boolean);
    const reasons = [
      words(own).some((word) => industry.has(word)) && 'same industry',
      shared && `also runs ${cut(shared.replace(/^[^:]{1,30}:\s*/, ''), 60)}`,
    ].filter(Boolean);
    if (reasons.length) found.push({ cid, name, why: reasons.join(', ') });
    if (found.length === most.like) break;
  }
  return found;
}

export function aboutOf(partner: Partner): NonNullable<Partnership['about']> {
  const { zoneAbout: own, partnerType: type = '' } = partner;
  const url = own?.url || siteOf(partner);
  return own?.text ? { text: own.text, url, type, mine: true, by: own.by, at: own.at } : { text: '', url, type, mine: false };
}

/** What the page carries, within its bounds. */
export function cleanPage(given: Partnership): Partnership {
  const wins = firstOf(given.wins, most.shownWins).flatMap((one) => {
    const win = cleanWin(one);
    if (!win) return [];
    const { by: _by, at: _at, ...shown } = win;
    const like = firstOf(one.like, most.like).map(({ cid, name, why }) => ({
      cid: cut(cid, 48),
      name: cut(name, 120),
      why: cut(why, 120),
    }));
    return { ...shown, like, ...(/^r\d{1,2}$/.test(one.rp ?? '') && { rp: one.rp }) };
  });
  const events = firstOf(given.events, most.shownEvents).flatMap((one) => {
    const event = cleanEvent(one);
    if (!event) return [];
    const { by: _by, at: _at, ...shown } = event;
    return shown;
  });
  const { text, url, type, mine, by, at } = given.about ?? {};
  const about = {
    text: cut(text, most.about),
    url: webAddress(url),
    type: cut(type, 60),
    mine: mine === true,
    by: cut(by, 90),
    at: cut(at, 30),
  };
  return { wins, events, about };
}

export function forPage(partner: Partner, deals: readonly Win[], accounts: readonly LikeAccount[], now: number): Partnership {
  const given = firstOf(partner.wins, Infinity)
    .flatMap((one) => cleanWin(one) ?? [])
    .sort((a, b) => (b.at ?? '').localeCompare(a.at ?? ''));
  const once = new Map<string, Win>();
  for (const win of [...deals, ...given]) {
    const key = `${win.customer}|${win.title}`.toLowerCase();
    if (!once.has(key)) once.set(key, win);
  }
  const onPage = new Set(accounts.map(({ cid }) => cid));
  const wins = [...once.values()]
    .slice(0, most.shownWins)
    .map((win) => ({ ...win, like: similarTo(win, accounts), cid: onPage.has(win.cid ?? '') ? win.cid : '' }) as PartnerWin);
  const today = localDay(new Date(now));
  const events = firstOf(partner.events, Infinity)
    .flatMap((one) => cleanEvent(one) ?? [])
    .filter(({ date, end }) => (end || date) >= today)
    .sort((a, b) => a.date.localeCompare(b.date));
  return cleanPage({ wins, events, about: aboutOf(partner) });
}

export interface Taken {
  kind: 'win' | 'event' | 'about' | 'share';
  by: string;
  text: string;
  cid?: string;
}

interface SentForm extends Pick<ReaderForm, 'fields'> {
  /** By which the form counts once. */
  key: string;
  by: string;
  at: string;
}
/** Writes a form onto the partner's record, in place. `false`: it holds nothing to keep, or was taken before. */
type Taker = (partner: Partner, form: SentForm) => Taken | boolean;

const isNew = (list: readonly { id?: string; key?: string }[] = [], key: string): boolean =>
  !list.some((one) => one.id === key || one.key === key);
const takers: Readonly<Record<string, Taker>> = {
  wz_win(partner, { fields, key, by, at }) {
    const win = isNew(partner.wins, key) && cleanWin({ ...fields, id: key, summary: joinedThree('s', fields), source: 'page', by, at });
    if (!win) return false;
    partner.wins = [...(partner.wins ?? []), win].slice(-most.wins);
    return { kind: 'win', by, text: [win.customer, win.title].filter(Boolean).join(': ') };
  },
  wz_event(partner, { fields, key, by, at }) {
    const event = isNew(partner.events, key) && cleanEvent({ ...fields, id: key, by, at });
    if (!event) return false;
    partner.events = [...(partner.events ?? []), event].slice(-most.events);
    return { kind: 'event', by, text: [`${event.name} on ${event.date}`, event.where].filter(Boolean).join(', ') };
  },
  wz_about(partner, { fields, key, by, at }) {
    const text = cut(joinedThree('a', fields), most.about);
    if (partner.zoneAbout?.key === key || text.length < 10) return false;
    partner.zoneAbout = { key, text, url: webAddress(fields['url']), by, at };
    return { kind: 'about', by, text: text.slice(0, 300) };
  },
  wz_share(partner, { fields, key, by, at }) {
    const [cid, text] = [cut(fields['accountId'], 48), cut(fields['text'], 1000).trim()];
    if (!isNew(partner.zoneShares, key) || !cid || !text) return false;
    partner.zoneShares = [...(partner.zoneShares ?? []), { key, cid, text, by, at }].slice(-most.shares);
    return { kind: 'share', by, text, cid };
  },
  wz_entry_remove(partner, { fields }) {
    const id = cut(fields['id'], 48);
    const [wins, events] = [partner.wins ?? [], partner.events ?? []];
    if (!id || ![...wins, ...events].some((one) => one.id === id)) return false;
    partner.wins = wins.filter((one) => one.id !== id);
    partner.events = events.filter((one) => one.id !== id);
    return true;
  },
};

/** Writes what readers sent from the page onto the partner's record, in place; each form counts once, by its key. */
export function take(partner: Partner, forms: readonly ReaderForm[], now: number): { added: Taken[]; changed: boolean } {
  const added: Taken[] = [];
  let changed = false;
  for (const { title, fields, by: name, email, at: sentAt } of forms) {
    if (!Object.hasOwn(takers, title)) continue;
    const at = sentAt || new Date(now).toISOString();
    const taken = takers[title]!(partner, { fields, key: cut(fields['key'] || at, 40), by: cut(name || email, 90), at });
    if (taken) changed = true;
    if (typeof taken === 'object') added.push(taken);
  }
  return { added, changed };
}
