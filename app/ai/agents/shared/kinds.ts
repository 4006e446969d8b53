import type { Proposal } from './proposal.ts';

export interface Kind {
  /** Heads its group on the page, and is its unit in the sum of work done. */
  label: string;
  /** What approving one does, on its button. */
  verb: string;
  /** A fixed estimate of the time that one of them saves. */
  minutes: number;
  /** The record types that these are about: an install with none of them is never proposed any. */
  about?: readonly string[];
}

export const CHAT_TOOL = 'qvl.chat_tool';
export const CLAUDE_DRAFT = 'qvl.claude_draft';

export const KINDS: { readonly [kind: string]: Kind } = {
  'qvl.reply_draft': { label: 'Replies drafted', verb: 'Send', minutes: 6 },
  'qvl.meeting_reply': { label: 'Meeting asks', verb: 'Send', minutes: 5 },
  'qvl.field_update': { label: 'Facts from mail', verb: 'Update', minutes: 1 },
  'qvl.new_person': { label: 'New people', verb: 'Add', minutes: 2 },
  'qvl.after_meeting': { label: 'Meeting recaps', verb: 'Approve', minutes: 10 },
  'qvl.deal_slip': { label: 'Slipping deals', verb: 'Approve', minutes: 6 },
  'qvl.event_followup': { label: 'Event follow-ups', verb: 'Approve', minutes: 2 },
  'qvl.creator': { label: 'Creator deadlines', verb: 'Add', minutes: 2, about: ['brand_deal', 'content_piece'] },
  'qvl.day_recap': { label: 'Showing day summaries', verb: 'Send', minutes: 8, about: ['showing_day'] },
  'qvl.nudge': { label: 'Quiet buyers', verb: 'Send', minutes: 5, about: ['buyer_need'] },
  'qvl.seller_update': { label: 'Seller updates', verb: 'Send', minutes: 15, about: ['on_market'] },
  'qvl.find_buyer': { label: 'Find my home buyers', verb: 'Send', minutes: 10, about: ['buyer_need'] },
  'qvl.itinerary': { label: 'Itineraries', verb: 'Send', minutes: 5, about: ['showing_day'] },
  'qvl.offer_read': { label: 'Offer reads', verb: 'Refresh', minutes: 4, about: ['showing_day'] },
  'qvl.confirm': { label: 'Confirmations', verb: 'Send', minutes: 3, about: ['showing_day'] },
  'qvl.publish': { label: 'Pages published', verb: 'Publish', minutes: 2, about: ['showing_day'] },
  'qvl.icp': { label: 'ICP finds', verb: 'Save', minutes: 20 },
  'qvl.ab': { label: 'A/B calls', verb: 'Call', minutes: 5 },
  'qvl.tune': { label: 'Tune-ups', verb: 'Apply', minutes: 10 },
  competitor_new: { label: 'New competitors', verb: 'Add', minutes: 2 },
  [CHAT_TOOL]: { label: 'Asked for in the chat', verb: 'Run', minutes: 1 },
  [CLAUDE_DRAFT]: { label: 'Emails Claude drafted', verb: 'Send', minutes: 5 },
};

export function kindOf(kind: string): Kind {
  return KINDS[kind] ?? { label: kind, verb: 'Approve', minutes: 2 };
}

/** Whether only running agents may do it: the outside assistant's drafts and what other features propose need none. */
export const needsAgents = (kind: string): boolean => kind.startsWith('qvl.') && kind !== CLAUDE_DRAFT;

/** Built from what a stranger wrote, so a person always sees them first, whatever the policy says. */
export const NEVER_AUTO: readonly string[] = [
  'qvl.reply_draft',
  'qvl.meeting_reply',
  'qvl.field_update',
  'qvl.after_meeting',
  CHAT_TOOL,
  'qvl.new_person',
  'competitor_new',
];

/** Whether a standing rule may carry a proposal of this kind out. */
export const mayBeAutomatic = (kind: string): boolean => kind !== CLAUDE_DRAFT && !NEVER_AUTO.includes(kind);

/**
 * Whether only the user's own click may approve it, for it sends, publishes or enrols, or runs a call that was held for them.
 * An outside assistant may decline it.
 */
export const needsClick = ({ kind, action }: Pick<Proposal, 'kind' | 'action'>): boolean =>
  Boolean(action?.draftId) || kind === 'qvl.event_followup' || ['Send', 'Publish', 'Run'].includes(kindOf(kind).verb);
