import { service, type Service } from '#core/server/feature.ts';
import type { PageHelp } from '#ai/models/shared/assistant.ts';

export interface SupportLog {
  /** The last lines of the app's log, 200 when not said otherwise. */
  _supportLogTail(lines?: number): string;
}
export const supportLog: Service<SupportLog> = service('the log for support');

export interface Documentation {
  /** What the assistant is to know of the app for this question: the page on screen, the passages that fit, the setup's progress. */
  forAssistant(question: string, pageHelp?: PageHelp): Promise<string>;
}
export const documentation: Service<Documentation> = service('the documentation');
