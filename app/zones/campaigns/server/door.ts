import { service, type Service } from '#core/server/feature.ts';
import type { SeriesMail } from '../shared/campaign.ts';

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

export interface SeriesAct extends Record<'label' | 'name' | 'ref' | 'at', string> {
  kind: 'series_sent' | 'series_open' | 'series_click';
}
export interface SeriesResults {
  /** The oldest first; none for a zone without a series. */
  sentFor(roomId: string): SeriesMail[];
  /** What happened after a moment, for the zone's digest. */
  digestActs(roomId: string, sinceIso: string): SeriesAct[];
}
export const seriesResults: Service<SeriesResults> = service('what came of the zones’ series');
