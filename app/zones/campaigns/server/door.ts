import { service, type Service } from '#core/server/feature.ts';

/** The series of mails that goes with a zone, as far as others read it. */
export interface ZoneCampaign {
  productId?: string;
  productName?: string;
  industry?: string;
  /** Summaries of the page's sections, by the key of their item. */
  sums?: { [itemKey: string]: string };
}
/** Null for a zone without one. */
export const zoneCampaigns: Service<(zoneId: string) => Promise<ZoneCampaign | null>> = service('the campaigns of zones');
