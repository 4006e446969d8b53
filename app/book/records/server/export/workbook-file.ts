import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeZip } from '#core/server/zip-writer.ts';
import { workbookFiles, type Sheet } from '../../shared/sheet-files.ts';

/** One list of records as an Excel workbook. */
export async function workbookFile(sheet: Sheet): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-sheet-'));
  try {
    const path = join(folder, 'sheet.xlsx');
    await writeZip(
      path,
      Object.entries(workbookFiles([sheet])).map(([name, text]) => ({ name, data: Buffer.from(text) })),
    );
    return await readFile(path);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
