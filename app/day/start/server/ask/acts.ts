/** Requests for something to be done: "make a list", "prep my next meeting". */
import { rawLines } from '#core/shared/raw-lines.ts';
import { asTyped, plain, type Reader } from './speech.ts';

const make = '(?:create|make|add|start|set up|setup|plan|build|run|host|hold|schedule|publish|new) +';
const article = '(?:(?:a|an|the|my|our|new|another) +)*';
const forWhom = '(?:(?: +(?:for|with|at|of|named|called)|:) +(.+))?';
/** Each names an action or a walkthrough; the name that follows is whom or what it is for. */
const things: readonly (readonly [act: string, noun: string])[] = [
  ['home_zone', 'rudi zadu'],
  ['prospect_zone', 'zone|(?:prospect|customer|deal|client) (?:zone|page)'],
  ['seller_page', "seller(?:'s)? (?:page|zone)"],
  ['open_house', 'open house'],
  ['showing_day', 'showing(?:s| day| tour)'],
  ['add_buyer', 'buyer:?'],
  ['add_seller', 'seller:?'],
  ['sequence', '(?:follow-up |email |mail )?sequence'],
  ['target_list', 'target list|prospect list'],
  ['make_list', 'list'],
  ['automations', 'automations?'],
  ['rules', 'engagement rules?'],
  ['targets', '(?:sales )?targets?|quota'],
  ['backup', 'backups?'],
  ['event', 'event|webinar|workshop'],
];
/** Pages that are somebody's: to name whom such a page is for is to ask for it. */
const ownPages = new Set(['home_zone', 'seller_page']);
const orders = things.map(([name, noun]) => {
  const verb = ownPages.has(name) ? `(?:${make}|(?=.* for ))` : make;
  // A person is named right away: "add buyer Dana Castell".
  const whom = name.startsWith('add_') ? '(?:(?: +(?:named|called))? +(.+))?' : forWhom;
  return [name, new RegExp(`^${verb}${article}(?:${noun})${whom}$`)] as const;
});
/** The same by their own names, and in other words. */
const sayings: readonly (readonly [act: string, words: RegExp])[] = [
  [
    'tasks_due',
    new RegExp(rawLines`
      ^(?:(?:show|see|open|what are) )?(?:me )?(?:my |the )?(?:open |overdue |due )?(?:tasks?|to[- ]?dos?)(?: list)?
      (?: (?:that are )?due)?(?: today)?$|
      ^what(?:'s| is) (?:due|overdue)(?: today)?$
    `),
  ],
  ['seller_pages', /^(?:(?:show|see|open) )?(?:me )?(?:my |the |all )*seller pages$/],
  ['backup', /^back ?up(?: (?:my|the) (?:data|book|records))?(?: now)?$/],
  ['connect_mail', /^connect (?:my |a )?(?:e-?mail|mail|mailbox|inbox|gmail|outlook)$/],
  ['find_execs', /^find (?:me )?(?:new |more )?(?:executives|execs|decision makers)$/],
  ['target_list', /^find (?:me )?new (?:companies|accounts|prospects)$/],
  ['competitors', /^(?:set up|build|research) (?:my |our )?(?:competitors?|competitive info)$/],
  ['meeting_prep', /^(?:meeting prep|prep(?:are)?(?: me)?(?: for)? (?:my |the |a )?(?:next )?meetings?)$/],
  ['targets', /^set (?:my |our |the |a )?(?:sales )?(?:targets?|quota)$/],
  ['after_meeting', /^(?:after|follow up(?: on| after)?) (?:my |the )?(?:last )?meeting$/],
  ['after_event', /^(?:after|follow up(?: on| after)?) (?:my |the )?(?:last )?event$/],
  ['close_week', /^(?:close|wrap up|finish) (?:my |the )?week$/],
  ['rules', /^engagement rules$/],
];

/** What today holds of one kind. */
const ofToday: readonly (readonly [kind: string, words: RegExp])[] = [
  ['meetings', /^(?:(?:show|see|open) )?(?:me )?(?:my |today's )?(?:meetings|calls)(?: today)?$/],
  ['events', /^(?:(?:show|see|open) )?(?:me )?(?:my events today|events today|today's events)$/],
  ['emails', /^(?:(?:show|see|open) )?(?:me )?(?:my |the )?(?:sent (?:e-?mails?|mail)|(?:e-?mails?|mail) (?:i )?sent)(?: today)?$/],
];

export const act: Reader = (text, { howto }, typed) => {
  // As its title says it, or as the user says it of themselves: "Set your targets", "set my targets".
  const mine = (words: string): string => words.replace(/\byour\b/g, 'my');
  const said = howto.find(({ title }) => mine(plain(title)) === mine(text))?.id ?? sayings.find(([, words]) => words.test(text))?.[0];
  if (said) return { view: 'act', act: said, who: '' };
  const kind = ofToday.find(([, words]) => words.test(text))?.[0];
  if (kind) return { view: 'act', act: 'day_items', who: kind };
  for (const [name, words] of orders) {
    const found = words.exec(text);
    if (found) return { view: 'act', act: name, who: found[1] ? asTyped(typed, found[1].trim()) : '' };
  }
  return undefined;
};
