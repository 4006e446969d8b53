import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import { plainAddress, presync } from '#mail/mailbox/shared/account-query.ts';
import { _modeTagOf, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import { isSide, showsIn } from './sides.ts';

// The wall between work and life. Every mailbox and every company stands on a side; an empty side is both.

/** The known accounts that a mode may see, with what it takes to place any other. */
export interface AllowedAccounts {
  accounts: ReadonlySet<string>;
  mode: Side;
  tags: Config['modeAccounts'];
}

/** Nothing for a mode without a wall. */
export function _spaceAcctSet(config: Config, mode: string | undefined): AllowedAccounts | undefined {
  if (!isSide(mode)) return undefined;
  const { gmailEmail, userEmail, outlookAccount, outlookOAuth, extraInboxes = [], modeAccounts: tags = {} } = config;
  const linked = extraInboxes.map(({ email }) => email);
  const known = [presync, gmailEmail, userEmail, outlookAccount, outlookOAuth?.account, ...linked, ...Object.keys(tags)].map(plainAddress);
  return { accounts: new Set(known.filter((account) => account && showsIn(_modeTagOf(account, tags), mode))), mode, tags };
}

/** Whether a record that came from mail may be shown. One whose mailbox can't be told counts as imported history. */
export function _spaceKeep(
  record: { accountEmail?: unknown; emailId?: unknown },
  allowed: AllowedAccounts | undefined,
  accountOf?: { get(mailId: string): string | undefined },
): boolean {
  if (!allowed) return true;
  const account = plainAddress(record.accountEmail) || accountOf?.get(String(record.emailId ?? '')) || presync;
  return allowed.accounts.has(account) || showsIn(_modeTagOf(account, allowed.tags), allowed.mode);
}

export const sideFields = ['space', 'isPartner', '_etype', 'isCustomer', 'customerOverride', 'placeKindSet', 'source'] as const;
export type Sided = { readonly [Field in (typeof sideFields)[number]]?: unknown };

/** The fields by which an activity names what it is about; the first that is filled tells its side. */
export const linkFields = ['companyId', 'entityId', 'contactId', 'opportunityId'] as const;

/** What shows that the user does business with a company: records under it, or a rule that names it a partner. */
export interface WorkEvidence {
  contacts?: number | boolean;
  opps?: number | boolean;
  leads?: number | boolean;
  partner?: boolean;
}

/** The sources of companies that were made from mail. */
export const madeFromMail: readonly unknown[] = ['inbox_auto', 'inbox', 'backfill', 'migrate'];

/** Whether a company is a place of the user's own life, such as a shop or a clinic, and no account. */
export function _coIsLifePlace(company: Sided | null | undefined, { contacts, opps, leads, partner }: WorkEvidence = {}): boolean {
  if (!company) return false;
  const { space, isPartner, _etype, isCustomer, customerOverride, placeKindSet, source } = company;
  if (isSide(space)) return space === 'life';
  if (contacts || opps || leads || partner) return false;
  if (isPartner || isCustomer || customerOverride === 'on' || _etype === 'partner' || _etype === 'customer') return false;
  return Boolean(placeKindSet) || madeFromMail.includes(source);
}

/** Empty for a company that is on both sides, or not on file. */
export function _coSideOf(company: Sided | null | undefined, evidence?: WorkEvidence): Side | '' {
  if (!company || company.space === 'both') return '';
  return _coIsLifePlace(company, evidence) ? 'life' : 'work';
}

/** The ids of the companies that are not on the work side alone, which most are. */
export interface OffWork {
  life: string[];
  both: string[];
}

/** Tells the side of any company that is on file. */
export function sideAmong({ life, both }: OffWork): (companyId: string) => Side | '' {
  const [inLife, inBoth] = [new Set(life), new Set(both)];
  return (id) => (inLife.has(id) ? 'life' : inBoth.has(id) ? '' : 'work');
}

export const companySides: Route<object, { ok: true } & OffWork> = route('GET', '/api/company-sides');
