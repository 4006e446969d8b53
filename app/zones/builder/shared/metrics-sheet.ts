// The numbers that a quote needs, as a sheet for the customer to fill in.
import { headingIn } from '#zones/hub/shared/quote-fields.ts';

const quoted = (cell: string): string => `"${cell.replaceAll('"', '""')}"`;

export function metricsSheet(lines: readonly string[]): { text: string; count: number } {
  const written = ['Section,Metric,Value'];
  let section = '';
  for (const line of lines) {
    const heading = headingIn(line);
    if (heading !== undefined) section = heading;
    else if (line.trim()) written.push([section, line, ''].map(quoted).join(','));
  }
  return { text: `\uFEFF${written.join('\r\n')}`, count: written.length - 1 };
}

export function metricsName(company: string = ''): string {
  const name = company.replace(/[^\p{L}\p{M}\p{N}]+/gu, '-').replace(/^-|-$/g, '');
  return `${name && `${name}-`}quote-metrics.csv`;
}
