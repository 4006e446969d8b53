import type { App } from '#core/server/app.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { _deriveOrg, _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';

export interface Account {
  id: string;
  name: string;
}

const canonOf = (name: string): string =>
  name
    .toLowerCase()
    .normalize()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
/** Names that too many files hold for another reason. */
const everyday = ['test', 'ready', 'demo', 'sample', 'example', 'zovira'];
const shortestName = 5;

/** Tells the account whose whole name stands in a file's name; of several the longest. The user's own company is none. */
export async function makeAccountFinder(app: App): Promise<(fileName: string) => Account | undefined> {
  const names = await app.use(nameIndex)();
  const config = app.loadConfig();
  const { domains } = _ownMailIdentity(config);
  const neverMeant = new Set([...everyday, canonOf(_deriveOrg(config).orgName)]);

  return function _tidyAcctFor(fileName) {
    const stem = fileName.replace(/\.[^.]*$/, '');
    const words = ` ${canonOf(stem)} `;
    const named = names
      .mentionedIn(stem.normalize())
      .flatMap(({ records }) => records.flatMap(({ type, id }) => (type === 'company' && app.store.get(type, id)) || []));
    const keys = named.flatMap((company) => {
      const [name, site] = [displayName('company', company), websiteOf(company)];
      const canon = canonOf(name);
      const isOwn = domains.some((domain) => `.${site}`.endsWith(`.${domain}`));
      return isOwn || neverMeant.has(canon) || canon.length < shortestName || !words.includes(` ${canon} `)
        ? []
        : [{ id: company.id, name, canon }];
    });
    const [best] = keys.sort((a, b) => b.canon.length - a.canon.length);
    return best && { id: best.id, name: best.name };
  };
}
