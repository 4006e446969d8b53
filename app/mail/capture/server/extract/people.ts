/** The people of a block of lines: the signature of one, or a list of several. */
import { _emailHeaderAddrs, everyAddress, nameFromAddress, type HeaderAddress } from '#core/shared/header-addresses.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { headerKeyOf } from '#mail/mailbox/shared/reading/languages.ts';
import type { CapturedContact } from '../../shared/capture.ts';
import { bareName, betweenStrokes, isFirm, isJob, isPerson, jobAndFirm, namedFirst, ofMenu } from './lines.ts';
import { inCapitals, isMadeOf, isNamedAfter, isNamedLike, workDomain } from './whose-address.ts';
import { anyPhoneIn, firmUnder, mobileWords, unlabelled } from '../../shared/person-in-text.ts';

const linkedIn = /(?:https?:\/\/)?(?:[\w-]+\.)?linkedin\.com\/in\/[\w%-]+/i;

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

/** The firm in a signature: as it says, else by its legal form, or by the domain of the address. */
function firmAmong(lines: readonly string[], named: string, job: string, email: string): string {
  const domain = workDomain(email);
  const others = lines.filter((line) => line !== named && line !== job);
  return (
    lines.map(firmUnder).find(Boolean) ??
    others.flatMap(betweenStrokes).find(isFirm) ??
    others.find((line) => isNamedLike(line, domain) || isNamedAfter(line, domain)) ??
    (domain ? '' : firmBelow(job, lines, !email))
  );
}

/** Whose signature it is; nobody's where it has no address, and a name alone. */
function signerOf(given: readonly string[]): CapturedContact | undefined {
  const lines = given.map(unlabelled).flatMap(cellsOf).flatMap(namedFirst).map(bareName);
  const [address] = lines.flatMap(addressesIn);
  const email = address?.email ?? '';
  const named = nameAmong(lines, address);
  const job = lines.find((line) => line !== named && isJob(line)) ?? '';
  const firm = firmAmong(lines, named, job, email);
  if (!email && !(named && (job || firm))) return undefined;
  const { jobTitle, company } = jobAndFirm(job);
  // On a page, the firm's number may stand above the line that has all of a person's.
  const line = given.find((one) => addressesIn(one).length) ?? '';
  const found = {
    email,
    ...numbersIn(anyPhoneIn(line) ? line : given.join('\n')),
    jobTitle,
    company: firm || company,
    linkedIn: linkedIn.exec(lines.join('\n'))?.[0],
  };
  return { ...onlyFilled(found), name: named || nameFromAddress(email) || email };
}

export function peopleIn(lines: readonly string[]): CapturedContact[] {
  const addresses = lines.flatMap(onePerAddress).flatMap(addressesIn);
  if (addresses.length > 1) return peopleOf(lines);
  const posts = addresses.length ? [] : postsIn(lines);
  if (posts.length > 1) return posts.flatMap(peopleIn);
  const signer = signerOf(lines);
  return signer ? [signer] : [];
}
