import { ask } from '#core/page/ask.ts';
import { expose, on } from '#core/page/handlers.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { activitiesFor, activityList } from '#day/calendar/shared/activity-routes.ts';
import { recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { noteList } from '#book/records/shared/record-routes.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import type { Activity } from '../shared/activity.ts';
import type { Note } from '../shared/note.ts';
import { hiddenOnTimeline, notesOfMeetings } from '../shared/note-routes.ts';
import { drawHistory } from './card/card.ts';
import { loadOpen } from './card/detail.ts';
import { learnMe } from './card/me.ts';
import { historyHead } from './card/note-box.ts';
import { drawRoomNotes } from './card/room.ts';
import * as handlers from './handlers.ts';
import './notes.css';
import { followLeftNotes, leaveNote, offerLeftNotes } from './window/left.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

addEventListener('pagehide', leaveNote);
addEventListener('storage', followLeftNotes);
void offerLeftNotes();

/** What was noted on a meeting stands with one of its accounts, and is read on the page of everybody who came. */
async function notesElsewhere(notes: readonly Note[], activities: readonly Activity[]): Promise<Note[]> {
  const here = new Set(notes.map(({ activityId }) => activityId));
  const ids = activities.filter((one) => isMeeting(one) && one.status === 'done' && !here.has(one.id)).map(({ id }) => id);
  const answer = ids.length ? await ask(notesOfMeetings, { ids }) : { ok: false };
  return 'notes' in answer ? answer.notes : [];
}

registerSection({
  type: 'notes',
  label: 'Activity',
  desc: 'Notes, calls, meetings and mail, the newest first',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 4 },
  tables: ['note', 'activity', 'email', 'email_send', 'corp_journal'],
  async loadEntity({ type, id }) {
    const [notes, activities, mail, hidden, myPhotos, theirs = []] = await Promise.all([
      ask(noteList, { about: id }),
      ask(activityList, activitiesFor(type, id)),
      ask(recordMail, { type, id }),
      ask(hiddenOnTimeline, { type, id }),
      learnMe(),
      on._tsTeamNotes?.(type, id),
    ]);
    const offIt = new Set(hidden.ok ? hidden.keys : []);
    const mailThreads = on._zvMailThreads('emails' in mail ? mail.emails : []).filter(({ key }) => !offIt.has(key));
    await loadOpen(mailThreads);
    const noteActivities = activities.ok ? activities.activities : [];
    const own = 'records' in notes && (notes.records as Note[]);
    const lacks = [!activities.ok && 'meetings and tasks', !('emails' in mail) && 'mail'].filter(Boolean);
    return {
      ...(own && { notes: [...own, ...(await notesElsewhere(own, noteActivities)), ...theirs] }),
      noteActivities,
      historyPhotos: { ...('photos' in mail && mail.photos), ...myPhotos },
      mailThreads,
      historyLacks: lacks.length ? `The ${lacks.join(' and ')}` : '',
    };
  },
  headerActions: historyHead,
  renderEntity: (context) => (context.notes ? drawHistory(context) : unread('The activity', 'notes')),
  renderRoom: drawRoomNotes,
});
