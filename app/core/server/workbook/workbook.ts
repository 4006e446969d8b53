import { inThread, type ThreadLimits } from '../thread.ts';

export interface Sheet {
  name: string;
  /** Each cell as the text that people see; dates as `2026-03-02`. */
  rows: string[][];
}

export const workbookLimits: ThreadLimits = { seconds: 120, heapMb: 2048, buffersMb: 4096 };

/** The sheets of a workbook (.xlsx, .xls, .ods, .numbers), or the one of a .csv file, read in a thread of its own. Throws for any other file. */
export function readWorkbook(path: string): Promise<Sheet[]> {
  return inThread<string, Sheet[]>(new URL('./workbook-thread.ts', import.meta.url), path, workbookLimits);
}
