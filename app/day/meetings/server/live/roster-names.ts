import { _normPersonParts, _personNameStrip } from '#book/contacts/shared/person-name.ts';
import type { TextLine } from '../../shared/detected.ts';

export interface ReadName {
  name: string;
  /** The line marked the person as the user. */
  own: boolean;
}

const words = (text: string): Set<string> => new Set(text.trim().split(/\s+/));

/** What meeting apps write beside the people; in German its nouns begin as names do. */
const labels = words(`
  activity add admit all apps attendee attendees audio away background backgrounds bar blur bookmarks breakout calendar call calls
  camera caption captions channel chat chrome cisco close closed co-host companion connection control controls copilot copy details
  device devices direct docs drive effects emoji end everyone exit facetime file files filters focus full gallery general google guest
  guests hand hands help hide host huddle image immersive in info invite join joined large layout leave link live lobby lock lower
  manage maps me meet meeting meetings menu message messages mic microphone microsoft minimize mode more mute muted my new non-video
  notes now off on open options organizer other others panel participant participants pause people personal pin planner play poll polls
  present presenter presenters presenting progress raise raised react reactions record recording remove rename request room rooms screen
  search security self send sessions settings share shared sharing sheets show slack smart space spaces speaker speakers spotlight start
  status stop switch tab tabs take teams together tools transcript transcription translate turn unmute unpin video videos view viewer
  viewers volume waiting webex webinar whiteboard window workplace you your zoom
  aktionen alle andere ansicht anwesende audiogerät besprechung besprechungen besprechungsnotizen bildschirm eingeladene einladung
  einstellungen externe gast gäste geräte geteilter hand hintergrund hintergrundeffekte inhalt inhalte kamera mehr mikrofon neue
  notizen optionen organisator personen reaktionen referent referenten sprecher suche teilnehmer untertitel wartebereich warteraum
  weitere`);
/** Words of headings and sentences, which no person is called; "Can" and "An" are first names. */
const common = words(`
  a about after agenda and annual are as assistant at budget business by company conference confidential corp daily demo department
  discussion document every follow for from gmbh group has have inc ipad iphone is it its kickoff llc ltd macbook meeting monthly next
  no not notetaker of office on onboarding or our overview participants plan planning please presentation product project proposal
  quarterly question questions reminder report review roadmap sales schedule session slide slides standup sync team teams that the their
  this to today tomorrow training update updates was we webinar weekly welcome what when where who why with workshop yesterday you your`);
/** "Dana's MacBook Pro" and "Zoom AI" are in a meeting without being somebody. */
const thing = /['’]s$|^AI$/;
const particles = words('de del der van von da di la le du bin al el mac mc st st.');
/** "(Guest)", "(Host, me)", or the company of a guest. */
const tags = /\([^()]*\)/g;
const noName = /[\d@#$%^&*_=+[\]{}<>/\\]/;
const familyFirst = /^(\p{Lu}[\p{L}'’-]+),\s+(\p{Lu}[\p{L}'’-]+)$/u;
const capitalised = /^\p{Lu}[\p{L}'’-]*\.?$/u;

const single = (text: string): string => text.replace(/\s+/g, ' ').trim();
const lettersOf = (text: string): string => single(text.toLowerCase().replace(/[^\p{L}\p{M} ]/gu, ' '));

/** Outlook's invitations name "Vance, Robert". */
export function inOrder(name: string): string {
  const { first, last } = _normPersonParts(name, '');
  return `${first} ${last}`.trim();
}

/** By which names are compared; they are written in too many ways to be equal as they stand. */
export function canonicalName(name: string): string {
  return lettersOf(_personNameStrip(inOrder(name)));
}

function isName(text: string): boolean {
  const parts = text.split(' ');
  const lower = parts.map((part) => part.toLowerCase());
  return (
    parts.length >= 2 &&
    parts.length <= 4 &&
    parts.every((part, at) => capitalised.test(part) || particles.has(lower[at] ?? '')) &&
    parts.some((part) => /^\p{Lu}\p{Ll}/u.test(part)) &&
    parts.some((part) => part.length > 2) &&
    text !== text.toUpperCase() &&
    !lower.every((part) => labels.has(part)) &&
    !lower.some((part) => common.has(part.replace(/\.$/, ''))) &&
    !parts.some((part) => thing.test(part))
  );
}

/** The people's names among the lines of text in a meeting's window, each once. */
export function _rosterNamesFromLines(lines: readonly (TextLine | string)[], title: string): ReadName[] {
  const titleKey = lettersOf(title);
  const found = new Map<string, ReadName>();
  for (const line of lines) {
    const text = single(typeof line === 'string' ? line : (line.t ?? line.text ?? ''));
    if (!text || text.length > 48 || (typeof line === 'object' && typeof line.c === 'number' && line.c < 0.3)) continue;
    const own = /\((?:[^()]*, ?)?(?:you|me|sie|ich|vous|moi)\)/i.test(text) || (text.includes('(') && /\byou$/i.test(text));
    const pieces = text
      .replace(tags, ' ')
      .replace(/(?:…+|\.{2,})\s*$/, '')
      .split(/[•·|]/)
      .map(single);
    // "Ann Lee | Harlow Foods" names her company, too.
    const plain = pieces.find((piece) => piece.includes(' ')) ?? single(pieces.join(' '));
    if (noName.test(plain)) continue;
    const name = _personNameStrip(plain.replace(familyFirst, '$2 $1'));
    const key = name.toLowerCase();
    if (!isName(name) || found.has(key) || (titleKey && titleKey.includes(key))) continue;
    found.set(key, { name, own });
  }
  return [...found.values()];
}
