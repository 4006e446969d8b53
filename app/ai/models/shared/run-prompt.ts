import { route, type Route } from '#core/shared/route.ts';

export interface PromptRun {
  /** The record that the prompt is about; none for one that stands by itself. */
  entityType?: string;
  entityId?: string;
  promptName: string;
  /** With everything filled in that the prompt asks of the record. */
  userPrompt: string;
  webSearch?: boolean;
  /** Keeps the answer on the record as an AI note, labelled `noteLabel`. */
  saveAsNote?: boolean;
  noteLabel?: string;
  /** The note takes the place of earlier ones with its label. */
  latestOnly?: boolean;
  maxTokens?: number;
  /** The answer is for others to read, so what is kept to the team stays out of what the AI reads. */
  toOthers?: boolean;
}
export interface PromptAnswer {
  ok: true;
  text: string;
  /** The answer broke off before its end. */
  cut?: boolean;
  webSearchUsed: boolean;
  /** The web was to be searched and this AI can't: the answer rests on what it knows. */
  searchUnavailable: boolean;
}
export const runPrompt: Route<PromptRun, PromptAnswer> = route('POST', '/api/ai/run-prompt');

/** What to tell whoever asked for an answer from the web and got none; empty otherwise. */
export const notFromWeb = ({ searchUnavailable }: PromptAnswer): string =>
  searchUnavailable ? 'Your AI setup has no web search, so it says what the AI knows. Check it before you use it.' : '';
