import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import type { TextLine } from '../../shared/detected.ts';

export interface ReadName {
  name: string;
  /** The line marked the person as the user. */
  own: boolean;
}

const words = (text: string): Set<string> => new Set(text.trim().split(/\s+/));

/** What meeting apps write beside the people. */
const labels = words(`
  activity add admit all apps attendee attendees audio away background backgrounds blur breakout calendar call calls camera captions channel
  chat close co-host control copilot copy details device devices effects end everyone facetime file files filters focus gallery general
  google guest guests hand hands help hide host huddle in info invite join joined large layout leave link live lobby lock lower manage
  me meet meeting meetings message messages mic microphone microsoft minimize mode more mute muted my notes now off on open options organizer
  other others panel participant participants people pin planner poll polls present presenter presenters presenting raise raised react
  reactions record recording remove screen rename request room rooms search security send settings share shared sharing show slack speaker speakers
  spotlight start stop status switch take teams together transcript transcription turn unmute unpin video videos view viewer viewers
  volume waiting webex webinar whiteboard window you your zoom`);
/** Words of headings and sentences, which no person is called; "Can" and "An" are first names. */
const common = words(`
  a about after agenda and annual are as at budget business by company conference confidential corp daily demo department discussion
  document every follow for from group gmbh has have inc is it its kickoff llc ltd meeting monthly next no not of office
  on onboarding or our overview participants plan planning please presentation product project proposal quarterly question questions
  reminder report review roadmap sales schedule session slide slides standup sync team teams that the their this to today tomorrow training
  update updates was we webinar weekly welcome what when where who why with workshop yesterday you your`);
const particles = words('de del der van von da di la le du bin al el mac mc st st.');
/** "(Guest)", "(Host, me)", or the company of a guest. */
const tags = /\([^()]*\)/g;
const noName = /[\d@#$%^&*_=+[\]{}<>/\\]/;
const familyFirst = /^(\p{Lu}[\p{L}'’-]+),\s+(\p{Lu}[\p{L}'’-]+)$/u;
const capitalised = /^\p{Lu}[\p{L}'’-]*\.?$/u;

const single = (text: string): string => text.replace(/\s+/g, ' ').trim();
const lettersOf = (text: string): string => single(text.toLowerCase().replace(/[^\p{L}\p{M} ]/gu, ' '));

/** By which names are compared; they are written in too many ways to be equal as they stand. */
export function canonicalName(name: string): string {
  return lettersOf(_personNameStrip(name));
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
    !lower.some((part) => common.has(part.replace(/\.$/, '')))
  );
}

/** The people's names among the lines of text in a meeting's window, each once. */
export function _rosterNamesFromLines(lines: readonly (TextLine | string)[], title: string): ReadName[] {
  const titleKey = lettersOf(title);
  const found = new Map<string, ReadName>();
  for (const line of lines) {
    const text = single(typeof line === 'string' ? line : (line.t ?? line.text ?? ''));
    if (!text || text.length > 48 || (typeof line === 'object' && typeof line.c === 'number' && line.c < 0.3)) continue;
    const own = /\((?:[^()]*, ?)?(?:you|me)\)/i.test(text) || (text.includes('(') && /\byou$/i.test(text));
    const plain = single(
      text
        .replace(tags, ' ')
        .replace(/(?:…+|\.{2,})\s*$/, '')
        .replace(/[•·|]/g, ' '),
    );
    if (noName.test(plain)) continue;
    const name = _personNameStrip(plain.replace(familyFirst, '$2 $1'));
    const key = name.toLowerCase();
    if (!isName(name) || found.has(key) || (titleKey && titleKey.includes(key))) continue;
    found.set(key, { name, own });
  }
  return [...found.values()];
}
