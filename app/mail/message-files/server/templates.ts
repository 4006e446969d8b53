import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { replaceFile } from '#core/server/files.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { Refusal, refuse } from '#core/server/reply.ts';
import { messageFiles } from '#mail/mailbox/server/door.ts';
import type { OutgoingFile } from '#mail/mailbox/shared/outgoing.ts';
import { newTemplate, readTemplate, type TemplateFile, templateFiles, type TemplateText, writeTemplate } from '../shared/routes.ts';
import { parseTitle, titleToStep } from '../shared/titles.ts';

/** Within the data folder. */
export const templatesFolder = 'Emails';
const folderOf = ({ dataDir }: App): string => join(dataDir, templatesFolder);

/** The message file that something from outside names within a folder. Nothing else is ever read, written or opened. */
export async function messageFileIn(folder: string, given: string): Promise<string> {
  const path = await insideFolder(folder, given);
  if (!path || !/\.eml$/i.test(path)) throw new Refusal('That message file was not found.');
  return path;
}

/** Real folders only, depth first; one that can't be listed adds nothing. */
async function walk(dir: string, base: string): Promise<TemplateFile[]> {
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => []);
  const found: TemplateFile[] = [];
  for (const entry of entries.toSorted((a, b) => a.name.localeCompare(b.name))) {
    const { name } = entry;
    const [full, rel] = [join(dir, name), base ? `${base}/${name}` : name];
    if (entry.isDirectory()) found.push(...(await walk(full, rel)));
    else if (name.endsWith('.eml')) found.push({ name, rel, full, title: parseTitle(name), step: titleToStep(parseTitle(name)) });
  }
  return found;
}

/** What else the file holds, its attachments and pictures, stays in it. */
async function fileText(app: App, { subject, htmlBody, plainBody }: TemplateText, before?: Buffer): Promise<string> {
  const { read, write } = app.use(messageFiles);
  const attachments = before ? read(before).files : [];
  return (
    await write({ from: '', to: [], subject, html: htmlBody, text: plainBody, attachments, headers: { 'X-Unsent': '1' } })
  ).toString();
}

/** A template with all that goes out with it: what is attached to its file, and the pictures in its text. */
export async function templateMessage(app: App, rel: string): Promise<TemplateText & { files: OutgoingFile[] }> {
  const { headers, html, text: plainBody, files } = app.use(messageFiles).read(await readFile(await messageFileIn(folderOf(app), rel)));
  return { subject: headers.get('subject') ?? '', htmlBody: html, plainBody, files };
}

const text = z.string().default('');

export const answerTemplates: Answered[] = [
  answer(templateFiles, {}, async (_, app) => ({ ok: true, templates: await walk(folderOf(app), '') })),
  answer(readTemplate, { rel: z.string() }, async ({ rel }, app) => {
    const { files: _, ...template } = await templateMessage(app, rel);
    return { ok: true, ...template };
  }),
  answer(writeTemplate, { rel: z.string(), subject: text, htmlBody: text, plainBody: text }, async ({ rel, ...typed }, app) => {
    const path = await messageFileIn(folderOf(app), rel);
    replaceFile(path, await fileText(app, typed, await readFile(path)));
    return { ok: true };
  }),
  answer(
    newTemplate,
    { name: z.string(), folder: z.string().max(500).default(''), subject: text, htmlBody: text },
    async ({ name, folder, ...typed }, app) => {
      const file = safeFileName(name.replace(/\.eml$/i, ''));
      if (!file) return refuse(400, 'Please enter a filename');
      const folders = folder
        .split(/[/\\]/)
        .map((part) => safeFileName(part))
        .filter(Boolean);
      const rel = [...folders, `${file}.eml`].join('/');
      await mkdir(join(folderOf(app), ...folders), { recursive: true });
      if (folders.length && !(await insideFolder(folderOf(app), join(...folders))))
        return refuse(400, 'That folder lies outside the templates.');
      try {
        await writeFile(join(folderOf(app), rel), await fileText(app, { ...typed, plainBody: '' }), { flag: 'wx', mode: 0o600 });
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
        return refuse(409, `There is a template ${rel} already.`);
      }
      return { ok: true, rel };
    },
  ),
];
