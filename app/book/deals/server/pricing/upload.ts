import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { _parseCsvBuffer, decodeText } from '#core/server/csv.ts';
import { readWorkbook } from '#core/server/workbook/workbook.ts';
import type { MetricsUpload } from '../door.ts';

const mostRows = 5000;

/** The cells of an uploaded file or of pasted text, trimmed, without empty rows. */
export async function _pmGridFromUpload({ filename = 'metrics.txt', data, text = '', commaSplit }: MetricsUpload): Promise<string[][]> {
  const grid = data ? await readGrid(filename, Buffer.from(data.replace(/^data:[^,]*,/, ''), 'base64')) : splitLines(text, commaSplit);
  // A cell of a spreadsheet may hold several lines, and a metric is one.
  const rows = grid.map((row) => row.map((cell) => cell.replace(/\s+/g, ' ').trim()));
  return rows.filter((row) => row.some(Boolean)).slice(0, mostRows);
}

async function readGrid(filename: string, bytes: Buffer): Promise<string[][]> {
  const kind = extname(filename).toLowerCase();
  if (['.xlsx', '.xlsm', '.xls', '.numbers'].includes(kind)) return readBook(bytes);
  if (kind === '.csv') {
    const { headers, rows } = _parseCsvBuffer(bytes);
    return [headers, ...rows];
  }
  const text = decodeText(bytes);
  return (kind === '.json' && readJson(text)) || splitLines(text);
}

/** The rows of every sheet. */
async function readBook(bytes: Buffer): Promise<string[][]> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-metrics-'));
  try {
    const path = join(folder, 'book');
    await writeFile(path, bytes);
    return (await readWorkbook(path)).flatMap(({ rows }) => rows);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** What a list in a mail, a document or Markdown puts before its lines. */
const listMark = /^\s*(?:[-–*•·▪◦●○☐]|\d{1,2}[.)])\s+/;

function splitLines(text: string, commaSplit = false): string[][] {
  return text.split(/\r?\n/).map((written) => {
    const line = written.replace(listMark, '').replace(/^\s*#{3,}/, '##');
    if (line.includes('\t')) return line.split('\t');
    return commaSplit && !line.startsWith('##') ? line.split(',') : [line];
  });
}

interface Item {
  product?: unknown;
  name?: unknown;
  section?: unknown;
  group?: unknown;
  metric?: unknown;
  field?: unknown;
  metrics?: unknown;
}
type Entry = [product: string, section: string, metric: string];

/** Undefined for text that is no JSON. */
function readJson(text: string): string[][] | undefined {
  const items = itemsIn(text);
  if (!items) return undefined;
  if (items.every((item) => typeof item !== 'object')) return items.map((item) => [String(item)]);
  const entries = items.flatMap(entriesOf);
  const namesProducts = entries.some(([product]) => product);
  return [['product', 'section', 'metric'], ...entries].map((row) => (namesProducts ? row : row.slice(1)));
}

function itemsIn(text: string): (Item | string)[] | undefined {
  try {
    const json = JSON.parse(text) as Item | Item[] | null;
    if (Array.isArray(json)) return json.filter((item) => item !== null);
    if (!json || typeof json !== 'object') return undefined;
    if (Array.isArray(json.metrics)) return json.metrics as Item[];
    return Object.entries(json).map(([product, metrics]) => ({ product, metrics: Array.isArray(metrics) ? metrics : [metrics] }));
  } catch {
    return undefined;
  }
}

function entriesOf(item: Item | string): Entry[] {
  if (typeof item !== 'object') return [['', '', String(item)]];
  const { product, name, section, group, metric, field, metrics } = item;
  if (Array.isArray(metrics)) return metrics.map((line) => [String(product || name || ''), '', String(line ?? '')]);
  return [[String(product || ''), String(section || group || ''), String(metric || name || field || '')]];
}
