// Who or what a page on LinkedIn is about, read from its address, its title and its text.
import { capital } from '#core/shared/capital.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _NAME_SUFFIX_RE } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';

const site = 'https://www.linkedin.com';
const onSite = String.raw`(?<![\w-])linkedin\.com\/`;
const key = String.raw`([\p{L}\p{N}_%.-]+)`;
const profile = new RegExp(`${onSite}in/${key}`, 'iu');
const lead = new RegExp(`${onSite}sales/lead/${key}`, 'iu');
const companyPage = new RegExp(`${onSite}company/${key}`, 'iu');
const account = new RegExp(`${onSite}sales/(?:company|account)/${key}`, 'iu');

interface Place {
  /** The address without what tracks the visitor: the same for everybody who opens the page. */
  address: string;
  slug: string;
}

function placeIn(text: string, page: RegExp, path: string, end = ''): Place | undefined {
  // A sentence may end behind an address.
  const slug = page.exec(text)?.[1]?.replace(/\.+$/, '');
  return slug ? { slug, address: `${site}/${path}/${slug}${end}` } : undefined;
}

const profileIn = (text: string): Place | undefined => placeIn(text, profile, 'in', '/');
const personIn = (text: string): Place | undefined => profileIn(text) ?? placeIn(text, lead, 'sales/lead');
const companyIn = (text: string): Place | undefined =>
  placeIn(text, companyPage, 'company', '/') ?? placeIn(text, account, 'sales/company');

/** A person's own page, the same however its address was copied; empty for any other page. */
export const profileAddress = (address: string): string => personIn(address)?.address.toLowerCase() ?? '';
/** Whether an address is a person's own page. */
export const isProfile = (address: string): boolean => personIn(address) !== undefined;

export interface CapturedProfile {
  profileUrl: string;
  slug: string;
  /** Read from a pasted page, and guessed from the address. */
  name: string;
  nameGuess: string;
  headline: string;
  /** The text is little more than the address. */
  only: boolean;
  /** The text is the whole page. */
  pasted: boolean;
}

const degree = String.raw`\d(?:st|nd|rd|th)\b`;
const aboutPeople = /\b(?:contact info|connections|followers)\b/i;
const ofProfile = new RegExp(String.raw`\b(?:experience|about|education|mutual|${degree})`, 'i');
const personWord = /^\p{Lu}[\p{L}'’.-]+$/u;
/** Written small within a name: "Jane van der Berg". */
const particle = /^(?:al|bin|da|de|del|den|der|di|dos|du|la|le|ten|ter|van|von|zu)$/;
const menuWord = /\b(?:linkedin|contact|message|connect|follow|more|premium|experience|education|about|skills|activity)\b/i;
const noHeadline = new RegExp(String.raw`connections|contact info|followers|^[^\p{L}\d]*${degree}`, 'iu');
/** What stands above the person where the whole window was copied. */
const siteMenu = new RegExp(
  rawLines`
    ^(?:
      \d+|\d+ (?:new |notifications? ).*|skip to .*|home|my network|jobs|messaging|notifications|me|for business|learning|
      try premium.*|background image|view .*(?:profile|photo).*|.* (?:cover photo|profile picture)
    )$
  `,
  'i',
);
/** How near the person is to the user stands on a line of its own. */
const nearness = new RegExp(String.raw`^[^\p{L}\d]*${degree}\+?(?: degree connection)?$`, 'iu');

function nameOn(line: string): string {
  const name = _personNameStrip(line.split(/[·•|]/)[0] ?? '');
  const words = name.split(' ').filter((word) => !particle.test(word));
  const isName = words.length >= 2 && words.length <= 4 && words.every((word) => personWord.test(word));
  return isName && !menuWord.test(name) ? name : '';
}

/** The page says a name twice, and under it how the person is spoken of. */
const pronouns = /^\(?(?:she|he|they|ze|xe)\s?\/\s?\p{L}+(?:\s?\/\s?\p{L}+)?\)?(?:\s*[·•].*)?$/iu;

function readPage(page: string[]): Pick<CapturedProfile, 'name' | 'headline'> {
  const lines = page.filter((line) => !siteMenu.test(line) && !nearness.test(line));
  const at = lines.slice(0, 10).findIndex((line) => nameOn(line));
  const below = lines.slice(at + 1).find((line) => !pronouns.test(line) && nameOn(line) !== nameOn(lines[at] ?? '')) ?? '';
  if (at < 0) return { name: '', headline: '' };
  const headline = below.length > 160 || noHeadline.test(below) ? '' : below.replace(new RegExp(String.raw`[·•]\s?${degree}.*$`, 'i'), '');
  return { name: nameOn(lines[at]!), headline: headline.trim() };
}

function nameFrom(slug: string): string {
  let plain = slug;
  try {
    plain = decodeURIComponent(slug);
  } catch {
    // What can't be decoded is read as it stands.
  }
  const words = plain.split(/[-_.]/).filter((word) => /^\p{L}+$/u.test(word) && !_NAME_SUFFIX_RE.test(word));
  return words.length >= 2 && words.length <= 4 ? words.map((word) => capital(word.toLowerCase())).join(' ') : '';
}

/** The person whose profile was captured, as its address or as the whole page; null for any other text. */
export function _captureLinkedIn(text: string): CapturedProfile | null {
  const place = personIn(text);
  const lines = text.split(/\r?\n/).flatMap((line) => line.trim() || []);
  const pasted = lines.length >= 3 && aboutPeople.test(text) && ofProfile.test(text);
  const { name, headline } = pasted ? readPage(lines) : { name: '', headline: '' };
  if (!place && !name) return null;
  const besides = text.replace(/https?:\/\/\S*/gi, '').trim();
  return {
    profileUrl: place?.address ?? '',
    slug: place?.slug ?? '',
    name,
    nameGuess: nameFrom(profileIn(text)?.slug ?? ''),
    headline,
    only: place !== undefined && !pasted && besides.length < 80,
    pasted,
  };
}

const ownName = / ?[|–-] ?(?:linkedin|(?:linkedin )?sales navigator) ?$/i;
const betweenBlanks = / [|–-] /;

/** A tab's title without the count of unread messages and the site's name. */
function piecesOf(title: string): string[] {
  const plain = title
    .slice(0, 1000)
    .replace(/\s+/g, ' ')
    .replace(/^ ?\(\d+\+?\) ?/, '');
  return plain
    .replace(ownName, '')
    .split(betweenBlanks)
    .map((piece) => piece.trim());
}

export interface ClippedPerson {
  profileUrl: string;
  name: string;
  title: string;
}

/** Who a clipped profile is of. A description that names somebody else gives no title. */
export function _liClipIdentity(url: string, title: string, description = ''): ClippedPerson | null {
  const place = personIn(url);
  const [shown = '', ...job] = piecesOf(title);
  const name = _personNameStrip(shown);
  if (!place || !name.includes(' ')) return null;
  const [described = '', ...says] = piecesOf(description);
  const isSame = described.toLowerCase() === name.toLowerCase();
  const words = job.join(' – ') || (isSame ? says.join(' – ') : '');
  return { profileUrl: place.address, name, title: words.slice(0, 140) };
}

export interface ClippedCompany {
  companyUrl: string;
  name: string;
  about: string;
}

const tabWord = /\s?:\s?(?:home|posts|about|jobs|people|overview|life|insights|products|events|videos)$/i;
const withFollowers = /^([^|]*)\|\s?[\d,.]+\s?followers? on linkedin\.?\s?/i;

/** Which company a clipped page is of, and what the company says of itself. */
export function _liClipCoIdentity(url: string, title: string, description = ''): ClippedCompany | null {
  const place = companyIn(url);
  const text = description.trim();
  const [counted, described = ''] = withFollowers.exec(text) ?? [];
  const name = (piecesOf(title)[0] ?? '').replace(tabWord, '').trim() || described.trim();
  if (!place || !name) return null;
  const isNamed = text.toLowerCase().startsWith(name.toLowerCase());
  const about = counted !== undefined ? text.slice(counted.length) : isNamed ? text.slice(name.length).replace(/^[\s|.–-]+/, '') : '';
  return { companyUrl: place.address, name, about: about.trim().slice(0, 800) };
}

export interface CompanyFacts {
  industry?: string;
  employees?: string;
  hq?: string;
  website?: string;
}

const labels = new Map<string, keyof CompanyFacts>([
  ['industry', 'industry'],
  ['company size', 'employees'],
  ['headquarters', 'hq'],
  ['website', 'website'],
]);

const readers: { [Fact in keyof CompanyFacts]?: (value: string) => string } = {
  employees(value) {
    const count = /^\d[\d,.]*k?(?:\s?[-–]\s?\d[\d,.]*k?)?\+?/i.exec(value)?.[0].replace(/\s/g, '');
    return count ?? (/employee/i.test(value) ? value : '');
  },
  website(value) {
    if (/^https?:\/\//i.test(value)) return value;
    return /^[a-z\d.-]*\.[a-z]{2,}(?:\/|$)/i.test(value) ? `https://${value}` : '';
  },
};

/** What the About panel of a company's page tells: a label on a line, and its value on one of the next two. */
export function _liCoFacts(text: string): CompanyFacts {
  const lines = text.split(/\r?\n/).map((line) => line.trim());
  const factOn = (line: string): keyof CompanyFacts | undefined => labels.get(line.toLowerCase());
  const facts: CompanyFacts = {};
  for (const [at, line] of lines.entries()) {
    const fact = factOn(line);
    const value = lines.slice(at + 1, at + 3).find(Boolean) ?? '';
    if (!fact || facts[fact] || factOn(value)) continue;
    const read = (readers[fact]?.(value.slice(0, 200)) ?? value).slice(0, 200);
    if (read) facts[fact] = read;
  }
  return facts;
}

export type ClipKind = 'profile' | 'company_page' | 'article' | 'page';

export function _clipKind(url: string): ClipKind {
  if (personIn(url)) return 'profile';
  if (companyIn(url)) return 'company_page';
  const path = url.toLowerCase().replace(/^[a-z]+:\/\/[^/]*/, '');
  return /\/(?:news|press|blog|article)\//.test(path) ? 'article' : 'page';
}
