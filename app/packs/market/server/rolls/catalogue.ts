import type { County } from '../../shared/county.ts';

/** Counties whose rolls the app knows. Others are found and checked by the user. */
const known: readonly Omit<County, 'kind'>[] = [
  {
    id: 'maricopa-az',
    name: 'Maricopa County',
    state: 'AZ',
    covers: 'Phoenix, Mesa, Scottsdale, Chandler, Glendale and the rest of the county',
    note: 'Prices follow the deed by some weeks.',
    url: 'https://gis.mcassessor.maricopa.gov/arcgis/rest/services/Parcels/MapServer/0',
    nameOrder: 'last-first',
    map: {
      parcel: 'APN',
      owner: 'OWNER_NAME',
      mail: 'MAIL_ADDRESS',
      mailCity: 'MAIL_CITY',
      address: 'PHYSICAL_ADDRESS',
      city: 'PHYSICAL_CITY',
      zip: 'PHYSICAL_ZIP',
      deedDate: 'DEED_DATE',
      deedNumber: 'DEED_NUMBER',
      saleDate: 'SALE_DATE',
      salePrice: 'SALE_PRICE',
      yearBuilt: 'CONST_YEAR',
      sqft: 'LIVING_SPACE',
      lot: 'LAND_SIZE',
      subdivision: 'SUBNAME',
      use: 'PUC',
      lat: 'LATITUDE',
      lon: 'LONGITUDE',
    },
    dateText: {},
  },
  {
    id: 'wake-nc',
    name: 'Wake County',
    state: 'NC',
    covers: 'Raleigh, Cary, Apex, Wake Forest and the rest of the county',
    note: '',
    url: 'https://maps.wakegov.com/arcgis/rest/services/Property/Parcels/MapServer/0',
    nameOrder: 'last-first',
    map: {
      parcel: 'PIN_NUM',
      owner: 'OWNER',
      mail: ['ADDR1', 'ADDR2', 'ADDR3'],
      address: 'SITE_ADDRESS',
      city: 'CITY_DECODE',
      deedDate: 'DEED_DATE',
      saleDate: 'SALE_DATE',
      salePrice: 'TOTSALPRICE',
      yearBuilt: 'YEAR_BUILT',
      sqft: 'HEATEDAREA',
      lot: 'DEED_ACRES',
      use: 'TYPE_AND_USE',
      value: 'TOTAL_VALUE_ASSD',
    },
    dateText: {},
  },
];

export const knownCounties: readonly County[] = known.map((county) => ({ ...county, kind: 'arcgis' }));
export const _ctyCounty = (id: string): County | undefined => knownCounties.find((county) => county.id === id);
