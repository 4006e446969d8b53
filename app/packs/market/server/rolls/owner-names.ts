// Owners as counties write them: in capitals, several in one value, tags behind them.
import { capital } from '#core/shared/capital.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { County } from '../../shared/county.ts';
import { _ctyTitle } from '../../shared/title-case.ts';

export const oneLine = (text: unknown): string => (text === null || text === undefined ? '' : String(text)).replace(/\s+/g, ' ').trim();

/** In a person's name only a number stays in capitals: "KIM SE JIN" is no south-east. */
const ofPerson = (given: string): string =>
  _ctyTitle(given).replace(/(?<!\p{L})\p{Lu}{2,}(?!\p{L})/gu, (word) =>
    /^(?:I{2,3}|IV)$/.test(word) ? word : capital(word.toLowerCase()),
  );

/** The first owner's name. */
export interface OwnerName {
  firstName: string;
  lastName: string;
  middle?: string;
  /** All owners, unchanged, so that a record can always show what the county wrote. */
  asCounty: string;
}

/** When a trust was made, and how much of the home somebody owns. */
const noName = /\s*(?:\b(?:U\/[AT]\/?D?|UTD|UAD|DTD|DATED)\b.*$|(?<![\w/])\d{1,3}\/\d{1,4}(?:\/\d{2,4})?\b)/gi;
const ownersIn = (owner: string): string[] => owner.replace(noName, '').split(/[/;]/);
/** Surnames of several words, as DE LA CRUZ and VAN DYKE, where a given name follows them. */
const longSurname =
  /^(?:DE(?: LA| LOS| LAS| EL)?|DEL|DELLA|DI|DA|DOS|LA|VAN(?: DER?| DEN)?|VON(?: DER)?|SAN|SANTA|ST|MC|MAC|O) \S+(?= \S)/i;

export function _ctyPerson({ nameOrder }: Partial<Pick<County, 'nameOrder'>>, owner: string): OwnerName {
  const first = oneLine(ownersIn(owner)[0]);
  const [, surname, given] = /^([^,]*[^,\s])\s*,\s*([^\s,].*)$/.exec(first) ?? [];
  if (surname && given) {
    const [firstName = '', ...middle] = given.split(' ');
    return { firstName: ofPerson(firstName), lastName: ofPerson(surname), middle: ofPerson(middle.join(' ')), asCounty: owner };
  }
  const words = first.split(' ').filter(Boolean);
  if (!words.length) return { firstName: '', lastName: '', asCounty: owner };
  if (nameOrder === 'last-first' && words.length > 1) {
    const lastName = longSurname.exec(first)?.[0] ?? words[0]!;
    // "DOE JR JOHN" is John.
    const [firstName = '', ...middle] = first
      .slice(lastName.length)
      .trim()
      .replace(/^(JR|SR|I{2,3}|IV)\.? (\S+)/i, '$2 $1')
      .split(' ');
    return { firstName: ofPerson(firstName), lastName: ofPerson(lastName), middle: ofPerson(middle.join(' ')), asCounty: owner };
  }
  const [firstName = '', ...others] = words;
  return { firstName: ofPerson(firstName), lastName: ofPerson(others.join(' ')), middle: '', asCounty: owner };
}

const CTY_PUBLIC_RE = new RegExp(
  rawLines`
    \b(?:
      (?:CITY|TOWN|VILLAGE|BOROUGH|COUNTY|STATE|ST|PORT|COMMONWEALTH) OF|UNITED STATES|U ?S ?A\b|SCHOOL DIST(?:RICT)?|
      (?:FIRE|WATER|PARK|SANITARY|IRRIGATION|FLOOD CONTROL|UTILITY|PORT) DIST(?:RICT)?|HOUSING AUTH(?:ORITY)?|DEPT|DEPARTMENT OF|
      COUNTY$|PUBLIC (?:WORKS|LIBRARY)|UNIVERSITY|MUNICIPAL(?:ITY)?|COMMISSION$|SECRETARY OF (?:HOUSING|HUD|VETERANS|AGRICULTURE)
    )\b
  `,
  'i',
);
const CTY_ENTITY_RE = new RegExp(
  rawLines`
    \b(?:
      L ?L ?C|L ?L ?P|P ?L ?L ?C|INC|INCORPORATED|CORP|CORPORATION|CO|COMPANY|LTD|LIMITED|LP|BANK|HOLDINGS?|PROPERTIES|
      INVESTMENTS?|PARTNERS(?:HIP)?|ENTERPRISES?|ASSOC(?:IATION|IATES|S)?|ASSN|HOA|HOMEOWNERS?|CONDOMINIUMS?|RAILROAD|RAILWAY|
      POWER (?:&|AND) LIGHT|FANNIE MAE|FREDDIE MAC|(?:ARCH)?DIOCESE|LODGE (?:NO|#)|(?<=\S \S+ )CHURCH$|HOMES|BUILDERS|DEVELOPMENT|
      REALTY|CHURCH OF|(?:BAPTIST|LUTHERAN|METHODIST|CATHOLIC|PRESBYTERIAN|COMMUNITY|CHRISTIAN|EPISCOPAL|BIBLE) CHURCH|
      MINISTR(?:Y|IES)|FOUNDATION|FUND|MORTGAGE|CLUB|CEMETERY|SOCIETY|LEAGUE|VENTURES?|CAPITAL|RENTALS?|MANAGEMENT|MUTUAL|
      INSURANCE|ELECTRIC|UTILIT(?:Y|IES)|HABITAT FOR|HOSPITAL|COOPERATIVE|ESTATES?|HEIRS|FARMS|RANCH(?:ES)?|ORCHARDS|VINEYARDS?|
      WINERY|APTS|APARTMENTS|MOTEL|STORAGE|RESTAURANT|CONSTRUCTION|SERVICES|GROUP|CHAMBER
    )\b\.?
  `,
  'i',
);

/** Hoa is a given name, too, where such a surname or a middle name stands beside it. */
const namedHoa = new RegExp(
  rawLines`
    ^(?=.*\bHOA\b)(?:
      .*\b(?:NGUYEN|TRAN|PHAM|HUYNH|HOANG|PHAN|VU|VO|DANG|BUI|NGO|DUONG|TRUONG|DINH|TRINH|LUONG|THI)\b|(?:LE|DO|HO|LY),? HOA\b|
      HOA (?:LE|DO|HO|LY)$
    )
  `,
  'i',
);

export type OwnerKind = 'public' | 'trust' | 'company' | 'person' | 'unknown';

const holdings = new RegExp(
  rawLines`
    \b(?:
      ET ?AL|ET ?UX|ET ?VIR|H ?& ?W|H/W|JTWROS|JT ?TEN|JTRS|T ?I ?C|TEN ?COM|CP|WROS|LIFE EST(?:ATE)?|L/E|TRS?|(?:CO[ -]?)?(?:TRUSTEES?|TTEES?)|CO-?TRS?|
      % ?INT
    )\b\.?
  `,
  'gi',
);

/** Takes off what counties write behind a name to say how somebody owns. */
export function _mlrStripTags(name: string): string {
  return oneLine(
    name
      .replace(noName, '')
      .replace(holdings, ' ')
      .replace(/\(.*?\)/g, ' ')
      .replace(/[\s,&-]+$/, ''),
  );
}

/** "DOE FAMILY TR" is a trust, and "DOE JANE TR" a trustee. */
const spellTrust = (owner: string): string =>
  oneLine(owner).replace(/\b((?:FAM(?:ILY)?|LIV(?:ING)?|(?:IR)?REV(?:OC(?:ABLE)?)?)\.?) TR\b\.?/gi, '$1 TRUST');

/** What some rolls write where they name nobody. */
const noOwner =
  /^(?:(?:unknown|current|confidential|unlisted)(?: owners?)?|owners? (?:unknown|of record)|not available|n\/a|withheld|none)$/i;
export function _mlrOwnerKind(owner: string): OwnerKind {
  const name = spellTrust(owner);
  if (!name || noOwner.test(name)) return 'unknown';
  if (CTY_PUBLIC_RE.test(name)) return 'public';
  if (/\bTRUST\b/i.test(name) && !/\b(?:LLC|INC|CORP|BANK|N\.?A)\b/i.test(name)) return 'trust';
  const first = _mlrStripTags(ownersIn(name)[0]!);
  return CTY_ENTITY_RE.test(namedHoa.test(first) ? first.replace(/\bHOA\b/i, '') : first) ? 'company' : 'person';
}

/** A roll is written surname first unless its county says otherwise. */
const surnameFirst = ({ nameOrder }: Pick<County, 'nameOrder'>): Pick<County, 'nameOrder'> => ({ nameOrder: nameOrder || 'last-first' });

/** A person as a card names them, with the second owner of the same surname. */
export function _mlrPersonName(county: Pick<County, 'nameOrder'>, owner: string): string {
  const parts = ownersIn(owner).map(_mlrStripTags).filter(Boolean);
  // "DOE JOHN & JANE" are two, as "DOE JOHN/JANE" are.
  const couple = surnameFirst(county).nameOrder === 'last-first' && /^(\S+,? .+?)(?: (?:&|AND) |\+)(.+)$/i.exec(parts[0] ?? '');
  const [first = '', second = ''] = couple ? couple.slice(1) : parts;
  const { firstName, lastName } = _ctyPerson(surnameFirst(county), first);
  if (!firstName && !lastName) return '';
  const [, other = ''] = /^([^\s,\d]{2,})(?: [^\s,])?$/.exec(second) ?? [];
  return oneLine(`${firstName}${other && ` & ${ofPerson(other)}`} ${lastName}`);
}

/** The first two lines of a card's address. */
export interface Addressee {
  kind: OwnerKind;
  name: string;
  company: string;
}

export function _mlrAddressee(county: Pick<County, 'nameOrder'>, owner: string, careOf: string): Addressee {
  const kind = _mlrOwnerKind(owner);
  const plain = _ctyTitle(_mlrStripTags(spellTrust(owner)));
  const inCare = careOf && `c/o ${_ctyTitle(careOf)}`;
  if (kind === 'person') return { kind, name: _mlrPersonName(county, owner) || _ctyTitle(owner), company: inCare };
  if (kind === 'company') return { kind, name: plain, company: inCare };
  if (kind !== 'trust') return { kind, name: '', company: '' };
  const trustee = _mlrOwnerKind(careOf) === 'person' ? _mlrPersonName(county, careOf) : '';
  return trustee ? { kind, name: trustee, company: plain } : { kind, name: plain, company: '' };
}

/** An owner as a record names them. */
export function ownerLabel(county: Pick<County, 'nameOrder'>, owner: string): string {
  return _mlrAddressee(county, owner, '').name || _ctyTitle(_mlrStripTags(owner));
}
