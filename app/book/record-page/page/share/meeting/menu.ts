import { on } from '#core/page/handlers.ts';
import { type MenuEntry, openMenu } from '#core/page/kit.ts';
import type { MeetingWay } from './actions.ts';
import { hasSummary } from './facts.ts';

/** Opens the ways to share a meeting; those that need its summary wait until there is one. */
export function _zvTxShare(id: string, btn?: Element | null): void {
  const note = on._ceNotesCache[id];
  const disabled = !note || !hasSummary(note);
  const way = (what: MeetingWay, label: string, detail = ''): MenuEntry => ({ label, detail, run: () => on._zvTxShareDo(id, what) });
  const ofSummary = (what: MeetingWay, label: string, detail = ''): MenuEntry => ({
    ...(way(what, label, detail) as object),
    label,
    disabled,
  });
  const entries: MenuEntry[] = [
    { heading: 'Share this meeting' },
    ofSummary('pdf', 'Download PDF — summary', 'the read, highlights, what each side owes, pricing'),
    way('pdfFull', 'Download PDF — summary + full transcript', 'everything, as one document'),
    ofSummary('email', 'Email the summary', 'a new email in your composer, filled in'),
    'line',
    ofSummary('copySum', 'Copy the summary'),
    way('copyTx', 'Copy the full transcript'),
    way('txt', 'Download the transcript (.txt)'),
    'line',
    way('room', 'Share into the shared account', 'add it to the account’s shared view'),
  ];
  openMenu(btn ?? { clientX: 200, clientY: 200 }, entries, 'Share this meeting');
}
