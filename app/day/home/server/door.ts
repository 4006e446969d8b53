import { service, type Service } from '#core/server/feature.ts';
import type { CardData, Metric, periods } from '../shared/cards.ts';

/** What a metric of the home cards stands at; kept until its table is written or the day ends. */
export type MetricValues = (metric: Metric, period: (typeof periods)[number]) => Promise<CardData>;
export const metricValues: Service<MetricValues> = service('the metrics of the home cards');

/** What was read from an address outside, for a quarter of an hour. */
export type Recent = <Value>(url: string, read: () => Promise<Value>) => Promise<Value>;
export const recentReads: Service<Recent> = service('what the home cards read lately');
