import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { domOf } from '#core/shared/domain.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn } from '#mail/filing/shared/sides.ts';
import { sideAmong } from '#mail/filing/shared/wall.ts';
import { companyList, type CompanyRow } from '../shared/company-list.ts';

const fields = ['companyName', 'name', 'companyUrl', 'url'] as const;
type Stored = Readonly<Lite<(typeof fields)[number]>>;

function* rowsOf(stored: readonly Stored[], isShown: (id: string) => boolean): Iterable<CompanyRow> {
  for (const { id, companyName, name, companyUrl, url } of stored) {
    if (!isShown(id)) continue;
    const site = String(companyUrl || url || '');
    yield { id, name: String(companyName || name || ''), domain: domOf(site), url: site };
  }
}

const { compare } = new Intl.Collator();

/** Without sorting them all. */
async function firstByName(rows: Iterable<CompanyRow>, count: number): Promise<CompanyRow[]> {
  const kept: CompanyRow[] = [];
  await eachInSteps(rows, (row) => {
    if (!row.name || (kept.length === count && compare(row.name, kept.at(-1)?.name ?? '') >= 0)) return;
    kept.splice(kept.findLastIndex(({ name }) => compare(name, row.name) <= 0) + 1, 0, row);
    kept.splice(count);
  });
  return kept;
}

export const answerCompanyList: Answered = answer(
  companyList,
  { mode: z.string().optional(), first: z.coerce.number().int().positive().optional() },
  async ({ mode, first }, { store, use }, asked) => {
    const stored = await store.findLiteSoon('company', fields);
    const version = `${store.tableVersion('company')}.${use(wall).version()}.${isSide(mode) ? mode : ''}`;
    const sideOf = isSide(mode) ? sideAmong(await use(wall).offWork()) : () => '' as const;
    if (first)
      return {
        companies: await firstByName(
          rowsOf(stored, (id) => showsIn(sideOf(id), mode)),
          first,
        ),
      };
    return listReply(asked, 'companies', version, () => listOf(rowsOf(stored, (id) => showsIn(sideOf(id), mode))));
  },
);
