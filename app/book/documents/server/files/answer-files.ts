import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { replyOnce } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { mailFiles } from '#mail/mailbox/server/door.ts';
import type { MailTable, StoredFile } from '#mail/mailbox/shared/message.ts';
import { _zvAttMetaOf, withoutBytes } from '#mail/mailbox/shared/slim-files.ts';
import { addSum, noFiles } from '../../shared/file-sum.ts';
import { archiveFiles, clearFiles, fileGroup, fileGroups, type FileGroups, removeMailFile, unmatchedKey } from '../../shared/files.ts';
import { filesInMode, filesVersion, mailsWithFiles, mailTables } from './groups.ts';

/**
 * Deletes the stored bytes of a mail's files, or of the one at `index`, which is then never fetched again. Name and size
 * still tell that the mail had them. Gives their number.
 */
async function _clearAtts({ store, use }: App, table: MailTable, id: string, index?: number): Promise<number> {
  let cleared = 0;
  const attachments = (store.get(table, id)?.attachments ?? []).map((file: StoredFile & { data?: string }, at): StoredFile => {
    if (!file || (index === undefined ? file.cleared : at !== index)) return file;
    cleared += 1;
    return { ...withoutBytes(file), ...(at === index && { removed: true }) };
  });
  if (!cleared) return 0;
  const changed = { attachments, attMeta: _zvAttMetaOf(attachments) ?? [] };
  await store.patch(table, id, changed);
  use(mailFiles).forget(id, index);
  return cleared;
}

async function clearAll(app: App): Promise<number> {
  let cleared = 0;
  for (const table of mailTables) {
    for (const id of await mailsWithFiles(app, table)) {
      cleared += await _clearAtts(app, table, id);
      await pause();
    }
  }
  return cleared;
}

/** Every group without its files, and what those are together. */
async function groupsOf(app: App, mode: string | undefined): Promise<FileGroups> {
  const all = await filesInMode(app, mode);
  const { filesArchived: archived = [] } = app.loadConfig();
  const [sum, away] = [noFiles(), new Set(archived)];
  for (const group of all) if (group.key === unmatchedKey || (group.companyId && !away.has(group.companyId))) addSum(sum, group.sum);
  const groups = all.map(({ files: _files, sum: _sum, ...head }) => head);
  return { ok: true, groups, total: groups.reduce((count, group) => count + group.count, 0), archived, sum };
}

const attachment = { emailId: z.string(), idx: z.int().nonnegative() };
const companyId = z.string().min(1);

export const answerFilesPage: Answered[] = [
  answer(fileGroups, { mode: z.string().optional() }, ({ mode }, app, asked) =>
    replyOnce(asked, `${filesVersion(app)}.${app.config.version()}.${mode}`, () => groupsOf(app, mode)),
  ),
  answer(fileGroup, { key: z.string(), mode: z.string().optional() }, async ({ key, mode }, app) => {
    const { sum: _sum, ...group } = (await filesInMode(app, mode, key))[0] ?? {};
    return 'key' in group ? { ok: true, group } : refuse(404, 'There are no files here any more.', { isEmpty: true });
  }),
  answer(archiveFiles, { companyId, archived: z.boolean() }, async (sent, app) => {
    const saved = await app.saveConfig(({ filesArchived = [] }) => ({
      filesArchived: [...filesArchived.filter((id) => id !== sent.companyId), ...(sent.archived ? [sent.companyId] : [])],
    }));
    return { ok: true, archived: saved.filesArchived ?? [] };
  }),
  answer(clearFiles, { all: z.literal(true) }, async (_, app) => ({ ok: true, cleared: await clearAll(app) })),
  answer(removeMailFile, attachment, async ({ emailId, idx }, app) => {
    const table = app.store.get('email', emailId) ? 'email' : 'email_send';
    return (await _clearAtts(app, table, emailId, idx)) ? { ok: true } : refuse(404, 'This file is not there any more.');
  }),
];
