import { ask, askWith } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { makePause } from '#core/page/long-list.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { _zvTodayLocal } from '../../shared/calendar-day.ts';
import { _etRowVal, forFile } from '../../shared/cell-value.ts';
import { exportToCloud, exportToFolder } from '../../shared/export-delivery.ts';
import {
  csvPieces,
  longestCell,
  markdownPieces,
  systemMark,
  listsCut,
  workbookFiles,
  type Pieces,
  type Sheet,
} from '../../shared/sheet-files.ts';
import { _getColumnConfig } from '../grid/column-config.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { _entityRenderOpts, _etExportState } from '../grid/state.ts';
import { listLabel, wordFor } from '../types.ts';
import { readDatabase } from './database-sheets.ts';
import { _etShowPickerModal } from './picker.ts';

type Format = 'csv' | 'xlsx' | 'md' | 'json';
type Destination = 'download' | 'folder' | 'firebase';
interface ExportChoice {
  label: string;
  group: string;
  fmt: Format;
  dest: Destination;
}

/** An Excel workbook with a sheet for each list, written in steps that never hold up a key. */
async function toWorkbook(sheets: Sheet[]): Promise<BlobPart[]> {
  const { AsyncZipDeflate, strToU8, Zip } = await import('fflate');
  const parts: BlobPart[] = [];
  const pause = makePause();
  await new Promise<void>((done, failed) => {
    const workbook = new Zip((error, bytes, isLast) => {
      if (error) return failed(error);
      parts.push(bytes as Uint8Array<ArrayBuffer>);
      if (isLast) done();
    });
    const write = async (): Promise<void> => {
      for (const [path, text] of Object.entries(workbookFiles(sheets))) {
        const file = new AsyncZipDeflate(path, { level: 6 });
        workbook.add(file);
        for (const piece of text) {
          file.push(strToU8(piece));
          await pause();
        }
        file.push(new Uint8Array(), true);
      }
      workbook.end();
    };
    write().catch(failed);
  });
  return parts;
}

async function inSteps(text: Pieces): Promise<string[]> {
  const written: string[] = [];
  const pause = makePause();
  for (const piece of text) {
    written.push(piece);
    await pause();
  }
  return written;
}

/** The destinations that the settings know, each with the formats it takes. */
function choices(
  config: Config,
  formats: readonly (readonly [fmt: Format, saved: string, downloaded: string])[],
): { options: ExportChoice[]; hint: string } {
  const hasFolder = Boolean(config.exportFolder?.trim());
  const hasCloud = Boolean(config.exportFirebase || config.exportFirebaseUrl?.trim());
  const options: ExportChoice[] = formats.map(([fmt, , name]) => ({
    label: `Download — ${name}`,
    group: 'download',
    fmt,
    dest: 'download',
  }));
  if (hasFolder)
    options.push(
      ...formats.map(([fmt, name]): ExportChoice => ({ label: `Save to folder — ${name}`, group: 'sync folder', fmt, dest: 'folder' })),
    );
  if (hasCloud) options.push({ label: 'Push to Firebase (JSON snapshot)', group: 'cloud', fmt: 'json', dest: 'firebase' });
  return {
    options,
    hint: hasFolder || hasCloud ? '' : ' · Add a sync folder or Firebase in Settings → Export & backup for cloud destinations.',
  };
}

async function settings(): Promise<Config> {
  const answer = await ask(readConfig, {});
  return 'error' in answer ? {} : (answer as Config);
}

/** Offers the ways to take a grid's rows out of the app. */
export async function _etExportPick(type: string): Promise<void> {
  const formats = [
    ['csv', 'CSV', 'CSV (.csv)'],
    ['xlsx', 'Excel', 'Excel (.xlsx)'],
    ['md', 'Markdown', 'Markdown (.md)'],
  ] as const;
  const { options, hint } = choices(await settings(), formats);
  const subtitle = `Current selection, or every row shown if nothing is selected (visible columns only).${hint}`;
  _etShowPickerModal(`Export ${wordFor(type, 2)}`, subtitle, options, ({ fmt, dest }) => _etExport(type, fmt, dest));
}

/** The same for everything that the app holds. */
export async function _exportAllPick(): Promise<void> {
  const formats = [
    ['xlsx', 'Excel workbook', 'Excel workbook (.xlsx)'],
    ['md', 'Markdown', 'Markdown (.md)'],
  ] as const;
  const { options, hint } = choices(await settings(), formats);
  const subtitle = `Every entity type — companies, contacts, opportunities, leads, products, and custom entities.${hint}`;
  _etShowPickerModal('Export entire database', subtitle, options, ({ fmt, dest }) => _exportAllDatabase(fmt, dest));
}

async function sheetOf(type: string): Promise<Sheet> {
  const { columns } = await _getColumnConfig(type);
  const visible = columns.filter((column) => column.visible);
  const selected = _getSelectionForType(type).items;
  const rows = selected.length ? selected : (_etExportState[type]?.rows ?? []);
  const { says } = _entityRenderOpts[type] ?? {};
  // A sequence by its name: outside the app its id says nothing.
  const valueIn = (row: AnyRecord, key: string): unknown => {
    const value = _etRowVal(row, key);
    return (value && says?.[key]?.(row)) || forFile(key, value);
  };
  return {
    name: listLabel(type),
    headings: visible.map(({ label, key }) => label || key),
    rows: rows.map((row) => visible.map(({ key }) => valueIn(row, key))),
  };
}

function toJson(sheets: Sheet[]): string {
  const objects = sheets.map(({ name, headings, rows }) => [
    name,
    rows.map((row) => Object.fromEntries(headings.map((heading, at) => [heading, row[at] ?? null]))),
  ]);
  return JSON.stringify(Object.fromEntries(objects));
}

const mimes: Record<Format, string> = {
  csv: 'text/csv;charset=utf-8',
  md: 'text/markdown;charset=utf-8',
  json: 'application/json',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
};

async function fileOf(sheets: Sheet[], fmt: Format): Promise<Blob> {
  const write = {
    xlsx: () => toWorkbook(sheets),
    csv: () => inSteps(csvPieces(sheets[0]!, systemMark())),
    md: () => inSteps(markdownPieces(sheets)),
    json: () => [toJson(sheets)],
  };
  return new Blob(await write[fmt](), { type: mimes[fmt] });
}

async function send<Answer extends object>(to: Route<{ name: string }, Answer>, name: string, file: Blob): Promise<Answer> {
  const answer = await askWith(to, { name }, file);
  if ('error' in answer) throw new Error(answer.error);
  return answer as Answer;
}

/** Where the file now is; nothing where it may not leave the app, which the user was told then. */
async function handedTo(dest: Destination, name: string, file: Blob): Promise<string | undefined> {
  if (dest === 'folder') return (await send(exportToFolder, name, file)).path;
  if (dest === 'firebase') await send(exportToCloud, name, file);
  else if (!(await download(name, file))) return undefined;
  return name;
}

/** Reads the sheets, writes them in a format and takes them where they should go. */
async function deliver(title: string, read: () => Promise<Sheet[]>, fmt: Format, dest: Destination): Promise<void> {
  const id = showToast({ kind: 'loading', title: 'Exporting…', persistent: true });
  try {
    const sheets = await read();
    const place = await handedTo(dest, `${title}-${_zvTodayLocal()}.${fmt}`, await fileOf(sheets, fmt));
    if (!place) return dismissToast(id);
    const count = sheets.reduce((sum, { rows }) => sum + rows.length, 0);
    showToast({ id, kind: 'success', title: 'Exported', msg: `${counted(count, 'record')} · ${place}` });
    if (fmt === 'xlsx') tellOfCut(listsCut(sheets));
  } catch (error) {
    showToast({ id, kind: 'error', title: 'Export failed', msg: (error as Error).message });
  }
}

function tellOfCut(lists: readonly string[]): void {
  if (!lists.length) return;
  const where = new Intl.ListFormat('en').format(lists);
  const msg = `In ${where}: a cell in Excel holds ${longestCell.toLocaleString()} characters. Export as Markdown to have all of it.`;
  showToast({ kind: 'warning', title: 'Long texts are cut short', msg, persistent: true });
}

/** Takes the ticked rows of a grid out of the app, or every row that it shows. */
export async function _etExport(type: string, fmt: Format, dest: Destination): Promise<void> {
  await deliver(type, async () => [await sheetOf(type)], fmt, dest);
}

export async function _exportAllDatabase(fmt: Format, dest: Destination): Promise<void> {
  await deliver('zovira', readDatabase, fmt, dest);
}
