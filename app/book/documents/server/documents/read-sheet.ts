import { refuse, type Reply } from '#core/server/reply.ts';
import { inThread } from '#core/server/thread.ts';
import { workbookLimits } from '#core/server/workbook/workbook.ts';
import type { SheetView } from '../../shared/document.ts';
import type { SheetJob } from './sheet-thread.ts';

export function readSheet(job: SheetJob): Promise<SheetView | Reply> {
  const unread = (): Reply => refuse(415, 'This sheet can’t be read here. Save the file to open it elsewhere.');
  return inThread<SheetJob, SheetView>(new URL('./sheet-thread.ts', import.meta.url), job, workbookLimits).catch(unread);
}
