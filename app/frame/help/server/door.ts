import { service, type Service } from '#core/server/feature.ts';
import type { AssistantAnswer, PageHelp } from '#ai/models/shared/assistant.ts';

export interface SupportLog {
  /** The last lines of the app's log, 200 when not said otherwise. */
  _supportLogTail(lines?: number): string;
}
export const supportLog: Service<SupportLog> = service('the log for support');

export interface Documentation {
  /** What the assistant is to know of the app for this question: the page on screen, the passages that fit, the setup's progress. */
  forAssistant(question: string, pageHelp?: PageHelp): Promise<string>;
  /** How to go on with the setup, for who asks that before an AI is there to answer; nothing for any other question. */
  withoutAi(question: string): Promise<Extract<AssistantAnswer, { ok: true }> | undefined>;
}
export const documentation: Service<Documentation> = service('the documentation');
