import type { App } from '#core/server/app.ts';
import { Reply } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { ownerOf } from '../../shared/document.ts';
import { followDocument } from '../files/expenses.ts';
import { mailTables } from '../files/groups.ts';
import { fileMoves, relocate } from './moving.ts';
import { findFile } from './stored-file.ts';

/** What the folder of a record's files is named by, and the company that they lie with. */
const placing = 'companyId companyName company name address title label firstName lastName email displayName'.split(' ');
const differs = (fields: readonly string[], record: AnyRecord, previous: AnyRecord): boolean =>
  fields.some((field) => record[field] !== previous[field]);

async function follow(app: App, id: string): Promise<void> {
  const file = await findFile(app, id);
  if (file instanceof Reply) return;
  await relocate(app, file, ownerOf(file.document), {});
  if (app.store.get('document', id)?.absPath !== file.document.absPath) await followDocument(app, id);
}

/** Takes the files of a record that was renamed, merged or given to another company to where its new ones go. */
export function followRecord({ action, table, record, previous }: Write, app: App): void {
  // Whoever renames a folder of the user's own, or refiles a document, takes the files along. No file lies with a mail,
  // and thousands of those are filed anew at once.
  if (!previous || action !== 'update' || table === 'folder' || mailTables.some((one) => one === table)) return;
  const isMoved =
    table === 'document'
      ? differs(['entityType', 'entityId'], record, previous) && !differs(['absPath'], record, previous)
      : differs(placing, record, previous);
  if (!isMoved) return;
  app.after('the files of a record that moved', 0, async () => {
    const moved = table === 'document' ? [record] : await app.store.find('document', { entityId: record.id });
    for (const { id } of moved)
      await app
        .use(fileMoves)(() => follow(app, id))
        .catch((error: unknown) => app.log(`[documents] the file of ${id} stays where it was: ${reasonOf(error)}`));
  });
}
