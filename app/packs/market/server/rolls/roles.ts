// Which field of a county's roll holds what. No two counties name them alike.
import type { County, CountyRole, LayerField, RoleMap } from '../../shared/county.ts';

interface Rule {
  role: CountyRole;
  /** What the dialog calls it. */
  label: string;
  /** Tried in their order, in any case. */
  pats: readonly string[];
  /** Where no field holds the whole: those that make it together, in their order. */
  parts?: readonly { pat: string; optional?: true }[];
  /** Belongs behind the others where a roll keeps it apart. */
  beside?: RegExp;
  /** May be a numbered run, as the lines of an address are. */
  many?: true;
  /** Takes only fields that hold dates. */
  date?: true;
}

const notThePost = String.raw`^(?!.*(MAIL|(?<!T)OWN|TAX_?PAYER|BILL)|M_?(CITY|STATE|ZIP|ADD)|PSTL)`;
const notLand = String.raw`^(?!.*(LOT|LAND|LND|PARCEL|ACRE|SHAPE|GEO))`;

const street = '(ST|STR|STREET|ROAD)';
const ofHome = (part: string): string => `${notThePost}.*(^|_|SITUS|SITE|PROP(ERTY)?|LOC(ATION)?|PHY(S(ICAL)?)?)(${part})$`;

/** The field that holds the number of a flat. */
const unitField =
  /^(?:(?:SITUS|SITE|PROP(?:ERTY)?|LOC(?:ATION)?|PHY(?:S(?:ICAL)?)?)_?)?(?:ADDR(?:ESS)?_?)?(?:UNIT|APT)(?:_?(?:NO|NUM|NUMBER|NBR))?$/i;

/** In the order in which the roles claim their fields: the owner's post before the house. */
export const CTY_ROLES: readonly Rule[] = [
  {
    role: 'owner',
    label: 'Owner',
    pats: [
      String.raw`^OWN(ER)?_?(NAME|NM|LINE)(_?1)?$`,
      String.raw`^OWN(ER)?_?(NAME|NM)?_?1?$`,
      String.raw`^OWN(ER)?(?!.*(ADDR|ADR|CITY|STATE|ZIP|TYPE|OCC|CODE|STREET|CNTRY|COUNTRY|PCT|ID$|NO$))`,
      String.raw`TAX_?PAYER_?(NAME|1)?$`,
      String.raw`_OWN(ER)?_?N(AME)?$`,
      String.raw`^PRIMARY_?OWNER$`,
    ],
    many: true,
  },
  {
    role: 'mail',
    label: 'Owner’s mailing address',
    pats: [
      String.raw`^MAIL(ING)?_?ADDR(ESS)?_?1$`,
      String.raw`^MAIL(ING)?_?(ADDR(ESS)?|STREET|LINE_?1)$`,
      String.raw`^(OWN(ER)?|TAX_?PAYER|BILL(ING)?)_?ADDR(ESS)?_?(LINE)?_?1?$`,
      String.raw`^MAIL.*ADDR`,
      String.raw`^(MAIL(ING)?|OWN(ER)?)_?ADD(_?L(INE)?_?1)?$`,
      String.raw`^P(O)?STL?_?ADD?RESS$`,
      String.raw`^ADDR(ESS)?_?1$`,
    ],
    many: true,
  },
  { role: 'mailCity', label: 'Owner’s town', pats: [String.raw`^(MAIL|OWN|TAX_?PAYER|BILL|PO?STA?L).*CITY`, String.raw`^M_?CITY$`] },
  {
    role: 'address',
    label: 'Address of the home',
    pats: [
      String.raw`^(SITUS|SITE|PROP(ERTY)?|PHY(S(ICAL)?)?|LOC(ATION)?|HOUSE|STREET|FULL)_?ADDR(ESS)?_?(LINE_?)?1?$`,
      String.raw`^PROP(ERTY)?_?LOC(ATION)?$`,
      String.raw`${notThePost}.*(SITUS|SITE|PROP|PHYS|LOC).*ADDR(?!.*ID$)`,
      String.raw`^SITUS(_?(CONCAT|FULL|DISPLAY))?$`,
      String.raw`^SITE_?AD(D|RESS)$`,
      String.raw`^ADDR(ESS)?_?FULL$`,
      String.raw`${notThePost}.*ADDR(ESS)?$`,
    ],
    parts: [
      { pat: ofHome(`(HOUSE|ADDR(ESS)?|SITUS|SITE|${street})_?(NO|NUM|NUMBER|NBR)`) },
      { pat: ofHome(`(${street}_?)?(PRE_?DIR|DIR|DIRECTION|PREFIX)`), optional: true },
      { pat: ofHome(`${street}_?(NAME|NM)|STR(EET)?`) },
      { pat: ofHome(`${street}_?(TYPE|TYP|SUF|SUFFIX|SFX)`), optional: true },
    ],
    beside: unitField,
  },
  {
    role: 'city',
    label: 'Town of the home',
    pats: [
      String.raw`^(SITUS|SITE|PROP|PHY|LOC).*CITY`,
      String.raw`^S_?CITY$`,
      String.raw`^(CTY|CITY_?TOWN|PLACE)_?NAME$`,
      String.raw`${notThePost}.*CITY_?(NAME|DECODE)$`,
      String.raw`${notThePost}.*CITY$`,
      String.raw`^(TOWN|MUNI)`,
    ],
  },
  {
    role: 'zip',
    label: 'Zip of the home',
    pats: [String.raw`^(SITUS|SITE|PROP|PHY|LOC).*ZIP`, String.raw`^S_?ZIP$`, String.raw`${notThePost}.*ZIP(?!.*4$)`],
  },
  {
    role: 'deedDate',
    label: 'Date it changed hands',
    pats: [
      String.raw`DEED.*(DATE|DT)`,
      String.raw`(TRANSFER|XFER|CONVEY|RECORD(ING|ED)?|REC)_?(DATE|DT)`,
      String.raw`SALE.*(DATE|DT)`,
      String.raw`DATE.*(SALE|SOLD|DEED|ACQ)`,
      String.raw`^LS_?(DATE|DT)$`,
    ],
    date: true,
  },
  {
    role: 'deedNumber',
    label: 'Deed number',
    pats: [String.raw`DEED_?(NO|NUM|NUMBER|REF|BOOK|DOC)`, String.raw`^(DOC|INSTR(UMENT)?)_?(NO|NUM|NUMBER)`],
  },
  { role: 'saleDate', label: 'Date of the sale', pats: [String.raw`SALE.*(DATE|DT)S?$`, String.raw`DATE.*(SALE|SOLD)`] },
  {
    role: 'salePrice',
    label: 'Sale price',
    pats: [String.raw`SALE.*(PRICE|PRC|AMT|AMOUNT|VAL)`, String.raw`(PRICE|CONSID)`, String.raw`^SALE_?P`],
  },
  {
    role: 'yearBuilt',
    label: 'Year built',
    pats: [String.raw`(Y(EA)?R|ACT).*(BUILT|BLT|BLD)`, String.raw`CONST.*(Y(EA)?R|DATE)`, String.raw`BUILT`, String.raw`^STRUCT_?YEAR$`],
  },
  {
    role: 'sqft',
    label: 'Living area',
    pats: [
      String.raw`(LIV(ING)?|LVG|HEATED).*(AREA|AR$|SPACE|SQ|SF)`,
      String.raw`^SFLA$`,
      String.raw`${notLand}.*(SQ(UARE)?_?(FT|FEET|FOOT)|SQFT)`,
      String.raw`(BLDG?|BUILDING|FIN(ISHED)?|GROSS|^RES)_?(AREA|SF)`,
      String.raw`^RES_?(?!.*(LOT|LAND)).*AREA$`,
    ],
  },
  { role: 'subdivision', label: 'Subdivision', pats: [String.raw`SUB_?DIV`, String.raw`^SUB_?(D|NAME|NM)`, String.raw`PLAT_?NAME`] },
  { role: 'lot', label: 'Lot size', pats: [String.raw`(LOT|LAND|PARCEL)_?(SIZE|AREA|SQ|SF)`, String.raw`ACRE`] },
  {
    role: 'use',
    label: 'Use',
    pats: [
      String.raw`USE.*DES`,
      String.raw`^(TYPE_AND_USE|PUC|DOR_?UC)$`,
      String.raw`^(LAND|PROP(ERTY)?|PARCEL|BLDG)?_?USE(_?(CD|CODE|CLASS|TYPE))?$`,
      String.raw`(PROP(ERTY)?|PARCEL)_?(CLASS|TYPE)`,
    ],
  },
  {
    role: 'value',
    label: 'Value on the roll',
    pats: [
      String.raw`(TOT(AL)?|MARKET|MKT|FULL|JUST).*VAL`,
      String.raw`VAL.*(TOT(AL)?|MARKET|MKT|FULL)`,
      String.raw`^(APPR|ASS(E?SS)?D?).*VAL`,
      String.raw`^JV$`,
      String.raw`^(PAR|CNT_?ASSD)_?VAL(UE)?$`,
      String.raw`^(EMV|RMV)_?TOTAL$`,
    ],
  },
  { role: 'lat', label: 'Latitude', pats: [String.raw`^(.*_)?LAT(ITUDE)?$`] },
  { role: 'lon', label: 'Longitude', pats: [String.raw`^(.*_)?(LON|LNG|LONG|LONGITUDE)$`] },
  {
    role: 'parcel',
    label: 'Parcel number',
    pats: [
      String.raw`^(APN|PIN|PARCEL|TAX_?LOT|PARID|MAP_?TAX_?LOT|MAPLOT)$`,
      String.raw`^(APN|PIN|PARCEL|TAX_?LOT|ACCOUNT|ACCT|REID)_?(ID|NO|NUM|NUMBER)?`,
      String.raw`PARCEL_?(ID|NO|NUM|NUMBER)`,
      String.raw`^PAR_?NO$`,
      String.raw`^(GEO|PROP|LOC)_?ID$`,
    ],
  },
];
/** Without these a layer is no parcel roll. */
export const CTY_ROLE_NEEDED: readonly CountyRole[] = ['owner'];

/** The fields of a role: none, one, or a numbered run. */
export function _ctyFieldList(entry: RoleMap[CountyRole]): readonly string[] {
  return Array.isArray(entry) ? entry : entry ? [entry] : [];
}
/** Where one field is needed. */
export const fieldOf = (map: RoleMap, role: CountyRole): string => _ctyFieldList(map[role])[0] ?? '';

const pattern = (text: string): RegExp | undefined => {
  try {
    return new RegExp(text, 'i');
  } catch {
    return undefined;
  }
};

export function _ctyAutoMap(
  fields: readonly LayerField[],
  dateText: County['dateText'] = {},
  rules: readonly Rule[] = CTY_ROLES,
): { map: RoleMap; missing: CountyRole[] } {
  const map: RoleMap = {};
  const claimed = new Set<string>();
  const isDate = ({ name, type }: LayerField): boolean => type === 'esriFieldTypeDate' || Object.hasOwn(dateText, name);
  for (const { role, pats, parts = [], beside, many, date } of rules) {
    const free = fields.filter((field) => !claimed.has(field.name) && (!date || isDate(field))).map(({ name }) => name);
    const first = (text: string): string[] => {
      const tried = pattern(text);
      return tried ? free.filter((candidate) => tried.test(candidate)).slice(0, 1) : [];
    };
    const inParts = (): string[] => {
      const found = parts.map(({ pat }) => first(pat));
      return parts.every(({ optional }, at) => optional || found[at]!.length) ? found.flat() : [];
    };
    const [name] = pats.flatMap(first);
    const stem = name && many && /[1-9]$/.test(name) ? name.slice(0, -1).toLowerCase() : '';
    const run = stem
      ? free.filter((one) => one !== name && one.toLowerCase().startsWith(stem) && /^[2-5]$/.test(one.slice(stem.length)))
      : [];
    const taken = name ? [name, ...run] : inParts();
    if (!taken[0]) continue;
    taken.push(...free.filter((one) => beside?.test(one) && !taken.includes(one)).slice(0, 1));
    map[role] = taken.length > 1 ? taken : taken[0];
    for (const one of taken) claimed.add(one);
  }
  return { map, missing: CTY_ROLE_NEEDED.filter((role) => !map[role]) };
}

/** The fields of a home's address, and beside them the one that holds the number of its flat. */
export function addressFieldsOf({ address }: RoleMap): { street: readonly string[]; unit: string } {
  const fields = _ctyFieldList(address);
  const last = fields.at(-1) ?? '';
  return fields.length > 1 && unitField.test(last) ? { street: fields.slice(0, -1), unit: last } : { street: fields, unit: '' };
}

export const _ctyCan = (map: RoleMap = {}): { owner: boolean; sold: boolean } => ({
  owner: fieldOf(map, 'owner') !== '',
  sold: fieldOf(map, 'deedDate') !== '',
});
/** Whether the roll can tell homes from other parcels. */
export const canFilterHomes = (map: RoleMap = {}): boolean => ['yearBuilt', 'sqft', 'use'].some((role) => fieldOf(map, role as CountyRole));
