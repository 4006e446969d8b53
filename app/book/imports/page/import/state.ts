import type { TableFile } from '#core/shared/table-file.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';

/** A row as the file's reader gives it, or by column name. */
export type SheetRow = readonly unknown[] | { readonly [column: string]: unknown };
export type Mode = 'import' | 'detect' | 'main';

export interface ImportState {
  _uploadFile: File | null;
  /** The type of the records that the rows become. */
  _uploadEntity: string;
  _uploadMode: Mode;
  /** The file's columns, each name once. */
  _uploadHeaders: string[];
  _uploadAllRows: SheetRow[];
  /** For each column the field that it goes to, or `__KEEP__` and a name of its own. */
  _headerMapping: { [column: string]: string };
  _headerMappingEntity: string;
  _uploadCustomDefs: { [type: string]: TypeDefinition };
  /** The spreadsheet offer that the file came from. */
  _zvSheetCur: string;
}

/** The import as it stands. Other features read and set it on `window`, by these names. */
export const upload: ImportState = {
  _uploadFile: null,
  _uploadEntity: 'contact',
  _uploadMode: 'import',
  _uploadHeaders: [],
  _uploadAllRows: [],
  _headerMapping: {},
  _headerMappingEntity: 'contact',
  _uploadCustomDefs: {},
  _zvSheetCur: '',
};

/** Where the rows stand in their file: the lines above them, and the sheet where others have rows too. */
export const inFile: Pick<TableFile, 'above' | 'sheet' | 'otherSheets'> = { above: 1 };

/** The file whose rows were taken last, and the types of record that they have become. */
export const taken: { file?: File; types: string[] } = { types: [] };

/** Stands before the name of a column that keeps it. */
export const KEEP = '__KEEP__';

/** Puts each value of a state on `window`, to be read and set there. */
export function mirror(state: object): void {
  const values = state as { [name: string]: unknown };
  for (const name of Object.keys(state)) {
    Object.defineProperty(window, name, {
      enumerable: true,
      get: () => values[name],
      set(value) {
        values[name] = value;
      },
    });
  }
}

export function find<Kind extends HTMLElement>(id: string): Kind | null {
  return document.getElementById(id) as Kind | null;
}

const lines = ['uploadMapStatus', 'uploadStatus'] as const;

/** The line over the sheet says one thing: how the map stands, or what a save does. */
export function showLine(shown: (typeof lines)[number]): void {
  for (const id of lines) {
    const line = find(id);
    if (line) line.hidden = id !== shown;
  }
}
