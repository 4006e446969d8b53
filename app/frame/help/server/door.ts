import { service, type Service } from '#core/server/feature.ts';

export interface SupportLog {
  /** The last lines of the app's log, 200 when not said otherwise. */
  _supportLogTail(lines?: number): string;
}
export const supportLog: Service<SupportLog> = service('the log for support');
