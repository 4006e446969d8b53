import type { BaseRecord } from '#core/shared/records.ts';

/** What the user sells. */
export interface Product extends BaseRecord {
  name?: string;
  sku?: string;
  price?: string | number;
  category?: string;
  description?: string;
  /** Other names, separated by commas, semicolons or line ends. */
  aliases?: string;
  tiers?: { name: string; unit?: string; note?: string }[];
  /** The questions that a quote needs answered; a line that begins with `##` is a heading. */
  pricingMetrics?: string[];
  deleted?: boolean;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    product: Product;
  }
}

/** The fields a column list shows by default and a bulk update may change, in this order. */
export const productFields: readonly (keyof Product)[] = ['name', 'sku', 'price', 'category', 'description'];
