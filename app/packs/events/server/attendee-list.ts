/** The guests of an event as a file, and as a mail with that file. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { disposition, safeFileName } from '#core/server/file-names.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { csvMarks, toCsv, type CsvMark } from '#book/records/shared/sheet-files.ts';
import { attendeeFile, attendeeHtml, attendeeList, attendeeTable, type AttendeeTable, sendAttendeeList } from '../shared/attendee-list.ts';
import type { EventRecord } from '../shared/event.ts';
import { frame, paragraph } from '../shared/evening/recap-look.ts';
import { roomOf } from '../shared/room.ts';
import { mailAll } from './evening/own-mail.ts';
import { _evWhenWords } from './mail-body.ts';
import { _evBrandFor } from './page-payload.ts';
import { _evRecById } from './records.ts';

interface Listed extends AttendeeTable {
  event: EventRecord;
  title: string;
  filename: string;
}

async function listOf(app: App, recordId: string): Promise<Listed | Reply> {
  const event = _evRecById(app, recordId)?.rec;
  if (!event) return refuse(404, 'This event is not on file any more.');
  const own = event.pageForm?.fields ?? [];
  const fields = own.length ? own : (roomOf(app.loadConfig().eventRooms ?? [], event)?.formFields ?? []);
  const title = firstText(event, 'name', 'title') || 'Event';
  const table = attendeeTable(await app.store.find('lead', { eventId: recordId }), fields);
  return { event, title, filename: `${safeFileName(title)} attendees.csv`, ...table };
}

const csvOf = ({ headings, rows }: AttendeeTable, mark?: CsvMark): string => toCsv({ name: 'Attendees', headings, rows }, mark);

async function send(app: App, list: Listed, to: readonly string[], message: string, mark?: CsvMark) {
  const { event, title, filename, rows } = list;
  const { accent } = await _evBrandFor(app, event);
  const size = counted(rows.length, 'person', 'people');
  const content = [message && paragraph(message), paragraph([_evWhenWords(event), size].filter(Boolean).join(' · ')), attendeeHtml(list)];
  const mail = {
    purpose: 'personal' as const,
    subject: `Attendee list: ${title}`,
    html: frame({ accent, eyebrow: 'Attendee list', title, content: content.filter(Boolean).join('') }),
    text: [message, title, ...rows.map(([name, , , email, company, status]) => [name, company, email, status].filter(Boolean).join(', '))]
      .filter(Boolean)
      .join('\n'),
    file: { name: filename, mime: 'text/csv' as const, text: csvOf(list, mark) },
  };
  const { sent, failed, fileSkipped } = await mailAll(
    app,
    event,
    to.map((one) => ({ to: one, ...mail })),
  );
  // Nobody at all was reached: that is no success with a warning.
  if (!sent.length) return refuse(502, failed.join('; '));
  return { ok: true as const, sent: sent.join(', '), failed, fileSkipped, file: filename };
}

const recordId = z.string();
const mark = z.enum(csvMarks).optional();

export const answerAttendeeList: Answered[] = [
  answer(attendeeFile, { recordId, mark }, async (sent, app) => {
    const list = await listOf(app, sent.recordId);
    if (list instanceof Reply) return list;
    const headers = { 'content-type': 'text/csv; charset=utf-8', 'content-disposition': disposition('attachment', list.filename) };
    return new Reply(200, headers, csvOf(list, sent.mark));
  }),
  answer(attendeeList, { recordId }, async (sent, app) => {
    const list = await listOf(app, sent.recordId);
    return list instanceof Reply ? list : { ok: true, filename: list.filename, headings: list.headings, rows: list.rows };
  }),
  answer(sendAttendeeList, { recordId, to: z.array(z.string()), message: z.string().max(10_000), mark }, async (sent, app) => {
    const to = [...new Set(sent.to.map((one) => one.trim().toLowerCase()))].filter((one) => /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/.test(one));
    if (!to.length) return refuse(400, 'Tick someone or type an address.');
    if (to.length > 50) return refuse(400, 'The list goes to at most 50 people at once.');
    const list = await listOf(app, sent.recordId);
    return list instanceof Reply ? list : send(app, list, to, sent.message.trim(), sent.mark);
  }),
];
