export interface Turn {
  role: 'user' | 'assistant';
  content: string;
}

/** A question and all that goes with it. */
export interface Question {
  text: string;
  /** What was said before, the latest last. */
  history: Turn[];
  /** The page that the user looks at, in one line; empty when the user keeps it private. */
  context: string;
}

/** Without an AI to ask there is no answer, and the screen says where to set one up. */
export type AssistantAnswer = { ok: true; text: string } | { ok: false; error: string; needsSetup?: boolean };
