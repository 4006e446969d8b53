import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { noteOnMeeting } from '../../shared/log.ts';

const boxId = 'zvMeetingNoteText';
const box = (): HTMLTextAreaElement | null => document.querySelector(`#${boxId}`);

/** Asks for a note, which is kept on the meeting's row. */
export function _zvMeetingNote(id: string): void {
  on._mentionClear(boxId);
  const dialog = openDialog({
    id: 'zvMeetingNote',
    title: 'Note on the meeting',
    width: 520,
    body: html`${textArea({ label: 'Note', bare: true, rows: 6, more: { id: boxId, placeholder: 'What was said? @ tags a person', autofocus: true } })}
      <div id="mchips_${boxId}" class="note-chips"></div>
      <p id="zvMeetingNoteErr" class="says late" role="alert"></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save note', kind: 'primary', press: call('_zvMeetingNoteSave', id, element), more: { type: 'submit' } }),
    ],
  });
  // Only a note that was saved closes the window.
  dialog.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(dialog, () => Boolean(box()?.value.trim()));
  on._mentionAttach(boxId, boxId);
}

export async function _zvMeetingNoteSave(id: string, save: HTMLButtonElement): Promise<void> {
  save.disabled = true;
  const answer = await ask(noteOnMeeting, { activityId: id, text: box()?.value ?? '', mentions: on._mentionGet(boxId) });
  save.disabled = false;
  if (!answer.ok) {
    const line = document.getElementById('zvMeetingNoteErr');
    if (line) line.textContent = answer.error;
    return;
  }
  on._mentionClear(boxId);
  save.closest('dialog')?.close();
  await on._zvCardRefresh(['notes', 'activities']);
}
