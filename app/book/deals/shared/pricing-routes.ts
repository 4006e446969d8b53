import { route, type Route } from '#core/shared/route.ts';

/** Who answered a question of a quote, and when. */
export interface AnsweredBy {
  /** `seller` on the deal's page, `zone` for the buyer in the deal's zone. */
  source: string;
  who?: string;
  at?: string;
}
interface Named {
  id: string;
  name: string;
}
export interface ProductMetrics {
  ok: true;
  /** A line that begins with `##` is a heading. */
  metrics: string[];
  product: Named;
}
export interface DealMetrics {
  ok: true;
  /** The metrics of the deal's products. */
  fields: string[];
  values: { [metric: string]: string };
  valuesMeta: { [metric: string]: AnsweredBy };
  opportunity: Named;
  products: Named[];
}
type Saved = { ok: true; metrics?: string[] };

export const productMetrics: Route<{ productId: string }, ProductMetrics> = route('GET', '/api/pricing-metrics');
export const dealMetrics: Route<{ opportunityId: string }, DealMetrics> = route('GET', '/api/pricing-metrics');
export const saveMetrics: Route<{ productId: string; metrics: string[] }, Saved> = route('POST', '/api/pricing-metrics');
/** `who` answered, where it was not the user. */
export const saveAnswers: Route<{ opportunityId: string; values: { [metric: string]: string }; source: string; who?: string }, Saved> =
  route('POST', '/api/pricing-metrics');

/** What a file would load: the metrics of one product, or of several that it names. */
export interface MetricsPreview {
  ok: true;
  groups: { productId?: string; product: string; metrics: string[]; leftOut?: number }[];
}
/** A file in base64, or text that was pasted. */
export interface MetricsSource {
  productId: string;
  filename?: string;
  data?: string;
  text?: string;
  commaSplit?: boolean;
}
export const previewMetrics: Route<MetricsSource, MetricsPreview> = route('POST', '/api/pricing-metrics/preview');
