import { capital } from '#core/shared/capital.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { spelledOut } from './sentence-end.ts';

/** Something that a note says is to be done. */
export interface NextStep {
  subject: string;
  activityType: 'call' | 'online_meeting';
  /** Among the user's own team. */
  internal: boolean;
}

const followUp = 'follow[- ]?up';
const arrange = '(?:set ?up|schedule|book|arrange)';

const amongUs = / internal (?:call|meeting|sync|review|discussion|stand-?up|debrief) /;
const withPartner = / (?:call|meeting|sync|sit-?down) with (?:(?:the|our|a) )?partner | partner (?:call|sync|meeting) /;
const withName = new RegExp(` ${followUp} with ((?:[\\p{L}\\p{N}@][\\p{L}\\p{N}.'@-]* ){1,3})`, 'u');
const again = new RegExp(` (?:${followUp}|next steps?|circle back|touch base|check in|reconnect) `);
const toMeet = new RegExp(
  ` ${arrange} (?:an? |the )?(?:meeting|mtg|demo|kick-?off) | need (?:(?:to|a) )?${arrange} (?:an? )?(?:meeting|mtg|demo) `,
);

/** Words that tell when or about what, and are no part of a name. */
const noName: ReadonlySet<string> = new Set(
  `next tomorrow today about on regarding re to by this and so then later soon asap before after when once week weeks month months monday tuesday
  wednesday thursday friday saturday sunday mon tue tues wed thu thurs fri sat eod eow`.split(/\s+/),
);

/** What stands behind one of these is about the name, and no part of it. */
const behindName: ReadonlySet<string> = new Set(
  `about on regarding re for if unless at before after when once in to until till within via because as who is early late mid january february march april
  june july august september october november december`.split(/\s+/),
);

/** Whoever is meant by one of these is told by the rest of the note. */
const pronouns: ReadonlySet<string> = new Set('her him them it you us me both everyone everybody'.split(' '));

const particle = '(?:and|al|bin|da|de|del|den|der|di|dos|du|la|le|ter|van|von)';
/** A name that is written large ends where the small words begin: "Dana tomorrow morning", but "Dr. Smith's office". */
const endOfName = new RegExp(
  rawLines`
    (?<=
      [Ff]ollow[ -]?[Uu]p [Ww]ith @?\p{Lu}(?:[^\s.,;:]|\.(?=\s\p{Lu}))*
      (?: (?:${particle} ){0,2}@?\p{Lu}\S*)*
    )
    (?<!['’]s) (?=[\p{Ll}\d])(?!${particle} )
  `,
  'u',
);

function nameOf(given: string[]): string {
  const end = given.findIndex((word, at) => at > 0 && behindName.has(word));
  const words = end < 0 ? given : given.slice(0, end);
  while (words.length > 1 && noName.has(words.at(-1)!)) words.pop();
  return words
    .join(' ')
    .replace(/(?<=^|[ .'@-])\p{L}/gu, capital)
    .replace(/'S\b/g, "'s")
    .replace(/(?<=^| )@/g, '');
}

/** What a note says is to be done next, each once. */
export function _detectNextSteps(text: string): NextStep[] {
  const said = ` ${spelledOut(text)
    .replace(endOfName, ' . ')
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[:/]|\)/g, ' ')
    .replaceAll('(', ' . ')
    .replace(/ (?=end of )/g, ' . ')
    // No name and no phrase goes on behind the end of a clause.
    .replace(/[,;!?\n]|(?<!\b(?:dr|mrs?|ms|prof|st|[a-z]))\.(?=\s|$)/g, ' . ')
    .replace(/\s+/g, ' ')
    .trim()} `;
  const steps: NextStep[] = [];
  const call = (subject: string, internal = false): unknown => steps.push({ subject, activityType: 'call', internal });
  if (amongUs.test(said)) call('Schedule internal call', true);
  if (withPartner.test(said)) call('Schedule call with partner');
  // What follows "in" tells when.
  const named = withName.exec(said.replaceAll(' in ', ' . '))?.[1]?.trim().split(' ');
  const name = named ? nameOf(named) : '';
  if (name && !pronouns.has(name.toLowerCase())) call(`Follow up with ${name}`);
  else if (again.test(said)) call('Schedule follow-up');
  if (toMeet.test(said)) steps.push({ subject: 'Set up meeting', activityType: 'online_meeting', internal: false });
  return steps;
}
