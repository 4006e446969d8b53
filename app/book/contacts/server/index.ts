import { provide, type ServerFeature } from '#core/server/feature.ts';
import { linkContactsToAccounts } from './ai-tool.ts';
import { keepGuessMark } from '../shared/guessed-address.ts';
import { allowElsewhere } from './allowed-again.ts';
import { answerAddresses } from './addresses/answer-addresses.ts';
import { _buildEmailCandidates, _inferAccountEmailProfile, makeResolveAcctDomain } from './addresses/guesses.ts';
import { _canonicalizeContact, dropDeadStatus, keepOneName, keepWholeName, passOptOutOn, takeOptOut } from './canonical.ts';
import { backfill } from './company-name.ts';
import { answerContacts } from './contact-routes.ts';
import { answerContactSearch } from './contact-search.ts';
import { addressGuesses, masterLog, orphans, people } from './door.ts';
import { answerFoundPeople } from './found-people.ts';
import { answerLinkedInDraft } from './linkedin-draft.ts';
import { makeMasterLog } from './master-log.ts';
import { answerContactMerge } from './merge.ts';
import { applyMatches, contactCounts, describe, matchOrphans, readBook } from './orphans.ts';
import { answerPeople, makePeople } from './people.ts';
import { answerPhotos } from './photos.ts';
import { answerStatus } from './status-routes.ts';

export const contacts: ServerFeature = {
  aiTools: [linkContactsToAccounts],
  services: [
    provide(masterLog, makeMasterLog),
    provide(people, makePeople),
    provide(orphans, ({ store }) => ({
      matchOrphans: async (book) => matchOrphans(book ?? (await readBook(store))),
      describe,
      applyMatches: (...given) => applyMatches(store, ...given),
      contactCounts: async (book) => contactCounts(book ?? (await readBook(store))),
    })),
    provide(addressGuesses, (app) => ({
      _buildEmailCandidates,
      _inferAccountEmailProfile,
      _resolveAcctDomain: makeResolveAcctDomain(app),
    })),
  ],
  routes: [
    ...answerFoundPeople,
    answerLinkedInDraft,
    answerContactMerge,
    answerContactSearch,
    ...answerContacts,
    ...answerStatus,
    ...answerPeople,
    ...answerPhotos,
    ...answerAddresses,
  ],
  tables: { indexed: { contact: ['companyId', 'company'] } },
  wiping: { along: { contact: ['contact_photo'] } },
  rowsByRecord: { contact_photo: (id) => id },
  start(app) {
    app.after('the names of accounts on their contacts', 30_000, async () => {
      const { filled } = await backfill(app.store);
      if (filled) app.log(`[contacts] ${filled} contact(s) got the name of their account`);
    });
  },
  beforeWrite({ table, record, previous, actor }) {
    if (table === 'contact' || table === 'lead') {
      takeOptOut(record, previous);
      if (previous) passOptOutOn(record, previous);
    }
    if (table === 'contact') {
      _canonicalizeContact(record, previous);
      if (previous) keepGuessMark(record, previous);
      if (previous && actor !== 'sync') dropDeadStatus(record, previous);
    } else if (table === 'lead') {
      if (previous) keepOneName(record, previous);
      keepWholeName(record);
    }
  },
  onWrite: (write, app) => allowElsewhere(app, write),
};
