import { fieldIn, type Headings } from '#book/imports/shared/column-names.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { headingOf } from '../../shared/metric-lines.ts';
import type { UploadedMetrics } from '../door.ts';

const mostLines = 60;
/** In English; `fieldIn` knows what they are called abroad. */
const headings: Headings = [
  ['product', /^(?:product(?: name)?|sku|offering)$/],
  ['section', /^(?:section|group|heading|category)$/],
  ['metric', /^(?:(?:pricing )?metrics?|metric name|field|name|question|input)$/],
];

interface Columns {
  /** Whether the first row names them. */
  named: boolean;
  /** -1 for a column that isn't there. */
  product: number;
  section: number;
  metric: number;
}

function columnsOf(grid: readonly string[][]): Columns {
  const first = (grid[0] ?? []).map((cell) =>
    fieldIn(
      headings,
      cell
        .toLowerCase()
        .replace(/[^\p{L}\d]+/gu, ' ')
        .trim(),
    ),
  );
  const [product, section, metric] = ['product', 'section', 'metric'].map((field) => first.indexOf(field)) as [number, number, number];
  if (product < 0 && section < 0 && metric < 0) {
    const isWide = grid.some((row) => row.length > 1);
    return { named: false, product: -1, section: isWide ? 0 : -1, metric: isWide ? 1 : 0 };
  }
  const other = first.findIndex((_, column) => column !== product && column !== section);
  return { named: true, product, section, metric: metric < 0 ? other : metric };
}

interface Group {
  product: string;
  section: string;
  metrics: string[];
}

/** Reads a table as metric lists, one for each product that it names. */
export function _pmInterpret(grid: readonly string[][]): UploadedMetrics {
  const columns = columnsOf(grid);
  const groups = new Map<string, Group>();
  let named = '';
  for (const row of columns.named ? grid.slice(1) : grid) {
    const cell = (at: number): string => (row[at] ?? '').trim();
    const [section, metric] = [cell(columns.section), cell(columns.metric)];
    // Many sheets write a product once, beside the first of its metrics.
    named = cell(columns.product) || named;
    if (!metric) continue;
    const key = comparable(named);
    const group = groups.get(key) ?? { product: named, section: '', metrics: [] };
    groups.set(key, group);
    addLine(group, section, metric);
  }
  return {
    multi: columns.product >= 0,
    groups: Array.from(groups.values(), ({ product, metrics }) => ({
      product,
      metrics: metrics.slice(0, mostLines),
      ...(metrics.length > mostLines && { leftOut: metrics.length - mostLines }),
    })),
  };
}

function addLine(group: Group, section: string, metric: string): void {
  const heading = headingOf(metric) ?? (section !== group.section ? section : '');
  if (heading) {
    group.metrics.push(`## ${heading}`);
    group.section = heading;
  }
  if (headingOf(metric) === undefined && !group.metrics.includes(metric)) group.metrics.push(metric);
}
