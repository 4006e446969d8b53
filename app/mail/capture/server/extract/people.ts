import { _emailHeaderAddrs, everyAddress, nameFromAddress, type HeaderAddress } from '#core/shared/header-addresses.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { beginsAs, spellingsOf } from '#book/companies/shared/named-by-site.ts';
import { beforeCredentials } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { foreignRoles, headerKeyOf } from '#mail/mailbox/shared/reading/languages.ts';
import { _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { CapturedContact } from '../../shared/capture.ts';
import { anyPhoneIn, firmUnder, greeting, mobileWords, unlabelled } from '../../shared/person-in-text.ts';

const englishJobs =
  `chief|c[efimot]o|president|vp|director|manager|head of|lead(?! (?:from|via|form|source)\\b)|engineer|consultant|partner|founder|owner|buyer|sales|
  purchasing|procurement|analyst|officer|assistant|coordinator|specialist|representative|executive|supervisor|attorney|professor|editor|agent|
  broker|realtor|architect|developer|designer|secretary|treasurer`.replace(/\s*\n\s*/g, '');
const jobWords = new RegExp(`(?<!\\p{L})(?:${englishJobs}|${foreignRoles})(?!\\p{L})`, 'iu');
const person = /^\p{Lu}[\p{L}'’.-]*(?: (?:\p{Lu}[\p{L}'’.-]*|v[ao]n|de[lnrs]?|d[aiu]|dos|della|la|le|te[nr]|zu[mr]?|bin|al)){1,4}$/u;
/** "山田 太郎", but no department and no post. */
const eastern =
  /^(?!.*(?:会社|[部課室係長]$))[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]{1,4}[ \u3000][\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]{1,4}$/u;
const linkedIn = /(?:https?:\/\/)?(?:[\w-]+\.)?linkedin\.com\/in\/[\w%-]+/i;

/** What strokes and dots keep apart on one line: "Harlow GmbH | Am Hafen 12 | 27472 Cuxhaven". */
export const betweenStrokes = (line: string): string[] => line.split(/\s*[|·•]\s+/);

/** A firm's name ends in its legal form. */
export function isFirm(line: string): boolean {
  const canon = _coNameCanon(line);
  return (
    line.length <= 60 &&
    !/^["“„]/.test(line) &&
    canon !== '' &&
    canon.split(' ').length < comparable(line.replace(/[.,]/g, ' ')).split(' ').length &&
    !/[!?:]/.test(line) &&
    // Denver, CO is a place.
    !/,\s?CO$/.test(line)
  );
}

/** "Subject: New buyer" and "Attendees: Ann Lee (VP), Ben Orr" are nobody's post. */
const isJob = (line: string): boolean => line.length <= 80 && jobWords.test(line) && !/\S@|[!?]|^[\p{L} ]{2,20}:/u.test(line);
/** What a page's menu leads to, and who wrote an article. */
const ofMenu = /\b(?:home|about|services|products|contact|login|support|privacy|careers)\b|^by /i;
export const isPerson = (line: string): boolean =>
  !ofMenu.test(line) &&
  !greeting.test(line) &&
  (person.test(line) || eastern.test(line)) &&
  !isJob(line) &&
  !isFirm(line) &&
  !_CAP_SIGNOFF_RE.test(line);

/** "Buyer, Harlow Marine", "Buyer at Harlow Marine", "Buyer | Harlow Marine" and "Harlow Marine Ltd | Purchasing" name both. */
function jobAndFirm(line: string): { jobTitle: string; company: string } {
  const [, job = line, firm = ''] = /^(.+?)(?:\s+(?:at|@)\s+|\s*[|–—·]\s*|,\s+)(.+)$/.exec(line) ?? [];
  // A profile's line goes on behind the firm: "VP Operations at Harlow Marine | Speaker".
  const [company = ''] = firm.split(/\s+[|·•]\s+/);
  if (company && isFirm(job)) return { jobTitle: company, company: job };
  return jobWords.test(company) || !jobWords.test(job) ? { jobTitle: line, company: '' } : { jobTitle: job, company };
}

/** "Ann Lee, Buyer at Harlow Marine" and "Ann Lee (Buyer)" on one line are a name and a job. */
function namedFirst(line: string): string[] {
  const [, name = '', job = ''] = /^(.+?) \(([^()]+)\)$/.exec(line) ?? /^(.+?)\s*[,|–—·-]\s+(.+)$/.exec(line) ?? [];
  return isPerson(name) && isJob(job) ? [name, job] : [line];
}

/** "Ann Lee, MBA" and "Ann (Annie) Lee" are a person, too. */
function bareName(line: string): string {
  const hasMore = beforeCredentials(line) !== line || /^\S+ \([^()]*\) \S|\p{Extended_Pictographic}/u.test(line);
  const name = hasMore ? _personNameStrip(line) : line;
  return isPerson(name) ? name : line;
}

/** Whether a text such as an address ends with a name. */
export const endsAs = (text: string, name: string): boolean =>
  spellingsOf(name).some((one) => one.length > 2 && spellingsOf(text)[0]!.endsWith(one));

/** Whether every part of an address begins a word of a name, as in "emma.th" for Emma Thompson. */
export function isShortFor(local: string, name: string): boolean {
  const words = name.split(/[\s-]/).flatMap(spellingsOf);
  const parts = local.toLowerCase().split(/[._-]/);
  return parts.some((part) => part.length > 2) && parts.every((part) => part && words.some((word) => word.startsWith(part)));
}

/** Whether an address is made of one of the words of a name. */
function isMadeOf(email: string, name: string): boolean {
  const local = email.split('@', 1)[0]!.toLowerCase();
  const parts = local.split(/[._-]/);
  return name
    .split(' ')
    .flatMap(spellingsOf)
    .some((word) => (word.length > 2 && local.includes(word)) || parts.includes(word));
}

export function workDomain(email = ''): string {
  const domain = email.slice(email.indexOf('@') + 1);
  return email && !isFreeMail(domain) ? _domainBrand(domain).dom : '';
}

/** "Harlow Marine" over an address at harlowmarine.com is the firm. */
function isNamedLike(line: string, domain: string): boolean {
  return domain !== '' && comparable(line).replace(/[^\p{L}\p{N}]/gu, '') === domain.slice(0, domain.indexOf('.')).replaceAll('-', '');
}

const inCapitals = /^(?:(?:\p{Lu}[\p{L}'’-]*|&|of|and|the|und|de|et) ?){1,6}$/u;
/** "Tarn Ice Works" among the lines of somebody at tarnice.com. */
export function isNamedAfter(line: string, ...domains: readonly string[]): boolean {
  return inCapitals.test(line) && beginsAs(line, ...domains);
}

/**
 * Where no address tells the firm, as in letters and in mail from Gmail, "Coastal Realty" stands below the post. Without any
 * address it ends the signature: in a list, the next person follows.
 */
function firmBelow(job: string, lines: readonly string[], endsThere: boolean): string {
  const [next = '', ...others] = job ? lines.slice(lines.indexOf(job) + 1) : [];
  return next.includes(' ') && inCapitals.test(next) && !ofMenu.test(next) && !(endsThere && others.length) ? next : '';
}

const label = /^\s*(?:e-?mail|from|to|cc|m|e)\s*:\s*/i;
const unheaded = (line: string): string => (headerKeyOf(line) ? line.replace(/^[^:：]*[:：][\s*]*/, '') : line.replace(label, ''));

/** Whom a sentence names before an address: "Could you add Ann Lee <ann@lee.example>?" */
function nameBefore(line: string, email: string): string {
  const before = line.slice(0, Math.max(0, line.toLowerCase().indexOf(email)));
  const [, run = ''] = /((?:\p{Lu}[\p{L}'’.-]*\s){1,3}\p{Lu}[\p{L}'’-]+)(?:\s?[(<[:]|\s(?:at|on|via|unter)\s)\s?$/u.exec(before) ?? [];
  const words = run.split(/\s/);
  // The sentence may begin with a capital of its own: "Meet Ann Lee".
  const from = words.findIndex((word) => isMadeOf(email, word));
  const name = words.slice(Math.max(0, Math.min(from, words.length - 2))).join(' ');
  return from >= 0 && isPerson(name) ? name : '';
}

/** No people: "Head Office 503-555-0142". */
const desk =
  /\b(?:office|service|support|sales|line|desk|free|help|phone|tel|number|centre|center|hours|us|reception|emergency|info|team|staff|directory)\b/i;

/** Whom a text names somewhere, and then gives only their address: "My name is Ann Lee … write to ann@lee.example". */
export function nameElsewhere(text: string, email: string): string {
  const runs = text.match(/(?<=\p{Ll} )\p{Lu}[\p{L}'’-]+(?: \p{Lu}[\p{L}'’-]+)+/gu) ?? [];
  const names = runs.map((run) => {
    const words = run.split(' ');
    const at = words.findIndex((word) => isMadeOf(email, word));
    const from = Math.max(0, Math.min(at, words.length - 2));
    return at < 0 ? '' : words.slice(from, from + 2).join(' ');
  });
  const domain = workDomain(email);
  return names.find((name) => isPerson(name) && !desk.test(name) && !isNamedAfter(name, domain)) ?? '';
}

const addressesIn = (line: string): HeaderAddress[] =>
  _emailHeaderAddrs(unheaded(line)).map(({ email, name }) => ({ email, name: isPerson(name) ? name : nameBefore(line, email) || name }));

/** "Ann Lee (ann@lee.example) and Ben Orr (ben@orr.example)" are two people, though no comma stands between them. */
function onePerAddress(line: string): string[] {
  const ends = [...line.matchAll(everyAddress)].map(({ 0: address, index }) => index + address.length);
  if (ends.length <= addressesIn(line).length) return [line];
  const parts = ends.map((end, at) => line.slice(ends[at - 1] ?? 0, end));
  return parts.map((part) => part.replace(/^[\s,;)>\]]+(?:(?:and|und|et|y|&)\s+)?/, ''));
}

/** "Ann Lee, Buyer, ann@lee.example" has a cell for each; an address with its name, as mail headers have them, is one. */
function cellsOf(line: string): string[] {
  const cells = line.split(/\t|\s*[;|·,]\s+|\s+[–—-]\s+/).map((cell) => cell.trim());
  return line.includes('@') && !/[<"]/.test(line) && cells.some(isPerson) ? cells.filter(Boolean) : [line];
}

/** The lines of each person in a list: those up to an address, and what follows it before the next name. */
function cardsIn(lines: readonly string[]): string[][] {
  const cards: string[][] = [[]];
  let isWhole = false;
  for (const line of lines) {
    const hasAddress = addressesIn(line).length > 0;
    const isNext: boolean = isWhole && (hasAddress || isPerson(line));
    if (isNext) cards.push([]);
    isWhole = hasAddress || (isWhole && !isNext);
    cards.at(-1)!.push(line);
  }
  return cards;
}

/** A list whose names stand over their addresses, or beside them; where an address comes first, nobody can tell whose it is. */
function peopleOf(given: readonly string[]): CapturedContact[] {
  const rows = given.flatMap(onePerAddress).map(cellsOf);
  const isTable = rows.every((row) => row.length > 1 && row.filter((cell) => addressesIn(cell).length).length === 1);
  const cards = isTable ? rows : cardsIn(rows.flat());
  const isPlain = !cards[0]!.some((line) => isPerson(line) || addressesIn(line).some(({ name }) => isPerson(name)));
  return cards.flatMap((card) =>
    isPlain || card.flatMap(addressesIn).length > 1 ? card.flatMap(addressesIn).map(personAt) : peopleIn(card),
  );
}

/** The website that a line consists of: "www.harlow.example", "W: harlow.example". */
export function siteOn(line: string): string {
  const [, site = ''] =
    /^(?:(?:w|web(?:site)?|internet|url)\s*:\s*)?((?:https?:\/\/)?[\p{L}\d-]+(?:\.[\p{L}\d-]+)*\.\p{L}{2,}(?:\/\S*)?)$/iu.exec(line) ?? [];
  return site;
}

/** A firm of a list: "1. Acme Plumbing – acmeplumbing.com – Boulder, CO". */
export function listedOn(line: string): { name: string; domain: string } | undefined {
  const [name = '', ...cells] = line
    .replace(/^\s*(?:\d+[.)]|[-•*])\s*/, '')
    .split(/\t|\s*[|;·•]\s*|\s+[–—-]\s+|,\s+|:\s+|\s*[()]\s*/)
    .map((cell) => cell.trim());
  // A person's line names their post or address, too.
  const isPersons = cells.some((cell) => isJob(cell) || cell.includes('@'));
  const domain = isPersons ? '' : cells.map((cell) => domOf(siteOn(cell))).find(Boolean);
  return domain && /^(?:(?:\p{Lu}[\p{L}'’.&-]*|\d+|&|of|and|the|und|de|et) ?){1,6}$/u.test(name) ? { name, domain } : undefined;
}

/**
 * The people of a list such as "Ann Lee - 503-555-0142", whose numbers may also stand below their names and addresses. Their
 * firm follows them: "Ann Lee, Harlow Marine, 503-555-0142".
 */
export function calledBy(lines: readonly string[]): CapturedContact[] {
  let above: string[] = [];
  return lines.flatMap((line) => {
    const phone = anyPhoneIn(line);
    if (!phone) {
      if (isPerson(bareName(line))) above.push(line);
      return [];
    }
    const [beside = '', after = ''] = line.split(phone);
    const isBelow = /^\W*(?:\p{L}{1,6}\W*)?$/u.test(beside);
    const called = isBelow
      ? above
      : beside.replace(/[\s:,;|–—-]+(?:(?:m|c|t|p|tel|cell|mobile?|phone)[\s.:]*)?$/i, '').split(/\s*[,;|]\s+|\s+[–—-]\s+/);
    above = [];
    const names = called.map(bareName).filter((name) => isPerson(name) && !desk.test(name));
    const isAll = names.length > 0 && (isBelow || names.length === called.length);
    const [name = '', company] = names.length > 2 ? names.slice(-1) : names;
    return isAll && !after.trim() ? [{ name, phone, ...(company && { company }) }] : [];
  });
}

function personAt({ email, name }: HeaderAddress): CapturedContact {
  return { email, name: name && isPerson(name) ? name : nameFromAddress(email) || email };
}

export const ofMobile: RegExp = new RegExp(String.raw`(?<!\p{L})(?:m|c|${mobileWords})[ .:]*(?=[+(\d])[\d ()+./-]+`, 'giu');

/** The number at the desk and the mobile; one alone is the phone. */
export function numbersIn(text: string): Pick<CapturedContact, 'phone' | 'mobile'> {
  const [desk, mobile] = [anyPhoneIn(text.replace(ofMobile, ' ')), anyPhoneIn(text.match(ofMobile)?.join('\n') ?? '')];
  return { phone: desk || mobile, mobile: desk && mobile };
}

/** The name in a signature: the one that its address is made of, or else one that isn't the firm's. */
function nameAmong(lines: readonly string[], address: HeaderAddress | undefined): string {
  if (address && isPerson(address.name)) return address.name;
  const domain = workDomain(address?.email);
  const whole = lines.filter(isPerson);
  // "Ann Lee | +47 22 33 44 55 | ann@lee.example" has all on one line.
  const names = whole.length ? whole : lines.flatMap((line) => line.split(/\s*\|\s*|\s+[·–—-]\s+/)).filter(isPerson);
  return (
    names.find((name) => address && isMadeOf(address.email, name)) ??
    // A firm's name often stands over that of its person, and reads like one.
    names.find((line) => !isNamedLike(line, domain)) ??
    names[0] ??
    ''
  );
}

/** The lines of each person in a list that gives no addresses, but a post below each name. */
function postsIn(lines: readonly string[]): string[][] {
  const starts = lines.flatMap((line, at) => (isPerson(bareName(line)) && isJob(lines[at + 1] ?? '') ? at : []));
  return starts.map((from, at) => lines.slice(from, starts[at + 1]));
}

/** The people of a block of lines: a list, or the signature of one person. */
export function peopleIn(given: readonly string[]): CapturedContact[] {
  const { length } = given.flatMap(onePerAddress).flatMap(addressesIn);
  if (length > 1) return peopleOf(given);
  const posts = length ? [] : postsIn(given);
  if (posts.length > 1) return posts.flatMap(peopleIn);
  const lines = given.map(unlabelled).flatMap(cellsOf).flatMap(namedFirst).map(bareName);
  const [address] = lines.flatMap(addressesIn);
  const domain = workDomain(address?.email);
  const named = nameAmong(lines, address);
  const job = lines.find((line) => line !== named && isJob(line)) ?? '';
  const others = lines.filter((line) => line !== named && line !== job);
  const firm =
    lines.map(firmUnder).find(Boolean) ??
    others.flatMap(betweenStrokes).find(isFirm) ??
    others.find((line) => isNamedLike(line, domain) || isNamedAfter(line, domain)) ??
    (domain ? '' : firmBelow(job, lines, !address));
  if (!address && !(named && (job || firm))) return [];
  const { jobTitle, company } = jobAndFirm(job);
  // On a page, the firm's number may stand above the line that has all of a person's.
  const line = given.find((one) => addressesIn(one).length) ?? '';
  const found = {
    name: named || nameFromAddress(address?.email ?? '') || (address?.email ?? ''),
    email: address?.email ?? '',
    ...numbersIn(anyPhoneIn(line) ? line : given.join('\n')),
    jobTitle,
    company: firm || company,
    linkedIn: linkedIn.exec(lines.join('\n'))?.[0] ?? '',
  };
  return [{ ...onlyFilled(found), name: found.name }];
}
