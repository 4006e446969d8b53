// Which accounts and which people belong to a partner.
import { isInactive } from '#book/contacts/shared/contact-status.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { partnerName } from './partnership.ts';
import type { PartnerAccount, PartnerPerson, PartnerRow } from '../shared/partner-zone.ts';

const most = { accounts: 200, deals: 3, partners: 400 };
const plain = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .toLowerCase();

interface Deal {
  id: string;
  companyId: string;
  name: string;
  isOpen: boolean;
}
interface Deals {
  byId: Map<string, Deal>;
  /** By the partner's id, and by its name in lower case. */
  ofPartner: Map<string, Deal[]>;
  withOpen: Set<string>;
}

/**
 * Looks through the deals once for all partners, and again when one has changed. Partners learn by themselves of what is here,
 * so nothing is that waits for the user's review, nor what comes by a deal that they keep to themselves.
 */
export interface Partners {
  accountsFor(partnerId: string): Promise<PartnerAccount[]>;
  peopleOf(partnerId: string): Promise<PartnerPerson[]>;
  list(live: ReadonlyMap<string, number>): Promise<PartnerRow[]>;
}
export const partners: Service<Partners> = service('partners with their accounts');

export function makePartners(app: App): Partners {
  const { store } = app;
  let kept: { version: number; deals: Promise<Deals> } | undefined;

  async function readDeals(): Promise<Deals> {
    const deals: Deals = { byId: new Map(), ofPartner: new Map(), withOpen: new Set() };
    const fields = ['companyId', 'stage', 'name', 'title', 'partnerId', 'partnerName', '_pendingConfirm', 'teamSyncOff'] as const;
    await eachInSteps(
      await store.findLiteSoon('opportunity', fields),
      ({ id, companyId, stage, partnerId, partnerName: named, ...row }) => {
        if (!companyId || row.teamSyncOff || isUnderReview(row)) return;
        const deal = { id, companyId: String(companyId), name: firstText(row, 'name', 'title'), isOpen: !isClosed({ stage }) };
        deals.byId.set(id, deal);
        if (deal.isOpen) deals.withOpen.add(deal.companyId);
        for (const key of new Set([partnerId && `id ${partnerId}`, named && `name ${plain(named)}`])) {
          if (key) deals.ofPartner.set(key, [...(deals.ofPartner.get(key) ?? []), deal]);
        }
      },
    );
    return deals;
  }
  function dealsNow(): Promise<Deals> {
    const version = store.tableVersion('opportunity');
    if (kept?.version !== version) kept = { version, deals: readDeals() };
    return kept.deals;
  }

  async function accountsFor(partnerId: string): Promise<PartnerAccount[]> {
    const partner = store.get('partner', partnerId);
    if (!partner) return [];
    const { byId, ofPartner, withOpen } = await dealsNow();
    const linked = store.getLinked(partnerId);
    const named = plain(partnerName(partner));
    const through = [
      ...linked.flatMap((id) => byId.get(id) ?? []),
      ...(ofPartner.get(`id ${partnerId}`) ?? []),
      ...((named && ofPartner.get(`name ${named}`)) || []),
    ];
    const names = new Map<string, Set<string>>();
    for (const { id } of store.findLiteIds('company', [], linked)) names.set(id, new Set());
    for (const { companyId, name } of through) names.set(companyId, (names.get(companyId) ?? new Set()).add(cut(name || 'Deal', 100)));
    const onFile = store.findLiteIds('company', ['companyName', 'name', '_pendingConfirm'], [...names.keys()]);
    return onFile
      .filter((company) => !isUnderReview(company))
      .map((company) => ({
        cid: company.id,
        name: cut(firstText(company, 'companyName', 'name') || company.id, 120),
        deals: [...(names.get(company.id) ?? [])].slice(0, most.deals),
        open: withOpen.has(company.id),
      }))
      .sort((a, b) => a.name.localeCompare(b.name))
      .slice(0, most.accounts);
  }

  async function peopleOf(partnerId: string): Promise<PartnerPerson[]> {
    const seen = new Set<string>();
    const onFile = (await store.find('contact', { partnerId })).filter((contact) => !isUnderReview(contact));
    const people = onFile.flatMap((contact): PartnerPerson | [] => {
      const email = cut(firstAddress(contact.email ?? ''), 160);
      const name = cut(firstText(contact, 'name') || [contact.firstName, contact.lastName].filter(Boolean).join(' '), 90);
      if ((!name && !email) || (email && seen.has(email))) return [];
      seen.add(email);
      return { id: contact.id, name, title: cut(firstText(contact, 'jobTitle', 'title'), 90), email };
    });
    return people.sort((a, b) => (a.name || a.email).localeCompare(b.name || b.email));
  }

  return {
    accountsFor,
    peopleOf,
    async list(live) {
      const named = store
        .findLite('partner', ['name', 'companyName'])
        .filter((partner) => partnerName(partner))
        .slice(0, most.partners);
      const people = new Map<string, Set<string>>();
      const fields = ['partnerId', 'email', 'status', '_pendingConfirm'] as const;
      await eachInSteps(await store.findLiteSoon('contact', fields), ({ partnerId, email, status, ...contact }) => {
        if (partnerId && email && !isInactive({ status }) && !isUnderReview(contact))
          people.set(String(partnerId), (people.get(String(partnerId)) ?? new Set()).add(plain(email)));
      });
      const rows: PartnerRow[] = [];
      for (const partner of named) {
        await pause();
        const { id } = partner;
        const accounts = (await accountsFor(id)).length;
        rows.push({ id, name: cut(partnerName(partner), 120), accounts, people: people.get(id)?.size ?? 0, live: live.get(id) ?? 0 });
      }
      return rows.sort((a, b) => b.live - a.live || b.accounts - a.accounts || a.name.localeCompare(b.name));
    },
  };
}

export const companyNamed = ({ store }: App, cid: string): string => {
  const company = store.get('company', cid);
  return company ? cut(displayName('company', company), 120) : '';
};
