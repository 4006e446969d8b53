import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite, Store } from '#core/server/store.ts';
import { findable, hasLeftOut, lookedFor, unaccented, wordsTyped } from '#core/shared/searched.ts';
import { withNumber } from '#book/records/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nameInOne } from '#book/search/shared/unspaced.ts';
import { _cmdkRank } from '#frame/navigation/shared/rank.ts';
import { wall } from '#mail/filing/server/door.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { contactSearch, type ContactSearch } from '../shared/contact-search.ts';
import { withoutTitle } from '../shared/name-marks.ts';

const fields = ['firstName', 'lastName', 'name', 'email', 'company', 'companyId', 'personState', 'partnerId'] as const;
type Row = Lite<(typeof fields)[number]>;

const usualSize = 50;
const everyContact = 99_999;

const nameOf = (row: Row): string => displayName('contact', row).toLowerCase();

interface Match {
  id: string;
  name: string;
  isOfAccount: boolean;
  rank: number;
}

async function matches({ store, use }: App, { q = '', state, includePartner, withEmail, mode, account }: ContactSearch): Promise<Match[]> {
  const { term, without } = lookedFor(q.trim().toLowerCase());
  const wanted = term.trim();
  const words = wordsTyped(withoutTitle(wanted));
  const called = await withNumber(store, 'contact', wanted);
  const sideOf = await use(wall)._wallSideMap();
  const found: Match[] = [];
  await eachInSteps(await store.findLiteSoon('contact', fields), (row) => {
    if ((row.partnerId && !includePartner) || (state && row.personState !== state) || (withEmail && !row.email)) return;
    if (!showsIn(sideOf(String(row.companyId ?? '')), mode)) return;
    const name = nameOf(row);
    const text = words.length ? findable(`${name}\n${row.email ?? ''}\n${row.company ?? ''}\n${nameInOne(row)}`) : '';
    if (hasLeftOut(text, without)) return;
    if (!called.has(row.id) && !words.every((word) => text.includes(word))) return;
    const isOfAccount = Boolean(account) && [row.companyId, row.partnerId].includes(account);
    found.push({ id: row.id, name: unaccented(name), isOfAccount, rank: Math.max(1, _cmdkRank(name, '', wanted)) });
  });
  return found;
}

export const answerContactSearch: Answered = answer(
  contactSearch,
  {
    q: z.string().optional(),
    page: z.coerce.number().int().min(1).optional(),
    pageSize: z.coerce.number().int().min(1).optional(),
    state: z.string().optional(),
    sort: z.string().optional(),
    includePartner: z.coerce.number().optional(),
    withEmail: z.coerce.number().optional(),
    mode: z.string().optional(),
    account: z.string().optional(),
  },
  async (sent, app, asked) => {
    const { store } = app;
    const { page = 1, pageSize = usualSize } = sent;
    const version = `${store.tableVersion('contact')}.${app.use(wall).version()}.${asked.url.search}`;
    const found = await sortInSteps(
      await matches(app, sent),
      (a, b) => Number(b.isOfAccount) - Number(a.isOfAccount) || b.rank - a.rank || (a.name < b.name ? -1 : Number(a.name > b.name)),
    );
    // Who asks for so many wants all of them, however many there are.
    const all = pageSize >= everyContact ? found : found.slice((page - 1) * pageSize, page * pageSize);
    return listReply(asked, 'contacts', Buffer.from(version).toString('base64url'), () => listOf(contactsBy(store, all)));
  },
);

/** Each as its stored text, which nobody has to parse here. */
function* contactsBy(store: Store, found: readonly Match[]): Iterable<string> {
  for (const { id } of found) {
    const text = store.text('contact', id);
    if (text) yield `${text.slice(0, -1)},"contactId":${JSON.stringify(id)}}`;
  }
}
