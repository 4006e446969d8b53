// Where an owner's post goes, as each county writes it.
import { stateCode } from '#insight/maps/shared/us-states.ts';
import { homeKey } from '#packs/homes/shared/address-key.ts';
import type { App } from '#core/server/app.ts';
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

const postBox =
  /^(?:P\.? ?O\.? ?(?:BOX|DRAWER)|POST OFFICE BOX|BOX|PMB|RR|HC|RURAL ROUTE|HIGHWAY CONTRACT|GENERAL DELIVERY|PSC \d+|UNIT \d+ BOX|ONE)\b/i;

/** Whether a line can take the post: a street with its number, or a box. */
export const _mlrDeliverable = (line: string): boolean =>
  postBox.test(line) || /^(?:[NSEW]\.? ?)?\d+(?:[NSEW]\d+|[A-Z])?(?:[-/]\d+)?\b\s*\S/i.test(line);

/** The same of "ASTORIA OR" below a street, where only the zip stands in a field of its own. */
function townLine(lines: readonly string[], state: string, zip: string): ReturnType<typeof _mlrTail> {
  const last = lines.at(-1)!;
  const tail = lines.length > 1 && !state && !_mlrDeliverable(last) ? _mlrTail(`${last} ${zip}`) : undefined;
  return tail && stateCode(tail.state) ? tail : undefined;
}

/** An owner's post as a carrier takes it, or why it is none; nothing is guessed. */
export function _mlrAddress(row: Attributes, plan: MailPlan): Post | NoPost {
  const read = (field: string): string => (field ? oneLine(row[field]) : '');
  let lines = plan.lines.map(read).filter((line) => line && !/^(?:USA|UNITED STATES)$/i.test(line));
  let [city, state, zip, zip4, careOf] = [
    read(plan.city),
    read(plan.state).toUpperCase(),
    zipText(row[plan.zip]),
    read(plan.zip4),
    read(plan.careOf),
  ];
  // Some write the state out, and some behind the town, also with the zip.
  const inTown = _mlrTail(city);
  if (inTown) {
    city = inTown.head.replace(/,$/, '');
    state ||= inTown.state;
    if (!/\d{5}/.test(zip)) [zip, zip4] = [inTown.zip, inTown.zip4];
  }
  state = stateCode(state) ?? state;
  const [, town = '', behind = ''] = /^(.+?)[\s,]+([A-Z]{2})$/i.exec(city) ?? [];
  if (town && (behind.toUpperCase() === state || (!state && behind === behind.toUpperCase() && stateCode(behind))))
    [city, state] = [town, behind.toUpperCase()];
  const country = read(plan.country).toUpperCase();
  if (country && !['US', 'USA', 'UNITED STATES'].includes(country)) return { ok: false, why: 'abroad' };

  const tail = lines.length && (!state || !/\d{5}/.test(zip)) ? (_mlrTail(lines.at(-1)!) ?? townLine(lines, state, zip)) : undefined;
  if (tail) {
    [state, zip, zip4] = [tail.state, tail.zip, zip4 || tail.zip4];
    if (lines.length > 1) {
      city ||= tail.head.replace(/,$/, '');
      lines = lines.slice(0, -1);
    } else {
      const head = tail.head.replace(/,$/, '');
      // Commas tell the town from its street, where nothing else does.
      if (!city) city = /^[^,]+,(?: *(?:#|APT|UNIT|STE)[^,]*,)? *([^,\d]+)$/i.exec(head)?.[1] ?? '';
      if (!city || !head.toUpperCase().endsWith(` ${city.toUpperCase()}`)) return incomplete;
      lines = [head.slice(0, -city.length).trim().replace(/,$/, '')];
    }
  }
  // The whole address may stand in the street's line as well.
  const again = lines.length === 1 && city ? _mlrTail(lines[0]!) : undefined;
  if (again && zip.startsWith(again.zip) && again.head.toUpperCase().endsWith(` ${city.toUpperCase()}`))
    lines = [again.head.slice(0, -city.length).replace(/[\s,]+$/, '')];
  const [, five, four] = /^(\d{5})(?:-?(\d{4})(?!\d))?/.exec(zip.replaceAll(' ', '')) ?? [];
  if (!Number(five) || !/^[A-Z]{2}$/.test(state)) return incomplete;
  const more = four ?? zip4.replace(/\D/g, '').slice(0, 4);
  // "UNIT 4" over the street belongs behind it.
  if (lines.length > 1 && /^(?:#|APT|UNIT|STE|SUITE)\b[^A-Z]*\w{1,5}$/i.test(lines[0]!) && _mlrDeliverable(lines[1]!))
    lines.push(lines.shift()!);
  if (!careOf && lines.length > 1 && !_mlrDeliverable(lines[0]!)) careOf = lines.shift()!;
  const [line1, ...rest] = lines;
  if (!line1 || !_mlrDeliverable(line1) || !city) return incomplete;
  return {
    ok: true,
    careOf: careOf.replace(/^(?:C\/?O|ATTN)\b:?\s*|^%\s*/i, ''),
    line1,
    line2: rest.join(' '),
    city,
    state,
    zip: five!,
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
