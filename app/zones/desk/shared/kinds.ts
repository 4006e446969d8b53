import type { ZoneRow } from '#zones/hub/shared/zone.ts';

export const KINDS = {
  customer: 'Customer',
  work: 'Work',
  partner: 'Partner',
  sales: 'Sales',
  home: 'Home',
  seller: 'Seller',
  team: 'Team',
  shared: 'Shared with me',
} as const;
export type Kind = keyof typeof KINDS;

export function kindOf(row: Partial<ZoneRow> | null | undefined): Kind {
  if (row?.teamZone) return 'shared';
  if (row?.entityType === 'work_zone') return row.partnerZone ? 'partner' : row.salesZone ? 'sales' : 'work';
  if (row?.entityType === 'buyer_zone') return 'home';
  if (row?.entityType === 'seller_zone') return 'seller';
  return row?.variant === 'team' ? 'team' : 'customer';
}

export function zoneName({ entityName, title }: Pick<ZoneRow, 'entityName' | 'title'>): string {
  return entityName || title || 'Zone';
}
