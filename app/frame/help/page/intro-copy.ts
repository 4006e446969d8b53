/** What a page is for: its title, what it does, and how to get on with it. */
export interface Intro {
  t: string;
  b: string;
  p: string[];
}

/** By page. A feature adds the copy of its own pages: `Object.assign(on._INTRO_COPY, { visits: … })`. */
export const _INTRO_COPY: Record<string, Intro> = {};

/** One-time hints, by key. */
export const hints: Record<string, string> = {
  note: 'Write it as it comes. Names that you mention are linked to their records.',
  grid_select: 'Ticked rows can be changed, shared, exported or deleted together.',
  chat_first: 'You can also ask the chat to find a record, or to tell what happened with an account.',
};
