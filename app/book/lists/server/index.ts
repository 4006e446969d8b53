import { provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import type { LinkChange, Write } from '#core/server/store.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { List } from '../shared/list.ts';
import { _listTypeIsListish, listTypeAmong } from '../shared/list-type.ts';
import { answerLists, findList } from './answer-lists.ts';
import { answerMembers, wantedOf } from './answer-members.ts';
import { answerRules, growCounted } from './answer-rules.ts';
import { lists as listsService } from './door.ts';
import { followFieldNames } from './follow-fields.ts';
import { makeGrow, makeTakenOff } from './grow.ts';
import { answerImportList } from './import-list.ts';
import { answerImportMembers } from './import-members.ts';
import { answerExportList } from './list-file.ts';
import { _listItemsFor, filteredIds } from './members.ts';
import { answerNearby, contactsNear } from './nearby.ts';

const growing: Service<(write: Write) => Promise<void>> = service('lists that grow');
const takenOff: Service<(change: LinkChange) => void> = service('who was taken off a list');

export const lists: ServerFeature = {
  services: [
    provide(listsService, (app) => ({
      _listTypes() {
        const listish = [...app.use(customTypes).all()].filter(([key, definition]) => _listTypeIsListish(key, definition));
        return [...new Set(['list', ...listish.map(([, { type }]) => type)])].filter(isTableName);
      },
      _listsEntityType() {
        const chosen = listTypeAmong([...app.use(customTypes).all().values()]);
        return chosen ? tableName(chosen.type) : app.store.count('list') ? 'list' : '';
      },
      _listFindRec: (listType, listId) => app.store.get(listType, listId),
      _listItemsFor: (list, type) => _listItemsFor(app, list, type),
      async memberIds(listId) {
        const list = app
          .use(listsService)
          ._listTypes()
          .map((type) => app.store.get(type, listId) as List | null)
          .find(Boolean);
        return list ? [...new Set([...app.store.getLinked(listId), ...(await filteredIds(app, list))])] : [];
      },
      wantedOn(listId) {
        const list = findList(app, listId);
        return list ? wantedOf(list) : [];
      },
      contactsNear: (place, isListed) => contactsNear(app, place, isListed),
    })),
    provide(growing, makeGrow),
    provide(takenOff, makeTakenOff),
  ],
  routes: [...answerLists, ...answerMembers, answerNearby, ...answerRules, answerExportList, answerImportList, answerImportMembers],
  onWrite: (write, { use }) => use(growing)(write),
  onLink: (change, { use }) => use(takenOff)(change),
  async belongingTo(id, type, app) {
    const list = findList(app, id)?.record;
    return list?.entityType?.trim() === type ? filteredIds(app, list) : [];
  },
  mergedLists: ['listItems', '_wanted'],
  onFieldsRenamed: (type, names, app) => followFieldNames(app, type, names),
  start(app) {
    app.every('lists that grow by what is counted', 3_600_000, () => growCounted(app));
  },
};
