import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Section {
  title: string;
  headings: string[];
  rows: (string | number)[][];
}

const marks: { readonly [mark: string]: string } = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const escape = (value: string | number): string => String(value).replace(/[&<>"]/g, (mark) => marks[mark] ?? mark);

const style = `body { font: 14px/1.5 system-ui, sans-serif; margin: 32px; color: #1d1b2e } h1 { font-size: 22px } h2 { font-size: 15px; margin: 28px 0 6px }
  table { border-collapse: collapse; width: 100% } th, td { text-align: left; padding: 6px 16px 6px 0; border-top: 1px solid #dcdae8; vertical-align: top }
  th { color: #5c5878; font-weight: 500 } td:not(:first-child) { font-variant-numeric: tabular-nums }`;

function sectionHtml({ title, headings, rows }: Section): string {
  const cells = (tag: string, row: readonly (string | number)[]): string =>
    `<tr>${row.map((cell) => `<${tag}>${escape(cell)}</${tag}>`).join('')}</tr>`;
  return `<h2>${escape(title)}</h2><table>${cells('th', headings)}${rows.map((row) => cells('td', row)).join('')}</table>`;
}

/** Writes a page that can be read and printed by itself; gives the name of its file. */
export function writeReport(folder: string, title: string, sections: readonly Section[]): string {
  const now = new Date();
  const name = `${title.replaceAll(' ', '-')}-${now.toISOString().slice(0, 16).replace(/[T:]/g, '-')}.html`;
  const html = `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escape(title)}</title><style>${style}</style>
    <h1>${escape(title)}</h1><p>${escape(now.toLocaleString('en-US', { dateStyle: 'long', timeStyle: 'short' }))}</p>${sections.map(sectionHtml).join('')}</html>`;
  writeFileSync(join(folder, name), html);
  return name;
}
