import { expect, test } from 'vitest';
import type { County, LayerField, RoleMap } from '../../shared/county.ts';
import { _nbhWhere } from '../areas/hoods.ts';
import { _ctyDateWin } from './layer.ts';
import { _ctyPerson, _mlrAddressee, _mlrOwnerKind } from './owner-names.ts';
import { _ctyTitle } from '../../shared/title-case.ts';
import { livesElsewhere, _mlrAddress, _mlrPlan, type MailPlan } from './post.ts';
import { _ctyAutoMap } from './roles.ts';
import { _ctyPrice, _ctySaleMs, _ctyStreet, _ctyWhere, isNumbered } from './rows.ts';

const texts = (names: string): LayerField[] => names.split(' ').map((name) => ({ name, type: 'esriFieldTypeString' }));
const dated = (name: string): LayerField => ({ name, type: 'esriFieldTypeDate' });

test('the fields of a layer are told apart by their names', () => {
  const rolls: [fields: LayerField[], map: RoleMap][] = [
    [
      [
        ...texts('PIN_NUM OWNER ADDR1 ADDR2 ADDR3 SITE_ADDRESS CITY_DECODE HEATEDAREA YEAR_BUILT TOTSALPRICE DEED_ACRES TYPE_AND_USE'),
        dated('DEED_DATE'),
        dated('SALE_DATE'),
      ],
      {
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
      },
    ],
    [
      texts('OWNER1 OWNER2 OWNER_ADDR OWNER_CITY ADDRESS DEED_DATE'),
      { owner: ['OWNER1', 'OWNER2'], mail: 'OWNER_ADDR', mailCity: 'OWNER_CITY', address: 'ADDRESS' },
    ],
    [
      texts('OWN_NAME OWN_ADDR1 PHY_ADDR1 TOT_LVG_AR LND_SQFOOT'),
      { owner: 'OWN_NAME', mail: 'OWN_ADDR1', address: 'PHY_ADDR1', sqft: 'TOT_LVG_AR' },
    ],
    // The taxpayer's address is not the home's.
    [texts('TAXPAYER_NAME KCTP_ADDR KCTP_CITY ADDR_FULL CTYNAME'), { owner: 'TAXPAYER_NAME', address: 'ADDR_FULL', city: 'CTYNAME' }],
    [texts('py_owner_name situsConcat situsCity'), { owner: 'py_owner_name', address: 'situsConcat', city: 'situsCity' }],
    // Whole states write their rolls so.
    [
      texts('ownname mailadd mcity mstate mzip siteadd scity szip parval parno structyear'),
      {
        owner: 'ownname',
        mail: 'mailadd',
        mailCity: 'mcity',
        address: 'siteadd',
        city: 'scity',
        zip: 'szip',
        value: 'parval',
        parcel: 'parno',
        yearBuilt: 'structyear',
      },
    ],
    [
      texts('OWNERNME1 OWNERNME2 PSTLADRESS SITEADRESS PLACENAME ZIPCODE ZIP4'),
      { owner: ['OWNERNME1', 'OWNERNME2'], mail: 'PSTLADRESS', address: 'SITEADRESS', city: 'PLACENAME', zip: 'ZIPCODE' },
    ],
    [
      texts('OWNERNME1 PSTLADDRESS PSTLCITY SITEADDRESS RESFLRAREA'),
      { owner: 'OWNERNME1', mail: 'PSTLADDRESS', mailCity: 'PSTLCITY', address: 'SITEADDRESS', sqft: 'RESFLRAREA' },
    ],
    [texts('OWNER_NAME SITUS_ADDRESS_ID SITUS_ADDRESS_LINE1'), { owner: 'OWNER_NAME', address: 'SITUS_ADDRESS_LINE1' }],
    [texts('OWNER_NAME ST_ADDRESS PROP_LOC'), { owner: 'OWNER_NAME', address: 'PROP_LOC' }],
    [texts('PRIMARY_OWNER PARCEL_ADDR CITYTOWN_NAME'), { owner: 'PRIMARY_OWNER', address: 'PARCEL_ADDR', city: 'CITYTOWN_NAME' }],
    [texts('MAIL_ADDR2 MAIL_ADDR3 MAIL_ADDR1'), { mail: ['MAIL_ADDR1', 'MAIL_ADDR2', 'MAIL_ADDR3'] }],
  ];
  for (const [fields, map] of rolls) expect(_ctyAutoMap(fields).map).toEqual(map);
  // The home's address in pieces, beside the owner's.
  expect([
    _ctyAutoMap(texts('OWNER MAIL_ADDR SITUS_STREET_TYPE SITUS_HOUSE_NO SITUS_PREDIR SITUS_STREET_NAME')).map.address,
    _ctyAutoMap(texts('OWNER MAIL_HOUSE_NO MAIL_STREET ST_NUM ST_NAME')).map.address,
    _ctyAutoMap(texts('OWNER STREET_NAME TAXLIST_NUM SITUS_ST')).map.address,
    // And the number of a flat, which no count of units is.
    _ctyAutoMap(texts('OWNER SITE_ADDR NO_UNITS UNITS SITE_UNIT')).map.address,
  ]).toEqual([
    ['SITUS_HOUSE_NO', 'SITUS_PREDIR', 'SITUS_STREET_NAME', 'SITUS_STREET_TYPE'],
    ['ST_NUM', 'ST_NAME'],
    undefined,
    ['SITE_ADDR', 'SITE_UNIT'],
  ]);
  expect(_ctyAutoMap(texts('OWNER XFER_DT'), { XFER_DT: 'yyyymmdd' }).map).toEqual({ owner: 'OWNER', deedDate: 'XFER_DT' });
  expect(
    _ctyAutoMap(texts('A2 A3 A1 B'), {}, [
      { role: 'mail', label: '', pats: ['(', '^A2'], many: true },
      { role: 'owner', label: '', pats: ['A'] },
    ]).map,
  ).toEqual({
    mail: ['A2', 'A3'],
    owner: 'A1',
  });
  expect(_ctyAutoMap(texts('SHAPE_AREA')).missing).toEqual(['owner']);
});

const county: County = {
  id: 'x',
  name: 'X',
  state: 'OR',
  covers: '',
  note: '',
  kind: 'arcgis',
  url: '',
  nameOrder: 'last-first',
  map: { deedDate: 'DT', zip: 'ZIP', city: 'CITY' },
  dateText: {},
};

test('a county is asked for the homes of the patch, and a text that holds dates is compared as text', () => {
  const now = Date.UTC(2024, 0, 31);
  const where = _ctyWhere(county, { days: 30, zips: ['97103', '97103-1234', 'x'], cities: ['O’Brien', "O'Brien "] }, now);
  expect(where).toBe(
    "DT >= timestamp '2024-01-01 00:00:00' AND DT <= timestamp '2024-02-01 00:00:00' AND (ZIP IN ('97103') OR UPPER(CITY) IN ('O''BRIEN'))",
  );
  // Each roll has its own way to write a saint, and none writes accents.
  expect(_ctyWhere(county, { cities: ['St. Helens', 'Cañon City'] }, now)).toContain(
    "UPPER(CITY) IN ('ST HELENS','ST. HELENS','SAINT HELENS','CANON CITY')",
  );
  expect(['Saint Helens', 'Ada'].map((value) => _nbhWhere(county, { kind: 'town', value, city: '' }))).toEqual([
    "UPPER(CITY) IN ('ST HELENS','ST. HELENS','SAINT HELENS')",
    "UPPER(CITY) = 'ADA'",
  ]);
  expect(_ctyWhere({ ...county, map: { deedDate: 'DT' } }, { cities: ['Ada'] }, now)).not.toContain('(');
  expect(() => _ctyWhere({ ...county, map: {} }, { days: 14 }, now)).toThrow('the last 14 days');
  expect(_ctyDateWin({ dateText: { DT: 'yyyymmdd' } }, 'DT', Date.UTC(2024, 0, 1), now)).toBe("DT >= '20240101' AND DT <= '20240131'");
});

test('names come out of capitals, each the way its county writes them', () => {
  const titles = {
    "MCDONALD O'BRIEN": "McDonald O'Brien",
    "O'BRIEN-LEE": "O'brien-Lee",
    MC: 'Mc',
    '102ND  ST NE': '102nd St NE',
    '123 MAIN ST APT 4B': '123 Main St Apt 4B',
    'W123N456 PINE ST': 'W123N456 Pine St',
    'SMITH-JONES LLC': 'Smith-Jones LLC',
    '8 FM 1960 RD': '8 FM 1960 Rd',
  };
  for (const [given, title] of Object.entries(titles)) expect(_ctyTitle(given)).toBe(title);
  const split = (owner: string, nameOrder: County['nameOrder']) => _ctyPerson({ nameOrder }, owner);
  expect(split('DOE JANE A/DOE JOHN', 'last-first')).toEqual({
    firstName: 'Jane',
    lastName: 'Doe',
    middle: 'A',
    asCounty: 'DOE JANE A/DOE JOHN',
  });
  expect(split('DOE JANE A', '')).toMatchObject({ firstName: 'Doe', lastName: 'Jane A' });
  expect(split('DOE, JANE', '')).toMatchObject({ firstName: 'Jane', lastName: 'Doe' });
  expect(split('PLATO', 'last-first')).toMatchObject({ firstName: 'Plato', lastName: '' });
  expect(split(' ', '')).not.toHaveProperty('middle');

  const kinds = {
    'CITY OF ASTORIA': 'public',
    'SECRETARY OF HOUSING & URBAN DEV': 'public',
    'SUNSET BAY HOMEOWNERS ASSN': 'company',
    'ST MARYS CHURCH': 'company',
    'CHURCH JOHN': 'person',
    'PACIFIC POWER & LIGHT': 'company',
    'DOE FAMILY TRUST': 'trust',
    'FIRST TRUST BANK NA': 'company',
    'LE MINH': 'person',
    'FANNIE MAE': 'company',
    'STATE HIGHWAY COMMISSION': 'public',
    'CHURCH MARY': 'person',
    '': 'unknown',
  };
  for (const [owner, kind] of Object.entries(kinds)) expect([owner, _mlrOwnerKind(owner)]).toEqual([owner, kind]);
  const addressed: [owner: string, careOf: string, name: string, company: string][] = [
    ['DOE JANE/JOHN Q', '', 'Jane & John Doe', ''],
    ['DOE JANE/ROE RICHARD', '', 'Jane Doe', ''],
    ['DOE JANE ET AL', 'ROE SUE', 'Jane Doe', 'c/o Roe Sue'],
    ['DOE FAMILY TRUST', 'DOE JANE', 'Jane Doe', 'Doe Family Trust'],
    ['DOE FAMILY TRUST', 'ACME HOLDINGS LLC', 'Doe Family Trust', ''],
    ['TIDE HOLDINGS LLC', 'ROE SUE', 'Tide Holdings LLC', 'c/o Roe Sue'],
    ['CITY OF ASTORIA', '', '', ''],
    ['DE LA CRUZ MARIA E', '', 'Maria De La Cruz', ''],
    ['VAN DYKE DIRK/ANNA', '', 'Dirk & Anna Van Dyke', ''],
    ['ST JOHN MARY', '', 'Mary St John', ''],
    ['LE VAN MINH', '', 'Van Le', ''],
    ['NGUYEN THI HOA', '', 'Thi Nguyen', ''],
    ['NGUYEN HOA', '', 'Hoa Nguyen', ''],
    ['KIM SE JIN', '', 'Se Kim', ''],
    ['WILLOW CREEK HOA', '', 'Willow Creek HOA', ''],
    ['DOE JR JOHN', '', 'John Doe', ''],
    ['DOE JOHN; DOE JANE', '', 'John Doe', ''],
    ['DOE REV LIV TR', '', 'Doe Rev Liv Trust', ''],
    ['DOE JANE TR', '', 'Jane Doe', ''],
    ['DOE JANE CO-TRUSTEE', '', 'Jane Doe', ''],
    ['DOE JOHN & JANE CO TTEES', '', 'John & Jane Doe', ''],
    ['ESTATE OF JANE DOE', '', 'Estate Of Jane Doe', ''],
    ['UNKNOWN OWNER', '', '', ''],
    ['DOE JOHN R & JANE M', '', 'John & Jane Doe', ''],
    ['DOE JOHN & ROE SUE', '', 'John Doe', ''],
    ['DOE JOHN TR DTD 10/12/2010', '', 'John Doe', ''],
    ['DOE FAMILY TRUST DTD 3/4/2010', '', 'Doe Family Trust', ''],
    ['BLUE HERON FARMS', '', 'Blue Heron Farms', ''],
    ['HEIRS OF JOHN DOE', '', 'Heirs Of John Doe', ''],
  ];
  for (const [owner, careOf, name, company] of addressed) expect(_mlrAddressee(county, owner, careOf)).toMatchObject({ name, company });
});

test('a street loses its town and zip, and a price counts only for its own deed', () => {
  expect(_ctyStreet('123 MAIN ST APT 4  SPRINGFIELD 12345', 'Springfield', '12345')).toBe('123 MAIN ST APT 4');
  expect(_ctyStreet('123 MAIN ST SPRINGFIELD 12345-6789', 'Springfield', '12345')).toBe('123 MAIN ST');
  expect(_ctyStreet('123 MAIN ST, ASTORIA, OR 97103', 'ASTORIA', '97103', 'OR')).toBe('123 MAIN ST');
  expect(_ctyStreet('123 MAIN ST, ASTORIA', 'ASTORIA', '')).toBe('123 MAIN ST');
  const [homes, land] = [
    ['123 Main St', 'N6543 County Rd', 'W123N456 Pine St', '5 5th St'],
    ['0 Main St', '5th St', 'E 15th Ave', 'Main St'],
  ];
  expect([homes.filter(isNumbered), land.filter(isNumbered)]).toEqual([homes, []]);
  const march = Date.UTC(2021, 2, 7);
  expect(['3/7/2021', '2021-03-07', 20_210_307, march, '1897'].map(_ctySaleMs)).toEqual([march, march, march, march, 0]);
  expect(_ctyPrice({ salePrice: '$410,000', saleDate: '20210301', deedMs: march })).toEqual({ price: 410_000, at: '2021-03-01' });
  expect(_ctyPrice({ salePrice: '410000', saleDate: '20190301', deedMs: march })).toBeUndefined();
});

test('an owner’s post is read whole or refused, however the county spreads it over its fields', () => {
  const names = ['MAIL_ADDR_3', 'MAIL_ADDR_1', 'MAIL_ADDR_2', 'MAIL_CITY', 'MAIL_ST', 'MAIL_ZIP', 'MAIL_COUNTRY', 'CITY', 'ZIP'];
  const plan = _mlrPlan({ map: { mail: 'OTHER', address: 'SITUS', city: 'CITY', zip: 'ZIP' } }, names);
  expect(plan).toMatchObject({ lines: ['MAIL_ADDR_1', 'MAIL_ADDR_2', 'MAIL_ADDR_3'], city: 'MAIL_CITY', zip4: '', ownerOnly: false });
  expect(_mlrPlan({ map: { address: 'SITUS', city: 'CITY', zip: 'ZIP' } }, ['CITY', 'ZIP'])).toMatchObject({ city: '', zip: '' });
  expect(_mlrPlan({ map: { city: 'CITY', zip: 'ZIP' } }, ['CITY', 'ZIP', 'STATE'])).toMatchObject({
    city: 'CITY',
    zip: 'ZIP',
    state: 'STATE',
  });

  for (const [state, zip] of [
    ['OWN_STATE', 'OWN_ZIPCD'],
    ['OWNERSTATE', 'OWNERZIP'],
    ['ownerAddrState', 'ownerAddrZip'],
    ['PSTLSTATE', 'PSTLZIP5'],
  ])
    expect(_mlrPlan({ map: { mail: 'A', address: 'SITUS' } }, ['A', 'SITUS', state!, zip!, 'PHY_ZIPCD'])).toMatchObject({ state, zip });

  const ofSitus = { mail: ['ADDRESS1'], address: 'SITUS_ADDR', city: 'SITUS_CITY', zip: 'SITUS_ZIP' };
  expect(_mlrPlan({ map: ofSitus }, ['ADDRESS1', 'SITUS_CITY', 'SITUS_ZIP', 'CITY', 'STATE', 'ZIP'])).toMatchObject({
    city: 'CITY',
    state: 'STATE',
    zip: 'ZIP',
  });
  expect(_mlrPlan({ map: { mail: 'A', address: 'B', zip: 'ZIPCODE' } }, ['A', 'B', 'ZIPCODE', 'ZIP4'])).toMatchObject({
    zip: '',
    zip4: '',
  });

  const row = (lines: string[], city = '', state = '', zip: string | number = '', country = '') =>
    _mlrAddress(
      {
        ...Object.fromEntries(lines.map((line, at) => [`MAIL_ADDR_${at + 1}`, line])),
        MAIL_CITY: city,
        MAIL_ST: state,
        MAIL_ZIP: zip,
        MAIL_COUNTRY: country,
      },
      plan,
    );
  expect(row(['JANE ROE', '9 PIER SQ', 'STE 4'], 'ADA', 'or', '972091234', 'US')).toEqual({
    ok: true,
    careOf: 'JANE ROE',
    line1: '9 PIER SQ',
    line2: 'STE 4',
    city: 'ADA',
    state: 'OR',
    zip: '97209',
    zip4: '1234',
  });
  expect(row(['9 PIER SQ', 'ADA, OR 97209-1234', 'United States'])).toMatchObject({ line1: '9 PIER SQ', city: 'ADA', zip4: '1234' });
  expect(row(['9 PIER SQ ADA OR 97209'], 'Ada')).toMatchObject({ line1: '9 PIER SQ', city: 'Ada', state: 'OR' });
  expect(row(['9 PIER SQ ADA OR 97209'])).toEqual({ ok: false, why: 'incomplete' });
  const whole = { line1: '9 PIER SQ', city: 'ADA', state: 'OR', zip: '97209' };
  expect(row(['9 PIER SQ, ADA, OR 97209'])).toMatchObject(whole);
  expect(row(['9 PIER SQ ADA OR 97209'], 'ADA, OR', 'OREGON', '97209-0000')).toMatchObject({ ...whole, zip4: '' });
  expect(row(['9 PIER SQ'], 'ADA, OR 97209')).toMatchObject(whole);
  expect(row(['9 PIER SQ', 'ADA OR'], '', '', '97209')).toMatchObject(whole);
  expect(row(['9 PIER SQ', 'FLOOR XY'], '', '', '97209')).toEqual({ ok: false, why: 'incomplete' });
  expect(row(['W123N456 PINE ST'], 'ADA', 'WI', '53051')).toMatchObject({ line1: 'W123N456 PINE ST' });
  expect(row(['UNIT 4', '9 PIER SQ'], 'ADA OR', '', '97209')).toMatchObject({ ...whole, line2: 'UNIT 4', careOf: '' });
  expect(row(['9 PIER SQ'], 'ADA', 'OR', '00000')).toEqual({ ok: false, why: 'incomplete' });
  for (const line of ['RT 2 BOX 33', 'Route 2, Box 33', 'POB 4', 'STAR ROUTE BOX 3', 'CMR 420 BOX 3'])
    expect(row([line], 'ADA', 'OR', '97209', 'U.S.A.')).toMatchObject({ ok: true, line1: line });
  expect(row(['PO BOX 4'], 'Ada', 'MA', 2139)).toMatchObject({ zip: '02139' });
  expect(row(['PO BOX 4'], 'Ada', 'MA', 21_391_234)).toMatchObject({ zip: '02139', zip4: '1234' });
  expect(row(['PO BOX 4'], 'Ada', 'MA', 0)).toEqual({ ok: false, why: 'incomplete' });
  expect(row(['9 KING ST'], 'TORONTO', 'ON', 'M5H 1A1', 'CANADA')).toEqual({ ok: false, why: 'abroad' });
  expect(row(['JANE ROE'], 'ADA', 'OR', '97209')).toMatchObject({ why: 'incomplete' });

  const home = { fullAddress: '9 PIER SQUARE 4 ADA 97209', city: 'Ada', zip: '97209' };
  const away = (lines: string[], zip = '97209') => livesElsewhere(row(lines, 'ADA', 'OR', zip), home);
  expect([away(['9 PIER SQ', 'APT 4']), away(['9 PIER SQ', 'APT 4'], '97300'), away(['PO BOX 4']), away(['1 ELM ST'])]).toEqual([
    false,
    true,
    undefined,
    true,
  ]);
  expect(livesElsewhere(row(['9 N PIER SQ'], 'ADA', 'OR', '97209'), { ...home, fullAddress: '9 NORTH PIER SQ' })).toBe(false);
  expect(livesElsewhere({ ok: false, why: 'incomplete' }, home)).toBeUndefined();
  // A roll may write a home in short and its owner's post in full.
  const inShort = { fullAddress: '500 N MAIN ST ADA 97209', city: 'Ada', zip: '97209' };
  expect(livesElsewhere(row(['500 NORTH MAIN STREET'], 'ADA', 'OR', '97209'), inShort)).toBe(false);
  expect((plan satisfies MailPlan).careOf).toBe('');
});
