import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { topmost } from '#core/page/kit/float.ts';
import { empty, tryAgain } from '#core/page/kit/waiting.ts';
import { takeOff } from '#core/page/take-off.ts';
import { refreshBrief } from '#day/briefs/shared/account-brief.ts';
import { addClipPeople, applyClipFact, assignClipPerson, clipList, deleteClip, fileClip } from '../../shared/clip-routes.ts';
import { _clipsCache, _clipsRender, _clipsRenderPairHint } from './screen.ts';

/** Reads and draws the list; with `quiet`, what shows stays until it has come. */
export async function _clipsLoad(): Promise<void> {
  if (!document.getElementById('clipsList')) return;
  const answer = await ask(clipList, {});
  if (!answer.ok)
    return drawInto('clipsList', empty({ text: answer.error || 'failed', alert: true, action: tryAgain(call('_clipsLoad')) }));
  _clipsRenderPairHint(!answer.clips.length);
  _clipsRender(answer.clips);
}

/** Somebody types, or has a dialog open. */
function isBusy(): boolean {
  const focused = document.activeElement;
  return topmost() !== document.body || focused?.matches('input, textarea, select, [contenteditable]') === true;
}

/** Tells that a page was clipped, and shows it unless the user is at work on something. */
export async function _zvClipLanded({ title, company }: { title: string; company: string }): Promise<void> {
  const isShown = on._activePanel === 'clips';
  const opens = !isShown && !isBusy();
  const filed = company ? `Filed under ${company}` : 'Saved to Clips';
  const msg = opens || isShown ? filed : `${filed} — open Clips to see it.`;
  on.showToast({ kind: 'success', title: `Clipped${title && `: ${title.slice(0, 60)}`}`, msg });
  if (opens) await on.goPanel('clips');
  else await _clipsLoad();
}

const wait = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms));

/** Of the windows in view one tells it, the main one before others; what is open beside a page or to write in stays as it is. */
export async function tellOnce(clip: { id: string; title: string; company: string }): Promise<void> {
  if (document.hidden || on._zvSplitFrame || on._zvComposeFrame) return;
  if (on._zvWinFrame) await wait(300);
  await navigator.locks.request(`zovira-clip-${clip.id}`, { ifAvailable: true }, async (claim) => {
    if (!claim) return;
    void _zvClipLanded(clip);
    // Until the others have heard.
    await wait(1000);
  });
}

export async function _clipCopyToken(): Promise<void> {
  const copied = await copyText(document.getElementById('clipTok')?.textContent.trim() ?? '');
  on.showToast(copied ? { kind: 'success', title: 'Pairing token copied' } : { kind: 'error', title: 'Could not copy' });
}

export async function _clipApplyFact(clipId: string, field: string, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(applyClipFact, { clipId, field });
  on.showToast(
    answer.ok
      ? { kind: 'success', title: 'Account updated', msg: answer.applied.join(', ') }
      : { kind: 'error', title: answer.error || 'Could not apply' },
  );
  await _clipsLoad();
  pressed.disabled = false;
}

export function _clipDelete(id: string): Promise<void> {
  return takeOff(id, async () => {
    if (!(await on.showConfirm('Delete this clip?', ['It is removed from memory too.'], 'Delete'))) return false;
    const answer = await ask(deleteClip, { id });
    if (answer.ok) {
      on.showToast({ kind: 'success', title: 'Clip deleted', msg: 'Removed from memory too.' });
      await _clipsLoad();
    } else on.showToast({ kind: 'error', title: 'Could not delete', msg: answer.error });
    return answer.ok;
  });
}

/** Adds one found person as a contact, or with -1 every one who is none yet. */
export async function _clipAddPeople(id: string, index: number, pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(addClipPeople, { id, ...(index >= 0 && { index }) });
  on.showToast(
    answer.ok
      ? {
          kind: 'success',
          title: answer.added.length ? 'Added to contacts' : 'They are in your contacts already',
          msg: answer.added.join(', '),
        }
      : { kind: 'error', title: 'Could not add', msg: answer.error },
  );
  await _clipsLoad();
  pressed.disabled = false;
}

export async function _clipLinkPerson(id: string, index: number, _pressed: Element): Promise<void> {
  const clip = _clipsCache.find((one) => one.id === id);
  const name = clip?.people?.[index]?.name;
  if (!clip || !name) return;
  const picked = await on._zvContactPick({
    title: `Who is ${name}?`,
    guess: name,
    ...(clip.companyId && { companyId: clip.companyId }),
  });
  if (!picked) return;
  const answer = await ask(assignClipPerson, { id, index, contactId: picked.id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not link', msg: answer.error });
  on.showToast({
    kind: 'success',
    title: `Linked to ${answer.name}`,
    msg: answer.applied.length ? `${answer.applied.join(' + ')} added to the card.` : 'The card already had everything this clip knows.',
    actionLabel: 'Open',
    onclickJs: call('_openEntityPage', 'contact', answer.contactId),
  });
  await _clipsLoad();
}

export async function _clipFilePick(id: string): Promise<void> {
  const picked = await on._zvCompanyPick({ title: 'File this clip under…', partners: true });
  if (picked && 'id' in picked) await _clipFileTo(id, picked.id);
}

/** Files a clip under an account, and has the account's brief read it. */
export async function _clipFileTo(id: string, companyId: string): Promise<void> {
  const answer = await ask(fileClip, { id, companyId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not file the clip', msg: answer.error });
  const { company, isReadable } = answer;
  on.showToast({ kind: 'success', title: `Filed under ${company}`, ...(isReadable && { msg: 'Folding it into the account brief…' }) });
  if (isReadable) await ask(refreshBrief, { companyId });
  await _clipsLoad();
}
