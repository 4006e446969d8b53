import { labelOf, type ColumnConfig } from '#book/records/shared/columns.ts';

function columns(entityType: string, ...shown: string[]): Omit<ColumnConfig, 'id'> {
  const list = ['name', ...shown].map((key, order) => ({ key, label: labelOf(key), visible: true, width: order ? 130 : 260, order }));
  return { entityType, columns: list, colSchemaV: 2, customColsV: 1 };
}

/** What the grids of the pack's types show, where the user has chosen nothing. */
export const gridColumns: { [type: string]: Omit<ColumnConfig, 'id'> } = {
  on_market: columns('on_market', 'listingStatus', 'listPrice', 'buyerFits', 'favorited', 'askedToSee', 'listingAgent', 'listDate'),
  property: columns('property', 'city', 'propertyType', 'beds', 'baths', 'sqft', 'owner', 'ownerAbsentee', 'status'),
  buyer_need: columns('buyer_need', 'searchStatus', 'priceMax', 'bedsMin', 'areas', 'propertyTypes', 'preApproved', 'timeline'),
};
