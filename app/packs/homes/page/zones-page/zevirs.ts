/** What the agent does with the pages on which the buyers of a showing day rate its homes. */
import { atWork } from '#core/page/at-work.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { clearZevirs, publishDay, unpublishDay } from '#packs/showings/shared/showing-day.ts';
import { _reZevirDays, _reZonesLoad, paintZevirs } from './page.ts';

const tell = (kind: 'success' | 'error', title: string, msg?: string): void => void on.showToast({ kind, title, msg });

function markCleared(ids: readonly string[], restore = false): void {
  const now = new Date().toISOString();
  for (const day of _reZevirDays) {
    if (!ids.includes(day.id)) continue;
    day.zevirClearedAt = restore ? '' : now;
    if (!restore && day.zevirToken) day.zevirClosedAt ||= now;
  }
  paintZevirs();
}

export async function _reZevirClear(id: string, restore: boolean, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(clearZevirs, { id, restore });
  pressed.disabled = false;
  const error = answer.ok ? answer.failed[0]?.error : answer.error;
  if (error !== undefined) return tell('error', restore ? 'Could not restore' : 'Could not clear', error);
  markCleared([id], restore);
}

export async function _reZevirClearAll(pressed: HTMLButtonElement): Promise<void> {
  const ids = _reZevirDays.flatMap((day) => (day.zevirToken && day.zevirClosedAt && !day.zevirClearedAt ? day.id : []));
  if (!ids.length) return;
  pressed.disabled = true;
  const answer = await ask(clearZevirs, { ids });
  pressed.disabled = false;
  const done = answer.ok ? answer.done : [];
  if (!done.length) return tell('error', 'Nothing cleared', answer.ok ? answer.failed[0]?.error : answer.error);
  markCleared(done);
  tell('success', `Cleared ${done.length}`, 'The days are still under Showing Days.');
}

/** Does what its button says it is doing; the button gets its words back when that fails. */
async function pressing(pressed: HTMLButtonElement, words: string, title: string, work: () => Promise<string | undefined>): Promise<void> {
  const done = atWork(pressed, words);
  const error = await work();
  if (error === undefined) return _reZonesLoad();
  done();
  tell('error', title, error);
}

export async function _reZevirUnpublish(id: string, name: string, pressed: HTMLButtonElement): Promise<void> {
  const lines = [
    'The page goes down now; anyone who opens their link is told it is closed.',
    'Every rating already given is kept.',
    'Publish again any time — the same links come back to life.',
  ];
  if (!(await showConfirm(`Unpublish the Vozi Zevir for “${name}”?`, lines, 'Unpublish'))) return;
  await pressing(pressed, 'Closing…', 'Unpublish', async () => {
    const answer = await ask(unpublishDay, { id });
    if (!answer.ok) return answer.error;
    tell('success', 'Unpublished', 'The page is down — the same links revive when you publish again.');
    return undefined;
  });
}

export async function _reZevirRepublish(id: string, pressed: HTMLButtonElement): Promise<void> {
  await pressing(pressed, 'Publishing…', 'Publish', async () => {
    const answer = await ask(publishDay, { recordId: id });
    if (!answer.ok) return answer.error;
    tell('success', 'Live again', `${counted(answer.stops, 'place')} · ${counted(answer.people, 'person', 'people')}`);
    return undefined;
  });
}
