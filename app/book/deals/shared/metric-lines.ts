import type { Product } from './product.ts';

/** The title of a section, when a line of a metric list is a heading: it begins with `##`. */
export function headingOf(line: string): string | undefined {
  return /^##\s*(.*)$/s.exec(line)?.[1]?.trim();
}

/** A product's metric list, without its empty lines. */
export function _pmLines({ pricingMetrics }: Product): string[] {
  const lines = Array.isArray(pricingMetrics) ? pricingMetrics : String(pricingMetrics ?? '').split('\n');
  return lines.map((line) => String(line ?? '').trim()).filter(Boolean);
}
