import type { App } from '#core/server/app.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';

const mostSearched = 20_000;

/** The one account that a sentence such as "Harlow Foods wants the quote by Friday" names. */
export async function accountIn({ store, use, loadConfig }: App, text: string): Promise<Company | null> {
  const own = _ownMailIdentity(loadConfig()).domains;
  const mentions = (await use(nameIndex)()).mentionedIn(text.slice(0, mostSearched));
  const named = mentions.filter((one) => /^[\p{Lu}\p{N}]/u.test(one.text) && one.text.length > 3);
  const ids = new Set(named.flatMap(({ records }) => records.flatMap(({ type, id }) => (type === 'company' ? id : []))));
  const found = [...ids].flatMap((id) => store.get('company', id) ?? []).filter((company) => !own.includes(websiteOf(company)));
  return found.length === 1 ? found[0]! : null;
}
