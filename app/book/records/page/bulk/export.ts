import type { AsyncZippable } from 'fflate';
import { ask, askWith } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { _zvTodayLocal } from '../../shared/calendar-day.ts';
import { _etRowVal } from '../../shared/cell-value.ts';
import { exportToCloud, exportToFolder } from '../../shared/export-delivery.ts';
import { systemMark, toCsv, toMarkdown, workbookFiles, type Sheet } from '../../shared/sheet-files.ts';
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

/** An Excel workbook with a sheet for each list. */
async function toWorkbook(sheets: Sheet[]): Promise<Uint8Array<ArrayBuffer>> {
  const { strToU8, zip } = await import('fflate');
  const bytes: AsyncZippable = Object.fromEntries(Object.entries(workbookFiles(sheets)).map(([path, text]) => [path, strToU8(text)]));
  return new Promise((done, failed) => zip(bytes, { level: 6 }, (error, data) => (error ? failed(error) : done(data))));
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
    return (value && says?.[key]?.(row)) || value;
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
  const written =
    fmt === 'xlsx'
      ? await toWorkbook(sheets)
      : fmt === 'csv'
        ? sheets.map((sheet) => toCsv(sheet, systemMark())).join('\n')
        : fmt === 'md'
          ? toMarkdown(sheets)
          : toJson(sheets);
  return new Blob([written], { type: mimes[fmt] });
}

async function send<Answer extends object>(to: Route<{ name: string }, Answer>, name: string, file: Blob): Promise<Answer> {
  const answer = await askWith(to, { name }, file);
  if ('error' in answer) throw new Error(answer.error);
  return answer as Answer;
}

/** Writes the sheets in a format and takes them where they should go. */
async function deliver(title: string, sheets: Sheet[], fmt: Format, dest: Destination): Promise<void> {
  const name = `${title}-${_zvTodayLocal()}.${fmt}`;
  const count = sheets.reduce((sum, { rows }) => sum + rows.length, 0);
  const msg = counted(count, 'record');
  try {
    const file = await fileOf(sheets, fmt);
    if (dest === 'download') {
      if (!(await download(name, file))) return;
    } else if (dest === 'folder')
      return void showToast({ kind: 'success', title: `Exported ${msg}`, msg: (await send(exportToFolder, name, file)).path });
    else await send(exportToCloud, name, file);
    showToast({ kind: 'success', title: 'Exported', msg: `${msg} · ${name}` });
  } catch (error) {
    showToast({ kind: 'error', title: 'Export failed', msg: (error as Error).message });
  }
}

/** Takes the ticked rows of a grid out of the app, or every row that it shows. */
export async function _etExport(type: string, fmt: Format, dest: Destination): Promise<void> {
  await deliver(type, [await sheetOf(type)], fmt, dest);
}

export async function _exportAllDatabase(fmt: Format, dest: Destination): Promise<void> {
  await deliver('zovira', await readDatabase(), fmt, dest);
}
