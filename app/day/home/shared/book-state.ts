import { route, type Route } from '#core/shared/route.ts';

export interface BookState {
  ok: true;
  /** It holds nobody yet: no company, person or lead. */
  empty: boolean;
  /** So few companies and people that the list their owner already keeps can't be among them. */
  few: boolean;
  /** Mail was read, so a mailbox is connected. */
  hasMail: boolean;
}

/** How far a book has come, for the next steps that the first page offers. */
export const bookState: Route<Record<never, never>, BookState> = route('GET', '/api/home/book-state');
