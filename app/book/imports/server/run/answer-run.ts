import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { runModes, startWorker, stopWorker, workerReport, workerReports, type ReportFile } from '../../shared/run.ts';
import type { Runs } from './runs.ts';

export const workerRuns: Service<Runs> = service('runs of the worker');

export const answerRun: Answered[] = [
  answer(startWorker, { mode: z.enum(runModes) }, ({ mode }, { use }) => {
    const refused = use(workerRuns).start(mode);
    return refused ? refuse(409, refused) : { ok: true };
  }),
  answer(stopWorker, {}, (_, { use }) => {
    use(workerRuns).stop();
    return { ok: true };
  }),
  answer(workerReports, {}, async (_, { use }) => {
    const { reportsFolder, runningSince } = use(workerRuns);
    const since = runningSince();
    return { ok: true, reports: await reportsIn(reportsFolder()), ...(since && { runningSince: since }) };
  }),
  answer(workerReport, { path: z.string() }, async ({ path }, { use }) => {
    const file = await insideFolder(use(workerRuns).reportsFolder(), path);
    if (!file?.endsWith('.html')) return refuse(404, 'There is no such report.');
    // A report shows what stands in records and on websites: it may bring its looks, and nothing that runs.
    return new Reply(
      200,
      {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox allow-popups",
      },
      await readFile(file),
    );
  }),
];

async function reportsIn(folder: string): Promise<ReportFile[]> {
  const names = (await readdir(folder).catch(() => [] as string[])).filter((name) => name.endsWith('.html'));
  const files = await Promise.all(
    names.map(async (path) => ({
      path,
      name: path.replace(/[-\d]*\.html$/, '').replaceAll('-', ' '),
      at: (await stat(join(folder, path))).mtime.toISOString(),
    })),
  );
  return files.toSorted((a, b) => b.at.localeCompare(a.at));
}
