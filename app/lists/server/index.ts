import { provide, type ServerFeature } from '#core/server/feature.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { customTypes } from '#records/server/door.ts';
import { _listTypeIsListish, listTypeAmong } from '../shared/list-type.ts';
import { lists as listsService } from './door.ts';
import { _listItemsFor } from './members.ts';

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
    })),
  ],
};
