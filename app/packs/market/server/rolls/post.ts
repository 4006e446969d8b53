// Where an owner's post goes, as each county writes it.
import { stateCode } from '#insight/maps/shared/us-states.ts';
import { homeKey } from '#packs/homes/shared/address-key.ts';
import type { App } from '#core/server/app.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { County, CountyRole } from '../../shared/county.ts';
import { askJson, bare, type Attributes, type RestAnswer } from './layer.ts';
import { oneLine } from './owner-names.ts';
import { _ctyFieldList, fieldOf } from './roles.ts';
import { _ctyStreet, _ctyZip, zipText } from './rows.ts';

const namesForMs = 6 * 3_600_000;
const fieldNames = new WeakMap<App, Map<string, { at: number; names: string[] }>>();

/** The names of a layer's fields; none when they can't be read, which is not kept. */
export async function _mlrLayerFields(app: App, { url }: Pick<County, 'url'>): Promise<string[]> {
  if (!url) return [];
  const kept = fieldNames.get(app) ?? new Map<string, { at: number; names: string[] }>();
  fieldNames.set(app, kept);
  const known = kept.get(url);
  if (known && app.now() - known.at < namesForMs) return known.names;
  try {
    const { status, body } = await askJson<RestAnswer>(app, `${bare(url)}?f=json`, 30_000);
    const names = status >= 200 && status < 300 ? (body.fields ?? []).map(({ name }) => name).filter(Boolean) : [];
    if (names.length) kept.set(url, { at: app.now(), names });
    return names;
  } catch {
    return [];
  }
}

/** Which fields of a layer hold the post of its owners. */
export interface MailPlan extends Record<'city' | 'state' | 'zip' | 'zip4' | 'country' | 'careOf', string> {
  /** The street lines in their order. */
  lines: readonly string[];
  /** The roll has no address of the home, so what it has is the owner's. */
  ownerOnly: boolean;
}

export function _mlrPlan({ map }: Pick<County, 'map'>, names: readonly string[]): MailPlan {
  const pick = (...patterns: string[]): string => {
    for (const pattern of patterns) {
      const found = names.find((name) => new RegExp(`^(?:${pattern})$`, 'i').test(name));
      if (found) return found;
    }
    return '';
  };
  const ownerOnly = !_ctyFieldList(map.address).length;
  const ofHome = (role: CountyRole): string => (ownerOnly ? fieldOf(map, role) : '');
  // Rolls without fields of that name call them the owner's.
  const ofOwner = (what: string): string => pick(`(?:OWN(?:ER)?|TAX_?PAYER|PY|PO?STA?L)_?(?:ADDR(?:ESS)?_?)?(?:${what})`);
  // Where the home's own fields say so in their names, a plain "CITY" belongs to the owner's post.
  const plain = (role: 'city' | 'zip', what: string): string => {
    const found = pick(what);
    return found && fieldOf(map, role) && fieldOf(map, role) !== found ? found : '';
  };
  const lines = names.filter((name) => /^MAIL(?:ING)?_?ADDR(?:ESS)?_?\d$/i.test(name)).toSorted();
  return {
    lines: lines.length ? lines : _ctyFieldList(map.mail),
    city: pick('MAIL(?:ING)?_?CITY') || fieldOf(map, 'mailCity') || plain('city', 'CITY') || ofHome('city'),
    state:
      pick('M(?:AIL(?:ING)?)?_?(?:STATE?|ST)') ||
      ofOwner('STATE|ST') ||
      (ownerOnly || plain('city', 'CITY') ? pick('STATE(?:_?ABBR|_?CODE)?') : ''),
    zip: pick('M(?:AIL(?:ING)?)?_?ZIP(?:_?CODE)?') || ofOwner('ZIP(?:_?(?:CODE|CD|5))?') || plain('zip', 'ZIP(?:_?CODE)?') || ofHome('zip'),
    // The four digits behind the home's own zip are none of the owner's.
    zip4:
      pick(`${!ownerOnly && /^ZIP/i.test(fieldOf(map, 'zip')) ? 'MAIL(?:ING)?_?' : '(?:MAIL(?:ING)?_?)?'}ZIP_?(?:PLUS_?)?4`) ||
      ofOwner('ZIP_?(?:PLUS_?)?4'),
    country: pick('MAIL(?:ING)?_?(?:CNTRY|COUNTRY)'),
    careOf: pick('IN_?CARE_?OF', 'CARE_?OF', 'NAME_?CARE'),
    ownerOnly,
  };
}

/** The fields that a mailing reads of each row, each once. */
export function _mlrPlanFields({ map }: Pick<County, 'map'>, { lines, city, state, zip, zip4, country, careOf }: MailPlan): string[] {
  const roles: CountyRole[] = ['owner', 'mail', 'mailCity', 'address', 'city', 'zip', 'yearBuilt', 'sqft', 'parcel'];
  const ofRoles = roles.flatMap((role) => _ctyFieldList(map[role]));
  return [...new Set([...lines, city, state, zip, zip4, country, careOf, ...ofRoles])].filter(Boolean);
}

export interface Post extends Record<'careOf' | 'line1' | 'line2' | 'city' | 'state' | 'zip' | 'zip4', string> {
  ok: true;
}
export interface NoPost {
  ok: false;
  why: 'abroad' | 'incomplete';
}
const incomplete: NoPost = { ok: false, why: 'incomplete' };

/** The state and zip at the end of a line, with the text before them. */
function _mlrTail(line: string): Record<'state' | 'zip' | 'zip4' | 'head', string> | undefined {
  const [, head, state = '', zip = '', zip4 = ''] = /^(.*?)[\s,]+([A-Za-z]{2})[\s,]+(\d{5})(?:-?(\d{4}))?$/.exec(line) ?? [];
  return head === undefined ? undefined : { head: head.trim(), state: state.toUpperCase(), zip, zip4 };
}

const postBox = new RegExp(
  rawLines`
    ^(?:
      P\.? ?O\.? ?(?:BOX|DRAWER|B)|POST OFFICE BOX|BOX|PMB|RR|HC|RURAL ROUTE|HIGHWAY CONTRACT|GENERAL DELIVERY|
      (?:(?:STAR )?R(?:OU)?TE?\.?|PSC|CMR|UNIT)(?: \w+,?)? BOX|PSC \d+|ONE
    )\b
  `,
  'i',
);

/** Whether a line can take the post: a street with its number, or a box. */
export const _mlrDeliverable = (line: string): boolean =>
  postBox.test(line) || /^(?:[NSEW]\.? ?)?\d+(?:[NSEW]\d+|[A-Z])?(?:[-/]\d+)?\b\s*\S/i.test(line);

/** The same of "ASTORIA OR" below a street, where only the zip stands in a field of its own. */
function townLine(lines: readonly string[], state: string, zip: string): ReturnType<typeof _mlrTail> {
  const last = lines.at(-1)!;
  const tail = lines.length > 1 && !state && !_mlrDeliverable(last) ? _mlrTail(`${last} ${zip}`) : undefined;
  return tail && stateCode(tail.state) ? tail : undefined;
}

type Parts = Record<'careOf' | 'city' | 'state' | 'zip' | 'zip4', string> & { lines: string[] };

const withoutComma = (text: string): string => text.replace(/[\s,]+$/, '');
const endsIn = (line: string, town: string): boolean => line.toUpperCase().endsWith(` ${town.toUpperCase()}`);

/** Some write the state out, and some behind the town, also with the zip. */
function townApart(parts: Parts): Parts {
  const tail = _mlrTail(parts.city);
  const { head = parts.city, state: behindTown = '' } = tail ?? {};
  const written = parts.state || behindTown;
  const state = stateCode(written) ?? written;
  const post = tail && !/\d{5}/.test(parts.zip) ? { zip: tail.zip, zip4: tail.zip4 } : {};
  const city = tail ? withoutComma(head) : head;
  const [, town = '', behind = ''] = /^(.+?)[\s,]+([A-Z]{2})$/i.exec(city) ?? [];
  const isState = behind.toUpperCase() === state || (!state && behind === behind.toUpperCase() && stateCode(behind));
  return { ...parts, ...post, ...(town && isState ? { city: town, state: behind.toUpperCase() } : { city, state }) };
}

/** Where the fields lack the state or the zip, they may stand in the last line; null where that leaves the town unknown. */
function lastLineApart(parts: Parts): Parts | null {
  const { lines, city, state, zip, zip4 } = parts;
  const tail = lines.length && (!state || !/\d{5}/.test(zip)) ? (_mlrTail(lines.at(-1)!) ?? townLine(lines, state, zip)) : undefined;
  if (!tail) return parts;
  const [head, post] = [withoutComma(tail.head), { state: tail.state, zip: tail.zip, zip4: zip4 || tail.zip4 }];
  if (lines.length > 1) return { ...parts, ...post, city: city || head, lines: lines.slice(0, -1) };
  // Commas tell the town from its street, where nothing else does.
  const town = city || (/^[^,]+,(?: *(?:#|APT|UNIT|STE)[^,]*,)? *([^,\d]+)$/i.exec(head)?.[1] ?? '');
  return town && endsIn(head, town) ? { ...parts, ...post, city: town, lines: [withoutComma(head.slice(0, -town.length))] } : null;
}

/** The street's line without the whole address, which may stand there as well. */
function streetAlone({ lines, city, zip }: Parts): string[] {
  const again = lines.length === 1 && city ? _mlrTail(lines[0]!) : undefined;
  return again && zip.startsWith(again.zip) && endsIn(again.head, city) ? [withoutComma(again.head.slice(0, -city.length))] : lines;
}

/** "UNIT 4" over the street belongs behind it. */
function unitBehind(lines: string[]): string[] {
  const [first = '', second = '', ...rest] = lines;
  return /^(?:#|APT|UNIT|STE|SUITE)\b[^A-Z]*\w{1,5}$/i.test(first) && _mlrDeliverable(second) ? [second, ...rest, first] : lines;
}

/** An owner's post as a carrier takes it, or why it is none; nothing is guessed. */
export function _mlrAddress(row: Attributes, plan: MailPlan): Post | NoPost {
  const read = (field: string): string => (field ? oneLine(row[field]) : '');
  const country = read(plan.country).toUpperCase();
  if (country && !/^(?:U\.?S\.?(?:A\.?)?|UNITED STATES(?: OF AMERICA)?)$/.test(country)) return { ok: false, why: 'abroad' };
  const parts = lastLineApart(
    townApart({
      lines: plan.lines.map(read).filter((line) => line && !/^(?:USA|UNITED STATES)$/i.test(line)),
      city: read(plan.city),
      state: read(plan.state).toUpperCase(),
      zip: zipText(row[plan.zip]),
      zip4: read(plan.zip4),
      careOf: read(plan.careOf),
    }),
  );
  if (!parts) return incomplete;

  const { city, state, zip, zip4 } = parts;
  const [, five = '', four] = /^(\d{5})(?:-?(\d{4})(?!\d))?/.exec(zip.replaceAll(' ', '')) ?? [];
  const more = four ?? zip4.replace(/\D/g, '').slice(0, 4);
  const lines = unitBehind(streetAlone(parts));
  const isNamed = !parts.careOf && lines.length > 1 && !_mlrDeliverable(lines[0]!);
  const [line1 = '', ...rest] = isNamed ? lines.slice(1) : lines;
  if (!Number(five) || !/^[A-Z]{2}$/.test(state) || !_mlrDeliverable(line1) || !city) return incomplete;
  return {
    ok: true,
    careOf: (isNamed ? lines[0]! : parts.careOf).replace(/^(?:C\/?O|ATTN)\b:?\s*|^%\s*/i, ''),
    line1,
    line2: rest.join(' '),
    city,
    state,
    zip: five,
    zip4: more.length === 4 && Number(more) ? more : '',
  };
}

/** Whether an owner's post goes elsewhere than the home; undefined where the roll can't tell. */
export function livesElsewhere(
  post: Post | NoPost,
  home: { fullAddress: string; city: string; zip: string; state?: string },
): boolean | undefined {
  if (!home.fullAddress) return undefined;
  if (!post.ok) return post.why === 'abroad' ? true : undefined;
  const street = homeKey(_ctyStreet(home.fullAddress, home.city, home.zip, home.state));
  const isSame = [post.line1, `${post.line1} ${post.line2}`].some((line) => homeKey(line) === street);
  const zip = _ctyZip(home.zip);
  if (isSame && (!zip || zip === post.zip)) return false;
  // Who lives at home may still fetch their post from a box in town.
  return /\bBOX\b/i.test(post.line1) && zip === post.zip ? undefined : true;
}
