import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import type { Store } from '#core/server/store.ts';
import { domOf } from '#core/shared/domain.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn, sideAmong } from '#mail/filing/shared/wall.ts';
import { companyList, type CompanyRow } from '../shared/company-list.ts';

const fields = ['companyName', 'name', 'companyUrl', 'url'] as const;

function* rowsOf(store: Store, isShown: (id: string) => boolean): Iterable<CompanyRow> {
  for (const { id, companyName, name, companyUrl, url } of store.findLite('company', fields)) {
    if (!isShown(id)) continue;
    const site = String(companyUrl || url || '');
    yield { id, name: String(companyName || name || ''), domain: domOf(site), url: site };
  }
}

export const answerCompanyList: Answered = answer(companyList, { mode: z.string().optional() }, async ({ mode }, { store, use }, asked) => {
  await store.findLiteWarm('company', fields);
  const version = `${store.tableVersion('company')}.${use(wall).version()}.${isSide(mode) ? mode : ''}`;
  const sideOf = isSide(mode) ? sideAmong(await use(wall).offWork()) : () => '' as const;
  return listReply(asked, 'companies', version, () => listOf(rowsOf(store, (id) => showsIn(sideOf(id), mode))));
});
