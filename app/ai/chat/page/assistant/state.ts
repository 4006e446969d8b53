import type { About, SearchHit } from '#ai/models/shared/assistant.ts';

/** A record that an at sign offers. */
export interface Suggestion {
  type: string;
  id: string;
  /** The name that is written into the box. */
  value: string;
  label: string;
  sub: string;
}

interface Shared {
  /** Picked for the question that is being written. */
  _dashSelectedEntity: Suggestion | null;
  /** The account that the conversation is about, when that was found, and beside which open record. */
  _dashAcctCtx: (About & { at: number; beside: string; isOther: boolean }) | null;
  _dashSearchHits: SearchHit[];
  _dashMentionItems: Suggestion[];
  /** Negative while none is highlighted. */
  _dashMentionIdx: number;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Shared {}
}
Object.assign(window, {
  _dashSelectedEntity: null,
  _dashAcctCtx: null,
  _dashSearchHits: [],
  _dashMentionItems: [],
  _dashMentionIdx: -1,
} satisfies Shared);
