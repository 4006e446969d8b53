import { on } from '#core/page/handlers.ts';

/** What a type's events call the things around them; a pack may have words of its own. */
const usual = { kind: 'event', host: 'Host', guest: 'Guest', guests: 'Registered', invited: 'Invited', team: 'Team and partners' };

export function _evWordsOf(type: string): { [word: string]: string } {
  return { ...usual, ...on._edtDef(type)?.eventWords };
}

/** The word that names a card of events. */
export const _EV_CARD_WORD: { readonly [section: string]: string } = {
  event_invited: 'invited',
  event_registered: 'guests',
  event_attendees: 'team',
};
