import type { Inbox } from '../shared/conversations.ts';
import type { NewsItem } from '../shared/news.ts';

export type DockView = 'chat' | 'messages' | 'automations' | 'support';

/** An element that the dock took from the home page, and where it belongs. */
export interface Borrowed {
  node: HTMLElement;
  parent: HTMLElement;
  next: Node | null;
  css: string;
}
export interface Held {
  msgs: Borrowed;
  input: Borrowed;
  /** Elements of the home page whose style the dock changed. */
  hero: { node: HTMLElement; css: string }[];
  /** Elements that the dock hid. */
  chips: { node: HTMLElement; disp: string }[];
}

interface Shared {
  _ZV_CHAT: {
    open: boolean;
    held: Held | null;
    /** The page that holds the chat when the dock doesn't. */
    homePanel: Element | null;
    /** What came while the dock was closed, but for messages of people. */
    unread: number;
    msgUnread: number;
    kinds: Partial<Record<string, number>>;
    news: NewsItem[];
    tick: ReturnType<typeof setInterval> | null;
  };
  _ZV_DOCK: { view?: DockView; threadFrom?: DockView; autoPending?: number };
  /** The conversation with a colleague that is open. */
  _zvChatThread: { roomId: string; title: string } | null;
  /** The assistant's conversation while the list shows something else. */
  _zvChatAiHtml: string | null;
  _zvChatInbox: Inbox | null;
  /** This window is the chat and nothing else. */
  __zvDockOnly: boolean;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Shared {}
}
Object.assign(window, {
  _ZV_CHAT: { open: false, held: null, homePanel: null, unread: 0, msgUnread: 0, kinds: {}, news: [], tick: null },
  _ZV_DOCK: {},
  _zvChatThread: null,
  _zvChatAiHtml: null,
  _zvChatInbox: null,
  __zvDockOnly: new URLSearchParams(location.search).get('dock') === '1',
} satisfies Shared);
