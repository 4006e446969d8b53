// The numbers that a quote needs, as a sheet for the customer to fill in.
const quoted = (cell: string): string => `"${cell.replaceAll('"', '""')}"`;

export function metricsSheet(lines: readonly string[]): { text: string; count: number } {
  const written = ['Section,Metric,Value'];
  let section = '';
  for (const line of lines) {
    if (line.startsWith('## ')) section = line.slice(3).trim();
    else if (line.trim()) written.push([section, line, ''].map(quoted).join(','));
  }
  return { text: `\uFEFF${written.join('\r\n')}`, count: written.length - 1 };
}

export function metricsName(company: string = ''): string {
  const name = company.replace(/[^a-z\d]+/gi, '-').replace(/^-|-$/g, '');
  return `${name && `${name}-`}quote-metrics.csv`;
}
