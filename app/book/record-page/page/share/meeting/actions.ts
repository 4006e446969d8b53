import { copyText } from '#core/page/copy-text.ts';
import { download } from '#core/page/download.ts';
import { on } from '#core/page/handlers.ts';
import { request } from '#core/shared/route.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { printPdf } from '../../../shared/print-route.ts';
import { composeShare } from '../email.ts';
import { accountName } from './account-name.ts';
import { docHtml, plainSummary, summaryHtml } from './document.ts';
import { fileBase, when } from './facts.ts';

async function pdfOf(html: string): Promise<Blob> {
  const { path, body = '' } = request(printPdf, { html });
  const answer = await fetch(path, { method: printPdf.method, body, headers: { 'content-type': 'application/json' } });
  if (!answer.ok) throw new Error(`the PDF could not be made (${answer.status})`);
  return answer.blob();
}

async function savePdf(note: Note, full: boolean): Promise<void> {
  const id = on.showToast({ kind: 'info', title: 'Making the PDF…', persistent: true });
  try {
    const name = `${fileBase(note)}${full ? '_summary_and_transcript' : '_summary'}.pdf`;
    if (await download(name, await pdfOf(docHtml(note, full).text)))
      on.showToast({ id, kind: 'success', title: 'PDF saved', msg: 'In your Downloads' });
    else on.dismissToast(id);
  } catch (error) {
    on.showToast({ id, kind: 'error', title: 'No PDF', msg: error instanceof Error ? error.message : String(error) });
  }
}

async function mailSummary(note: Note): Promise<void> {
  const day = when(note);
  const subject = [accountName(), 'meeting summary'].filter(Boolean).join(' — ');
  const opened = await composeShare({ subject: `${subject}${day && ` (${day})`}`, bodyHtml: summaryHtml(note).text });
  if (!opened) on.showToast({ kind: 'error', title: 'The composer is not available here' });
}

async function copy(text: string, what: string): Promise<void> {
  const copied = await copyText(text);
  on.showToast(copied ? { kind: 'success', title: `${what} copied` } : { kind: 'error', title: 'Could not copy' });
}

export type MeetingWay = 'pdf' | 'pdfFull' | 'email' | 'copySum' | 'copyTx' | 'txt' | 'room';
const ways: Record<MeetingWay, (note: Note) => unknown> = {
  pdf: (note) => savePdf(note, false),
  pdfFull: (note) => savePdf(note, true),
  email: mailSummary,
  copySum: (note) => copy(plainSummary(note), 'Summary'),
  copyTx: (note) => copy(textOf(note), 'Full transcript'),
  txt: (note) => download(`${fileBase(note)}_transcript.txt`, new Blob([textOf(note)], { type: 'text/plain;charset=utf-8' })),
  room: ({ id }) => on._shareEntityNote(id),
};

/** Hands a meeting to somebody in one of the ways of its Share menu. */
export async function _zvTxShareDo(id: string, what: MeetingWay): Promise<void> {
  const note = on._ceNotesCache[id];
  if (note) await ways[what]?.(note);
  else on.showToast({ kind: 'error', title: 'Could not find that transcript', msg: 'Reopen the record and try again.' });
}
