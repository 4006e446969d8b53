/** Which of an account's own files go to every zone that holds the account, chosen once. */
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';

export const mostFiles = 60;

export interface ShareChoice {
  /** On the zones' Documents, for their chats to answer from, and those of both that partners get too. */
  show: string[];
  ask: string[];
  partners: string[];
}
export interface AccountShare extends BaseRecord, ShareChoice {
  companyId: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    account_share: AccountShare;
  }
}
export const shareIdOf = (cid: string): string => `share_${cid}`;

export function bounded(choice: Partial<ShareChoice> | null | undefined): ShareChoice {
  const list = (ids: unknown): string[] => (Array.isArray(ids) ? [...new Set(ids.map(String))].slice(0, mostFiles) : []);
  const [show, ask] = [list(choice?.show), list(choice?.ask)];
  return { show, ask, partners: list(choice?.partners).filter((id) => show.includes(id) || ask.includes(id)) };
}

/** The files that reach a zone's Documents (`show`) or its chat (`ask`). */
export function applies(
  choice: Partial<ShareChoice> | null | undefined,
  which: 'show' | 'ask',
  { shareOff = [], lens, partnerId }: Pick<WorkZone, 'shareOff' | 'lens' | 'partnerId'>,
): string[] {
  const { partners, ...lists } = bounded(choice);
  const isPartners = lens === 'partner' || Boolean(partnerId);
  return lists[which].filter((id) => !shareOff.includes(id) && (!isPartners || partners.includes(id)));
}

export interface AccountZones {
  ok: true;
  cid: string;
  name: string;
  zones: { id: string; name: string; kind: string; live: boolean; publishedAt: string }[];
  docs: { id: string; name: string; ext: string; at: string; hasText: boolean; show: boolean; ask: boolean; partners: boolean }[];
}
export const accountZones: Route<{ cid: string }, AccountZones> = route('GET', '/api/account-share');
export const saveAccountShare: Route<{ cid: string } & ShareChoice, AccountZones> = route('POST', '/api/account-share');
