import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

const kinds: readonly [kind: string, extensions: string][] = [
  ['Images', 'png jpg jpeg gif heic webp tiff tif bmp svg'],
  ['PDFs', 'pdf'],
  ['Documents', 'doc docx pages rtf txt md odt'],
  ['Spreadsheets', 'xls xlsx csv numbers tsv'],
  ['Presentations', 'ppt pptx key'],
  ['Installers & archives', 'zip dmg pkg tar gz tgz rar 7z iso'],
  ['Audio & video', 'mp3 m4a wav aiff mp4 mov m4v webm mkv'],
  ['Code', 'js mjs cjs ts py sh json yml yaml html css swift go rs java sql'],
  ['Mail & calendar', 'eml msg ics vcf'],
];

/** What a loose file is; also the name of the folder that it goes to when none is given. */
export function _tidyKind(name: string): string {
  if (/^(screen ?shot|cleanshot|capture d[ '’])/i.test(name)) return 'Screenshots';
  const extension = name.toLowerCase().split('.').at(-1) ?? '';
  return kinds.find(([, extensions]) => extensions.split(' ').includes(extension))?.[0] ?? 'Other';
}

export interface Move {
  /** Of a file in the folder that is tidied. */
  name: string;
  /** `account:` and a company's or partner's id, `folder:` and a folder of the app's, or `keep:` and a subfolder on the computer. */
  dest: string;
}
export interface PlannedFile extends Move {
  kind: string;
  size: number;
  /** The account that its name holds. */
  account?: { id: string; name: string };
}
export interface TidyPlan {
  dir: string;
  files: PlannedFile[];
  /** Files beyond those that one scan lists. */
  more: number;
}

export interface TidyRun extends BaseRecord {
  at: string;
  dir: string;
  /** Made by the rules. */
  auto: boolean;
  /** Every file that moved, and those of them that became documents. */
  moved: number;
  filed: number;
  /** `to` is what the destination is called, and `from` and `path` are where the file was and went. */
  what: { name: string; to: string; from: string; path: string; docId?: string }[];
  undone?: boolean;
}

export interface NewRule {
  /** The folder that it watches; `~/Desktop` when empty. */
  dir: string;
  /** Words between vertical bars, of which the name must hold one. */
  match: string;
  /** Extensions between commas or spaces. */
  exts: string;
  /** `auto` files on the account that the name holds. */
  action: 'auto' | 'account' | 'folder';
  targetId?: string;
  targetName?: string;
  enabled: boolean;
}
export interface TidyRule extends BaseRecord, NewRule {
  deleted?: boolean;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    tidy_run: TidyRun;
    tidy_rule: TidyRule;
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** False turns off the watch for spreadsheets to import. */
    sheetWatch: boolean;
    sheetWatchDirs: string[];
    /** False turns off the watch for the filing rules. */
    fileRules: boolean;
    fileRuleDirs: string[];
  }
}

export type WatchKind = 'sheets' | 'files';
export interface ArmReport {
  /** The folders that are watched now. */
  sheets: string[];
  files: string[];
  /** The kind and the folder of each watch that is wanted no more. */
  dropped: string[];
  failed: { kind: WatchKind; dir: string; error: string }[];
}

export interface Unmoved {
  name: string;
  error: string;
}
export const scanFolder: Route<{ path: string }, { ok: true } & TidyPlan> = route('POST', '/api/tidy/scan');
export const applyMoves: Route<
  { path: string; moves: Move[] },
  { ok: true; id: string; moved: number; filed: number; folders: string[]; failed: Unmoved[] }
> = route('POST', '/api/tidy/apply');
export const undoRun: Route<{ id: string }, { ok: true; restored: number; failed: Unmoved[] }> = route('POST', '/api/tidy/undo');
/** The newest first. */
export const tidyLog: Route<object, { ok: true; runs: TidyRun[] }> = route('GET', '/api/tidy/log');
export const tidyRules: Route<object, { ok: true; rules: TidyRule[]; watches: ArmReport }> = route('GET', '/api/tidy/rules');
export const saveRule: Route<NewRule & { id?: string }, { ok: true }> = route('POST', '/api/tidy/rule');
export const deleteRule: Route<{ id: string }, { ok: true }> = route('POST', '/api/tidy/rule/delete');
/** Has the rules look at one new file. */
export const tidyFile: Route<{ path: string; source?: string }, { ok: true; filed: boolean }> = route('POST', '/api/tidy/auto');
