/** The assistant's tools that write down what happened or is to do. */
import { askSelf } from '#core/server/own-route.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId } from '#core/shared/records.ts';
import { plainValue } from '#ai/models/shared/answer-object.ts';
import { notes } from '#book/notes/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { createActivity, placeOn } from '#day/calendar/shared/activity-routes.ts';
import { withBreaks, withoutMarks } from '#ai/models/shared/own-words.ts';
import { aText, inputOf } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool } from '../door.ts';
import { aRecord, idIn, recordIn, recordWith } from './arguments.ts';
import { dueDay } from './activity-times.ts';
import { _oppDate } from './deal-update.ts';
import { auditSaid, touched } from './audit.ts';

export const addNote: AiTool = {
  name: 'add_note',
  description: 'Adds a note to a record, also of a call or a meeting that has been. It bears today’s date: name another day in the text.',
  input_schema: inputOf({ ...aRecord, text: aText('The note.') }, 'text'),
  async run(input, call) {
    const [target, words] = [await recordIn(input, call), withoutMarks(withBreaks(firstText(input, 'text', 'note')))];
    if (!words) throw new ToolRefusal('What should the note say? Give its text.');
    const note = await call.app
      .use(notes)
      .addNoteToEntity(target.type, target.record.id, { text: words, origin: 'entity-note', source: 'ai' });
    if (!note) throw new Error('the note could not be saved');
    touched(call, 'note', target, { noteId: note.id });
    return `✓ Note added to ${target.label}.`;
  },
};

export const createTask: AiTool = {
  name: 'create_task',
  description: 'Adds an open task, on a record or on none.',
  input_schema: inputOf(
    { subject: aText('What is to be done.'), due_date: aText('YYYY-MM-DD. A task has no hour: name one in the subject.'), ...aRecord },
    'subject',
  ),
  async run(input, call) {
    // One that waited for its yes is still due on the day that was meant.
    const asked = new Date(call.heldAt ?? call.app.now());
    const [subject, dueDate] = [firstText(input, 'subject'), dueDay(firstText(input, 'due_date'), asked)];
    if (!subject || dueDate === null) throw new ToolRefusal('No task was added: give a subject, and the due date as YYYY-MM-DD.');
    if (dueDate && dueDate < localDay(asked))
      throw new ToolRefusal(
        `No task was added: ${dueDate} is past, for today is ${localDay(asked)}. What has been done, such as a call, is a note: use add_note.`,
      );
    const target = idIn(input, 'entity_id', 'entityId') || call.entityId ? await recordIn(input, call) : undefined;
    const activity = {
      activityType: 'task',
      subject,
      dueDate,
      status: 'open',
      source: 'ai',
      ...(target && placeOn(target.type, target.record)),
    };
    await askSelf(call.app, createActivity, { action: 'create', activity });
    const said = `✓ Task added${phrase(' on ', target?.label)}: ${subject}${phrase(', due ', dueDate)}.`;
    if (!target) return auditSaid(call.app, 'task', said);
    touched(call, 'note', target, { task: subject });
    return said;
  },
};

export const logEmailSend: AiTool = {
  name: 'log_email_send',
  description: 'Notes on a contact that the user has sent them an email by other means. It sends nothing.',
  input_schema: inputOf(
    {
      contact_id: aText('The contact’s id.'),
      subject: aText('The subject.'),
      body: aText('The text, where it is known.'),
      sent_on: aText('YYYY-MM-DD, where it went before today.'),
    },
    'contact_id',
    'subject',
  ),
  async run(input, call) {
    const target = await recordWith(call.app, 'contact', idIn(input, 'contact_id', 'entity_id') || call.entityId);
    const [subject, to, companyId] = [
      firstText(input, 'subject'),
      firstText(target.record, 'email').toLowerCase(),
      firstText(target.record, 'companyId'),
    ];
    if (!subject) throw new ToolRefusal('Nothing was logged: give the subject.');
    const mail = {
      contactId: target.record.id,
      contactEmail: to,
      contactName: target.label,
      companyId,
      to,
      subject,
      body: firstText(input, 'body'),
    };
    const asked = new Date(call.heldAt ?? call.app.now());
    const day = _oppDate(plainValue('date', firstText(input, 'sent_on')), asked);
    if (day === null) throw new ToolRefusal('Nothing was logged: give sent_on as YYYY-MM-DD.');
    const sentAt = (day && day < localDay(asked) ? new Date(`${day}T12:00`) : asked).toISOString();
    await call.app.store.put('email_send', { id: newId('Send-', 6), ...mail, status: 'sent', kind: 'logged', source: 'ai', sentAt });
    touched(call, 'note', target, { logged: subject });
    return `✓ Logged "${subject}" as sent to ${target.label}.`;
  },
};
