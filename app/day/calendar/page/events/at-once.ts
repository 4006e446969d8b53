/** What is called while something is drawn or pressed, which can't wait for a window's code. */
export { _evtCtxFromSelection, _evtCtxSrcId } from './selection.ts';
export { _zvMeetAck, _zvMeetJoin, _zvMeetRemindModal, _zvMeetRemindPoll } from './reminders.ts';
