import { isTouched } from '#core/server/perf/table-watch.ts';
import type { Store, Write } from '#core/server/store.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { firstWord, marksOf } from '../filing/company-maps.ts';
import { filingFields } from './sources.ts';
import type { MailKey } from './tables.ts';

/** By what the mail is found that some writes may have moved. */
export interface Marks {
  addresses: ReadonlySet<string>;
  /** Also of the addresses below them. */
  domains: ReadonlySet<string>;
  /** Whether a subject, in lower case, names one of the companies and partners; absent where there is none. */
  isNamed?: (subject: string) => boolean;
  /** Those that name an account which came or went. */
  mails: readonly MailKey[];
}

/** The companies, people, leads and rules that were written since the index last looked. */
export interface Moved {
  note(write: Write): void;
  isEmpty(): boolean;
  clear(): void;
  /** Null where so much was written that all mail is better filed anew. */
  take(): Promise<Marks | null>;
}

const mostMarks = 3000;
/** Up to so many names are looked for one by one. */
const fewNames = 40;

/** Of many names, an import's, a subject is compared with those that begin with one of its words, as the filing does. */
function namesOneOf(names: readonly string[]): (subject: string) => boolean {
  if (names.length <= fewNames) return (subject) => names.some((name) => subject.includes(name));
  const byWord = Map.groupBy(names, firstWord);
  return (subject) => (subject.match(/[\p{L}\p{N}]+/gu) ?? []).some((word) => byWord.get(word)?.some((name) => subject.includes(name)));
}

export function makeMoved(store: Store): Moved {
  const [addresses, domains, names] = [new Set<string>(), new Set<string>(), new Set<string>()];
  /** The companies and partners that came or went, or changed sides. */
  const accounts = new Set<string>();
  const all = [addresses, domains, names, accounts];
  const size = (): number => all.reduce((sum, marks) => sum + marks.size, 0);
  const clear = (): void => all.forEach((marks) => marks.clear());
  const add = (marks: Set<string>, text: unknown): void => void (text && marks.add(plainAddress(text)));

  return {
    note(write) {
      const { table, record, previous } = write;
      const fields = filingFields[table as keyof typeof filingFields];
      // What is too much already grows no further.
      if (!fields || !isTouched(write, fields) || size() > mostMarks) return;
      for (const one of previous ? [previous, record] : [record]) {
        if (table === 'contact' || table === 'lead') for (const address of addressesHeld(one)) add(addresses, address);
        else if (table === 'email_rule') add(domains, one['domain']);
        else {
          const marks = marksOf(one);
          add(names, marks.name);
          for (const domain of marks.domains) add(domains, domain);
        }
      }
      if ((table === 'company' || table === 'partner') && isTouched(write, ['isPartner'])) accounts.add(record.id);
    },
    isEmpty: () => !size(),
    clear,
    async take() {
      const taken = {
        addresses: new Set(addresses),
        domains: new Set(domains),
        ...(names.size && { isNamed: namesOneOf([...names]) }),
        mails: [] as MailKey[],
      };
      const [ids, isTooMuch] = [[...accounts], size() > mostMarks];
      clear();
      if (isTooMuch) return null;
      // Other records lead mail to these accounts.
      const people = ids.length ? await store.findAny('contact', { companyId: ids, partnerId: ids }) : [];
      for (const person of people) for (const address of addressesHeld(person)) add(taken.addresses, address);
      for (const { domain, companyId = '' } of ids.length ? store.getAll('email_rule') : [])
        if (ids.includes(companyId)) add(taken.domains, domain);
      for (const tbl of ids.length ? (['email', 'email_send'] as const) : [])
        for (const { id } of await store.findAny(tbl, { companyId: ids })) taken.mails.push({ tbl, id });
      return taken;
    },
  };
}
