export interface Kind {
  /** Heads its group on the page, and is its unit in the sum of work done. */
  label: string;
  /** A fixed estimate of the time that one of them saves. */
  minutes: number;
}

export const CHAT_TOOL = 'qvl.chat_tool';
export const CLAUDE_DRAFT = 'qvl.claude_draft';

export const KINDS: { readonly [kind: string]: Kind } = {
  'qvl.reply_draft': { label: 'Replies drafted', minutes: 6 },
  'qvl.meeting_reply': { label: 'Meeting asks', minutes: 5 },
  'qvl.field_update': { label: 'Facts from mail', minutes: 1 },
  'qvl.new_person': { label: 'New people', minutes: 2 },
  'qvl.after_meeting': { label: 'Meeting recaps', minutes: 10 },
  'qvl.deal_slip': { label: 'Slipping deals', minutes: 6 },
  'qvl.event_followup': { label: 'Event follow-ups', minutes: 2 },
  'qvl.creator': { label: 'Creator deadlines', minutes: 2 },
  'qvl.day_recap': { label: 'Showing day summaries', minutes: 8 },
  'qvl.nudge': { label: 'Quiet buyers', minutes: 5 },
  'qvl.seller_update': { label: 'Seller updates', minutes: 15 },
  'qvl.find_buyer': { label: 'Find my home buyers', minutes: 10 },
  'qvl.itinerary': { label: 'Itineraries', minutes: 5 },
  'qvl.offer_read': { label: 'Offer reads', minutes: 4 },
  'qvl.confirm': { label: 'Confirmations', minutes: 3 },
  'qvl.publish': { label: 'Pages published', minutes: 2 },
  'qvl.icp': { label: 'ICP finds', minutes: 20 },
  'qvl.ab': { label: 'A/B calls', minutes: 5 },
  'qvl.tune': { label: 'Tune-ups', minutes: 10 },
  [CHAT_TOOL]: { label: 'Asked for in the chat', minutes: 1 },
  [CLAUDE_DRAFT]: { label: 'Emails Claude drafted', minutes: 5 },
};

export function kindOf(kind: string): Kind {
  return KINDS[kind] ?? { label: kind, minutes: 2 };
}

/** Built from what a stranger wrote, so a person always sees them first, whatever the policy says. */
export const NEVER_AUTO: readonly string[] = [
  'qvl.reply_draft',
  'qvl.meeting_reply',
  'qvl.field_update',
  'qvl.after_meeting',
  CHAT_TOOL,
  'qvl.new_person',
];
