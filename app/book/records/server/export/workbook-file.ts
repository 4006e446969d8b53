import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pause } from '#core/server/pause.ts';
import { writeZip, type ZipInput } from '#core/server/zip-writer.ts';
import { workbookFiles, type Pieces, type Sheet } from '../../shared/sheet-files.ts';

async function inSteps(name: string, text: Pieces): Promise<ZipInput> {
  const data: Buffer[] = [];
  for (const piece of text) {
    data.push(Buffer.from(piece));
    await pause();
  }
  return { name, data: Buffer.concat(data) };
}

/** One list of records as an Excel workbook. */
export async function workbookFile(sheet: Sheet): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-sheet-'));
  try {
    const path = join(folder, 'sheet.xlsx');
    await writeZip(path, await Promise.all(Object.entries(workbookFiles([sheet])).map(([name, text]) => inSteps(name, text))));
    return await readFile(path);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
