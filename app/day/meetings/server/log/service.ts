import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { _txFileTranscriptNote } from './file-note.ts';
import { makeLateMatch } from './late-match.ts';
import { makeLog, type Log } from './log.ts';
import { makeMeetingNotes, type MeetingNotes } from './notes.ts';

/** All that the log does; others take what the door offers of it. */
export type WholeLog = Log & MeetingNotes;
export const logOf: Service<WholeLog> = service('the whole meeting log');

export function makeMeetingLog(app: App): WholeLog {
  const log = makeLog(app, (call) => _txFileTranscriptNote(call, { source: 'recording' }, app), makeLateMatch(app));
  return { ...log, ...makeMeetingNotes(app, log) };
}
