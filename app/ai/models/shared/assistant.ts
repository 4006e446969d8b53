import type { AiAction } from '#ai/tools/shared/tool.ts';

export interface Turn {
  role: 'user' | 'assistant';
  content: string;
}

/** A record that a question is about. */
export interface About {
  type: string;
  id: string;
  label?: string | undefined;
}

/** Those of the picked records whose tags stand in a question; `tagOf` writes a label as its tag. */
export function taggedIn(question: string, picked: readonly About[], tagOf: (label: string) => string): About[] {
  let rest = question;
  // "@Ann" also begins "@Anna"; and of two people of one name, the one picked last took the place of the other.
  const tags = picked.map((record) => ({ record, tag: tagOf(record.label ?? '') })).toReversed();
  const standing = tags
    .toSorted((a, b) => b.tag.length - a.tag.length)
    .filter(({ tag }) => rest !== (rest = rest.replace(tag, () => '\n')))
    .map(({ record }) => record);
  return picked.filter((record) => standing.includes(record));
}

/** The introduction of the page on screen, and where the documentation of that page is found. */
export interface PageHelp {
  page: string;
  panel: string;
  recordType: string;
  title: string;
  body: string;
  tips: string[];
}

/** A record that a search or a lookup found. */
export interface SearchHit {
  entityType: string;
  id: string;
  name?: string;
  sub?: string;
  entityLabel?: string;
  email?: string;
}

/** A question and all that goes with it. */
export interface Question {
  text: string;
  /** Names it to whoever stops it. */
  key?: string | undefined;
  /** What was said before, the latest last. */
  history: Turn[];
  /** The page that the user looks at, in one line; empty when the user keeps it private. */
  context: string;
  pageHelp?: PageHelp | undefined;
  /** What the question is about, the likeliest first: where a tool is told no record, it takes that one. */
  about?: About[] | undefined;
  /** It names somebody who is not among these, so that each tool must be told its record. */
  isOther?: boolean | undefined;
  /** The records that were tagged with an at sign for this question. */
  mentions?: About[] | undefined;
  /** Answer with a web search, where this AI can. */
  webSearch?: boolean | undefined;
}

/** Without an AI to ask there is no answer, and the screen says where to set one up. */
export type AssistantAnswer = (
  | {
      ok: true;
      text: string;
      webSearchUsed?: boolean;
      /** Says how far the setup is, and follows it while it stands last in the conversation. */
      isSetup?: boolean;
    }
  | {
      ok: false;
      error: string;
      needsSetup?: boolean;
      /** The product's own AI answers once the user's email address is verified. */
      needsAddress?: boolean;
    }
) & {
  /** What tools did, also before a failure. */
  actions?: AiAction[];
  hits?: SearchHit[];
};
