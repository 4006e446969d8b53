import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, Table, TableName } from '#core/shared/records.ts';
import type { Location } from '#insight/maps/shared/location.ts';
import type { List, ListItem } from '../shared/list.ts';
import type { NearbyContact, Wanted } from '../shared/member-routes.ts';

/** Lists are records of the types that users keep lists in. None of these fails: what can't be read is left out. */
export interface Lists {
  /** Every type whose records are lists; the built-in one comes first. */
  _listTypes(): Table[];
  /** The type that new lists are written into; empty when the install has none. */
  _listsEntityType(): Table | '';
  _listFindRec(listType: TableName, listId: string): AnyRecord | null;
  /** Every member: the records linked to the list, the pasted links, and what its rules match now. */
  _listItemsFor(list: List, type?: Table): Promise<ListItem[]>;
  /** The ids of the records that are members: linked to the list, or matched by its rules now. */
  memberIds(listId: string): Promise<string[]>;
  /** Those who belong on it but are not on file yet. */
  wantedOn(listId: string): Wanted[];
  /** People around a place who may be mailed, without those who are listed already; the nearest first. */
  contactsNear(place: Location, isListed: (contact: AnyRecord) => boolean): Promise<NearbyContact[]>;
}
export const lists: Service<Lists> = service('lists');
