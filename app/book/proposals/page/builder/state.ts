import { say } from '#core/page/form-lines.ts';
import type { ProposalOptions, Sheet, TypedLine } from '../../shared/proposal.ts';

export interface Builder {
  oppId: string;
  data: Sheet;
  /** The version that every save refines; 0 while there is none. */
  version: number;
  /** When that was saved last, as this window knows it. */
  at?: string | undefined;
  /** The working version was handed over. */
  used: boolean;
  lines: TypedLine[];
  opts: ProposalOptions;
  /** The document that the server rendered last. */
  html: string;
  /** The line whose tier cell asks for a new tier; -1 for none. */
  _tierAdd: number;
  /** The lines and options as they were opened or last saved. */
  saved: string;
  /** A save or a hand-over is under way: a second press must not make a second version. */
  isBusy: boolean;
}

/** The open builder; null while it is closed. */
export let _PP: Builder | null = null;

export function setBuilder(builder: Builder | null): void {
  _PP = builder;
}

export const contentOf = ({ lines, opts }: Pick<Builder, 'lines' | 'opts'>): string => JSON.stringify([lines, opts]);

/** Writes the status line under the builder. */
export function tell(words: string, tone: 'muted' | 'ok' | 'late' = 'muted'): void {
  say('ppMsg', words, tone);
}
