import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerBulk } from './bulk/answer-bulk.ts';
import { answerColumns } from './columns/answer-columns.ts';
import { makeColumns } from './columns/columns.ts';
import { answerConvert, followConversion } from './convert.ts';
import {
  anyRecords,
  columns,
  customTypes,
  fieldRenames,
  duplicates,
  fieldFormats,
  heirs,
  merges,
  receipts,
  recordAddresses,
  refsByName,
  rows,
} from './door.ts';
import { pointRefs } from './links/point-refs.ts';
import { answerDupes } from './duplicates/answer-groups.ts';
import { _findDuplicates, findRepeated } from './duplicates/find-duplicates.ts';
import { makePersonIndex, personIndex } from './duplicates/person-index.ts';
import { answerExports } from './export/answer-exports.ts';
import { answerDeliveries } from './export/deliver.ts';
import { makeFieldFormats } from './field-formats.ts';
import { followName } from './follow-names.ts';
import { sweepWhenChanged } from './format-sweep.ts';
import { answerGridRows } from './grid/answer-rows.ts';
import { countedFields, makeCountedFields } from './grid/counted.ts';
import { firstLists, makeFirstLists } from './grid/read-list.ts';
import { answerQuickFilters } from './grid/quick-filters.ts';
import { answerLinks } from './links/answer-links.ts';
import { findByIds } from './links/find-by-id.ts';
import { answerReferences, dropStaleRefs } from './links/references.ts';
import { placeAllAtAccounts, placeAtAccount } from './links/own-account.ts';
import { lateRefs, makeLateRefs } from './links/late-refs.ts';
import { answerRelatedIds } from './links/related-ids.ts';
import { answerDupesMerge } from './merge/answer-merge.ts';
import { forgetHeir, makeHeirs, makeMerges, writeToHeir } from './merge/merge.ts';
import { keepOwnLife } from './own-life.ts';
import { keepNameInPlace } from './own-name.ts';
import { makeReceipts } from './receipts.ts';
import { readNamed } from './notes-of.ts';
import { answerReads } from './read-records.ts';
import { _zvRecordAddress } from './record-address.ts';
import { answerReview } from './review.ts';
import { makeRows } from './rows.ts';
import { answerFields } from './save-field.ts';
import { answerSaveRecord } from './save-record.ts';
import { answerTypes } from './types/answer-types.ts';
import { makeCustomTypes } from './types/custom-types.ts';
import { followRenames } from './types/rename-fields.ts';
import { switchOn, switchOnUsed } from './types/registry.ts';
import { answerViews } from './views/answer-views.ts';

export const records: ServerFeature = {
  services: [
    provide(duplicates, (app) => ({
      _findDuplicates: (...given) => _findDuplicates(app, ...given),
      findRepeated: (...given) => findRepeated(app, ...given),
    })),
    provide(personIndex, makePersonIndex),
    provide(merges, makeMerges),
    provide(heirs, makeHeirs),
    provide(customTypes, makeCustomTypes),
    provide(fieldRenames, (app) => (type, renames) => followRenames(app, type, renames)),
    provide(refsByName, (app) => (type, ids) => pointRefs(app, type, ids)),
    provide(lateRefs, makeLateRefs),
    provide(anyRecords, ({ store }) => ({ find: (ids) => findByIds(store, ids) })),
    provide(columns, makeColumns),
    provide(fieldFormats, makeFieldFormats),
    provide(rows, makeRows),
    provide(receipts, makeReceipts),
    provide(recordAddresses, (app) => ({ _zvRecordAddress: (...given) => _zvRecordAddress(app, ...given) })),
    provide(countedFields, makeCountedFields),
    provide(firstLists, makeFirstLists),
  ],
  routes: [
    answerConvert,
    answerDupes,
    answerDupesMerge,
    ...answerExports,
    ...answerDeliveries,
    ...answerReads,
    answerSaveRecord,
    ...answerFields,
    ...answerReview,
    ...answerBulk,
    ...answerLinks,
    ...answerReferences,
    answerRelatedIds,
    answerGridRows,
    answerQuickFilters,
    ...answerTypes,
    ...answerColumns,
    ...answerViews,
  ],
  tables: { unaudited: ['merged_record'] },
  config: {
    /** Card designs are clamped by a route of their own. */
    fromPage(sent) {
      const others = { ...sent };
      delete others.coreCardLayouts;
      return others;
    },
  },
  beforeWrite(incoming, app) {
    keepNameInPlace(incoming, app);
    app.use(fieldFormats)._fieldFmtNormRec(incoming.table, incoming.record);
    writeToHeir(incoming, app);
    dropStaleRefs(incoming, app.store);
    placeAtAccount(incoming, app);
    keepOwnLife(incoming, app);
  },
  onWrite: (write, app) =>
    Promise.all([
      write.action === 'create' && switchOn(app, write.table),
      app.use(personIndex).noteWrite(write),
      followName(write, app),
      app.use(lateRefs).noteWrite(write),
      forgetHeir(write, app),
      followConversion(write, app),
    ]),
  start(app) {
    app.after('the record types that are in use', 0, () => switchOnUsed(app));
    app.after('whose the records of own types are', 20_000, () => placeAllAtAccounts(app));
    app.after('the lists that are opened first', 1000, () => app.use(firstLists).readAhead());
    app.after('reading whom notes name, for the first record that is opened', 1000, () => readNamed(app.store));
    app.after('putting numbers in the form of their fields', 30_000, () => sweepWhenChanged(app));
  },
};
