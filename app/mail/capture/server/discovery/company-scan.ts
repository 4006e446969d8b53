import type { App } from '#core/server/app.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { companies } from '#book/companies/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { zvSystemDomain } from '#mail/mailbox/shared/system-mail.ts';
import type { CompanyScan, NewCompany } from '../door.ts';

/** They carry other people's mail, links and meetings, wherever the name stands in the domain. */
export const carriers: RegExp = new RegExp(
  [
    'safelinks',
    'urldefense',
    'doubleclick',
    'mailchimp',
    'list-manage',
    'mcsv\\.net',
    'googleusercontent',
    'zoom\\.(?:us|com)',
    'teams\\.(?:microsoft|live)',
    'meet\\.google',
    'webex',
    'calendar\\.google',
    'outlook\\.(?:office|live|com)',
  ].join('|'),
);
/** Networks and directories, where a firm has a page but no mail. */
const networks = /^(?:www\.)?(?:linkedin|twitter|x|facebook|instagram|youtube|tiktok|wikipedia|glassdoor|crunchbase|zoominfo)\.com$/;

/** The full stop belongs to "Inc." and "B.V.", and ends a sentence behind any other word. */
const abbreviated = /[\s,](?:(?:\p{L}\.\s?)+|(?:inc|ltd|co|corp)\.)$/iu;

function bareName(name: string): string {
  const plain = name
    .replace(/\s+/g, ' ')
    .replace(/[\s,;:]+$/, '')
    .trim();
  return abbreviated.test(plain) ? plain : plain.replace(/[\s.,;:]+$/, '');
}

/** Gathers the domains and the new companies that one pass over mail or text comes upon. */
export async function makeCompanyScan({ loadConfig, use }: App): Promise<CompanyScan> {
  const own = _ownMailIdentity(loadConfig()).domains;
  const known = await use(companies).index();
  const domains = new Set<string>();
  const suggestions = new Map<string, NewCompany>();

  return {
    domains,
    suggestions: () => [...suggestions.values()],
    pushDS(domain) {
      const host = domOf(domain);
      if (host.indexOf('.') < 1 || carriers.test(host) || networks.test(host) || zvSystemDomain(host)) return;
      const { dom } = _domainBrand(host);
      if (
        isFreeMail(dom) ||
        networks.test(dom) ||
        own.some((mine) => dom === mine || dom.endsWith(`.${mine}`) || host.endsWith(`.${mine}`))
      )
        return;
      domains.add(dom);
    },
    _pushNew(name, domain, via) {
      const plain = bareName(name);
      const canon = _coNameCanon(plain);
      if (plain.length < 3 || plain.length > 80 || !canon || known.named(plain) || suggestions.has(canon)) return;
      if (domain && known.at(domain)) return;
      suggestions.set(canon, { name: plain, domain, url: domain && `https://${domain}`, via });
    },
  };
}
