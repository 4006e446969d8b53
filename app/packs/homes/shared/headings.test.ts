import { expect, test } from 'vitest';
import { addHeadings, fieldForHeading } from '#book/imports/shared/column-names.ts';
import { homeHeadings } from './headings.ts';

test('the columns of a list of homes are known as listing services and assessors call them', () => {
  for (const [type, headings] of Object.entries(homeHeadings)) addHeadings(type, headings);
  const fields = (type: string, ...headers: string[]): string[] => headers.map((header) => fieldForHeading(header, type));
  expect(
    fields(
      'property',
      'Street Address',
      'City',
      'Postal Code',
      'Bedrooms Total',
      'Baths',
      'Sq Ft',
      'Lot Size Acres',
      'Yr Built',
      'Owner Name 1',
      'Sold Price',
      'Close Date',
    ),
  ).toEqual(['address', 'city', 'zip', 'beds', 'baths', 'sqft', 'lotSize', 'yearBuilt', 'owner', 'lastSalePrice', 'lastSaleDate']);
  expect(fields('on_market', 'Full Address', 'MLS #', 'List Price', 'Status', 'CDOM', 'Listing Agent', 'Public Remarks', 'Beds')).toEqual([
    'name',
    'mlsNumber',
    'listPrice',
    'listingStatus',
    'daysOnMarket',
    'listingAgent',
    'description',
    'beds',
  ]);
  const closings = ['Property Address', 'Buyer Name', 'Sellers', 'Side', 'Status', 'Close Date', 'Sold Price', 'GCI', 'Buyer Agent'];
  const known = ['name', 'buyer', 'seller', 'side', 'transactionStatus', 'closingDate', 'salePrice', 'commission', ''];
  expect(fields('transaction', ...closings)).toEqual(known);
});
