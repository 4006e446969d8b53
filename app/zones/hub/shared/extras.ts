// What a zone may carry beside its blocks: a banner, a chat, a business case, a website's look, open slots.

export interface Highlight {
  title: string;
  line: string;
  source?: string;
  on?: boolean;
  more?: string[];
}

/** The page shows its chat from this mark. `k` is the key of the documents that it answers from. */
export interface AskMark {
  on: true;
  chat?: true;
  name?: string;
  owner?: string;
  k?: string;
}
/** What the chat answers from. It stays with the rooms service, and never reaches a reader. */
export interface AskBundle {
  on?: true;
  chat?: true;
  name?: string;
  seller?: string;
  company?: string;
  product?: string;
  productInfo?: string;
  /** The most answers a day. */
  perDay?: number;
  /** Pieces: the title of their source, their text, their group. */
  know: { t: string; x: string; g?: string }[];
}
export interface ChatTurn {
  role: 'user' | 'assistant';
  content: string;
}

export interface CaseKit {
  v: 1;
  product?: string;
  their?: string;
  seller?: { name?: string; company?: string; email?: string };
  why?: string;
  points?: { title: string; text: string }[];
  pointsTitle?: string;
  examples?: { label?: string; headline?: string; blurb?: string; industry?: string }[];
  pricing?: { note?: string; rows: { item: string; price?: string; note?: string }[]; asks?: number } | null;
  steps?: string[];
}

export interface Slot {
  s: string;
  e?: string;
}
export interface BookingPart {
  host?: string;
  org?: string;
  slotMin?: number;
  tz?: string;
  location?: string;
  note?: string;
  slots?: Slot[];
  /** The marks of bookings whose slot somebody else had already. */
  lost?: string[];
}
