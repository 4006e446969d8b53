import { ask } from '#core/page/ask.ts';
import { mayTakeOut } from '#core/page/download.ts';
import { isTableName } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { bridge } from '#core/page/shell-bridge.ts';
import { exportIcs, exportStage, exportVcard } from '#book/records/shared/exports.ts';

/** What a chip exports: the meeting of a record, else its card. */
export interface ExportSpec {
  kind?: 'ics' | 'vcard';
  type?: string;
  id: string;
}

/** Makes an element one that saves a record as a file when it is pressed, and hands out the file when it is dragged. */
export function _zvExportChip(element: HTMLElement, { kind, type = 'contact', id }: ExportSpec): void {
  if (!isTableName(type)) return;
  const isMeeting = kind === 'ics';
  const address = isMeeting ? request(exportIcs, { id }).path : request(exportVcard, { type, id }).path;
  let staged: Promise<string> | undefined;
  let path = '';

  const stage = async (): Promise<string> => {
    const answer = await ask(exportStage, { kind: isMeeting ? 'ics' : 'vcard', type, id });
    if (!answer.ok) staged = undefined;
    return answer.ok ? answer.path : '';
  };
  element.draggable = true;
  element.addEventListener('pointerenter', () => {
    staged ??= stage().then((file) => (path = file));
  });
  element.addEventListener('dragstart', (drag) => {
    if (bridge.zvDragFile && path) {
      drag.preventDefault();
      void bridge.zvDragFile(path);
      return;
    }
    const [mime, name] = isMeeting ? ['text/calendar', 'meeting.ics'] : ['text/vcard', 'contact.vcf'];
    drag.dataTransfer?.setData('DownloadURL', `${mime}:${name}:${location.origin}${address}`);
  });
  element.addEventListener('click', async () => {
    if (!isMeeting && !(await mayTakeOut())) return;
    const link = Object.assign(document.createElement('a'), { href: address, download: '' });
    link.click();
  });
}
