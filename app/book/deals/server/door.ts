import { service, type Service } from '#core/server/feature.ts';
import type { Opportunity } from '../shared/opportunity.ts';
import type { Product } from '../shared/product.ts';

export interface PricingFields {
  /** Every product of the deal; some have no metrics. */
  products: { id: string; name: string; metrics: string[] }[];
  /** The metrics of them all, each once; a line that begins with `## ` is a heading. */
  fields: string[];
}

/** A file in base64 with its name, or pasted text, whose lines may be split at commas. */
export interface MetricsUpload {
  filename?: string;
  data?: string;
  text?: string;
  commaSplit?: boolean;
}
export interface UploadedMetrics {
  /** Whether the upload names products. */
  multi: boolean;
  groups: { product: string; metrics: string[] }[];
}

/** What a deal is about, and the questions that a quote for it needs answered. */
export interface DealProducts {
  _oppProducts(deal: Opportunity): Product[];
  _oppPricingFields(deal: Opportunity): PricingFields;
  /** Rows of texts; throws for a workbook that can't be read. */
  _pmGridFromUpload(upload: MetricsUpload): Promise<string[][]>;
  _pmInterpret(grid: readonly string[][]): UploadedMetrics;
}
export const dealProducts: Service<DealProducts> = service('the products of deals');
