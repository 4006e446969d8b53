/** What the user does about proposals and the agents. Each act says what the server answered, and ends with a fresh read. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { _zvAskP, showConfirm } from '#core/page/questions.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { readDraft } from '#mail/composer/shared/routes.ts';
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { actOnProposal, approveProposals, proposalQueue, type Verb } from '../shared/queue-routes.ts';
import { agentStatus, qvlTrouble, runAgents } from '../shared/runs.ts';
import { defaultSettings, readSetting, saveAgentSettings, type SettingsPatch } from '../shared/settings.ts';
import { inBulk, load, loaded, whileApproving } from './screen.ts';

const sayFailed = (msg: string, title = 'Quorvel'): void => void showToast({ kind: 'error', title, msg });

async function reload(): Promise<void> {
  await Promise.all([load(), on._zvNeedsRefresh()]);
}

export async function _qvlRunNow(button?: HTMLButtonElement): Promise<void> {
  const done = atWork(button, 'Running…');
  const answer = await ask(runAgents, {});
  done();
  if (!answer.ok) return sayFailed(answer.error || 'could not run');
  const { proposals, dry, auto, jobs } = answer.qvl;
  const [trouble, looked] = [qvlTrouble(answer.qvl), Object.values(jobs).flatMap(({ what }) => what || [])];
  showToast({
    kind: trouble ? 'error' : 'success',
    title: `Quorvel · ${counted(proposals, 'proposal')}${dry ? ' (dry run)' : ''}${auto ? `, ${auto} done without asking` : ''}`,
    msg: [trouble && trouble.replace(/\.?$/, '.'), looked.length > 0 && `Looked at ${looked.join('; ')}.`].filter(Boolean).join(' '),
  });
  await reload();
}

async function save(patch: SettingsPatch, said?: { title: string; msg: string }, button?: HTMLButtonElement): Promise<boolean> {
  const done = atWork(button, 'Saving…');
  const answer = await ask(saveAgentSettings, patch);
  done();
  if (!answer.ok) sayFailed(answer.error, 'Not saved');
  else if (said) showToast({ kind: 'success', ...said });
  return answer.ok;
}

export async function _qvlToggle(button?: HTMLButtonElement): Promise<void> {
  const enabled = !loaded?.status.settings.enabled;
  const warning = 'They will stop running and nothing waiting can be approved until they are on again.';
  if (!enabled && !(await showConfirm('Turn Quorvel agents off?', [warning], 'Turn off'))) return;
  const msg = enabled ? 'On. They run at the set hour and when the app sits idle; you approve what they propose.' : 'Off.';
  await save({ enabled }, { title: 'Quorvel', msg }, button);
  await reload();
}

export async function _qvlSettings(): Promise<void> {
  const present = loaded?.status.settings ?? defaultSettings;
  const hour = await _zvAskP('Hour Quorvel agents run (0–23)', String(present.hour));
  const idleMin = hour && (await _zvAskP('Minutes idle before Quorvel agents run', String(present.idleMin)));
  if (!hour || !idleMin) return;
  await save({ hour: readSetting('hour', hour), idleMin: readSetting('idleMin', idleMin) });
  await load();
}

export async function _qvlSaveSettings(button?: HTMLButtonElement): Promise<void> {
  const input = (id: string): HTMLInputElement | null => document.querySelector(`#${id}`);
  const patch = {
    hour: readSetting('hour', input('qvlHour')?.value ?? ''),
    idleMin: readSetting('idleMin', input('qvlIdle')?.value ?? ''),
    budget: readSetting('budget', input('qvlBudget')?.value ?? ''),
    mask: input('qvlMask')?.checked ?? true,
  };
  if (!(await save(patch, { title: 'Saved', msg: 'Quorvel settings' }, button))) return;
  // The form shows what was saved, which may not be what was typed.
  document.querySelector('.qvl-body')?.removeAttribute('data-tab');
  await load();
}

export async function _qvlPolicy(kind: string, value: string): Promise<void> {
  // The whole map is saved, so it starts from what stands now.
  const status = await ask(agentStatus, {});
  if (!status.ok) return sayFailed(status.error, 'Not saved');
  const words = value === 'auto' ? 'always do it' : value === 'off' ? 'off' : 'ask me';
  const msg = `${kind.replace(/^qvl\./, '').replaceAll('_', ' ')}: ${words}`;
  await save({ policies: { ...status.settings.policies, [kind]: value } }, { title: 'Saved', msg });
  await load();
}

export async function _qvlBulk(kind: string, button?: HTMLButtonElement): Promise<void> {
  const { ids, verb } = inBulk(kind);
  if (!ids.length || !(await showConfirm(`${verb} all ${grouped(ids.length)}?`, [], verb))) return;
  const done = atWork(button, 'Working…');
  const answer = await whileApproving(kind, () => ask(approveProposals, { verb: 'bulk', ids }));
  done();
  if (!answer.ok) return sayFailed(answer.error);
  // Those that the user declined or sent by themselves meanwhile are none of these.
  const results = answer.results.filter(({ isSettled }) => !isSettled);
  const reviews = results.flatMap(({ review }) => review ?? []);
  const handedOff = results.filter(({ handoff }) => handoff).length - reviews.length;
  const failed = results.filter(({ ok }) => !ok);
  const parts = [
    `${results.length - handedOff - reviews.length - failed.length} of ${results.length}`,
    reviews.length > 0 && `${reviews.length} not sent: ${reviews[0]}`,
    handedOff > 0 &&
      `${handedOff} not sent: zovira can’t send from your address on its own, so ${handedOff === 1 ? 'it waits' : 'they wait'} for you to open and Send (or .eml)`,
    failed.length > 0 && `${failed.length} failed: ${failed[0]?.error}`,
  ];
  showToast({
    kind: failed.length ? 'warning' : handedOff || reviews.length ? 'info' : 'success',
    title: 'Done',
    msg: parts.filter(Boolean).join(' · '),
  });
  await reload();
}

async function draftOf(id: string): Promise<string> {
  const queue = await ask(proposalQueue, {});
  return (queue.ok && queue.pending.find((one) => one.id === id)?.action?.draftId) || '';
}

async function saveAsEml(draftId: string): Promise<void> {
  const answer = await ask(readDraft, { id: draftId });
  if (!answer.ok) throw new Error(answer.error);
  const { to = '', cc = '', bcc = '', subject = '', body = '', bodyHtml, attachments = [], answers } = answer.draft;
  const html = bodyHtml || `${_inboxTextToHtml(body)}<br><br>${await on._mailSignatureHtml()}`;
  // The file stays in the thread that it answers, and the open composer in its own.
  const { _zvReplyRef } = on;
  on._zvReplyRef = answers ?? null;
  const saving = on._ddBuildAndDownloadEml(to, subject, html, '', { reply: true, attachments, cc, bcc });
  on._zvReplyRef = _zvReplyRef;
  await saving;
}

const cantSend = 'zovira can’t send from your address on its own: send it from the composer';

/** Opens the proposal's mail in the composer, whose own send tells the queue of it. */
async function edit(id: string, { draftId, _qvlHandoff, why = cantSend }: ActOptions): Promise<void> {
  if (_qvlHandoff) showToast({ kind: 'info', title: 'Not sent yet', msg: `${why}.` });
  await on._inboxOpenDraft(draftId || (await draftOf(id)));
}

/** Gives false when the card stays. */
async function act(id: string, verb: Verb, options: ActOptions): Promise<boolean> {
  const { draftId } = options;
  if (verb === 'edit') {
    await edit(id, options);
    return false;
  }
  if (verb === 'eml') await saveAsEml(draftId || (await draftOf(id)));
  const answer = await ask(actOnProposal, { verb, id });
  if (!answer.ok) sayFailed(answer.error, 'Not done');
  else if (answer.handoff) await edit(id, { draftId: answer.draftId ?? '', _qvlHandoff: true, why: answer.note });
  else showToast({ kind: verb === 'skip' ? 'info' : 'success', title: capital(answer.note) });
  await reload();
  return !(answer.ok && answer.handoff);
}

interface ActOptions {
  /** Looked up when absent. */
  draftId?: string;
  /** The mail was not sent, and waits in the composer; `why` says so in a sentence. */
  _qvlHandoff?: boolean;
  why?: string;
}

const cardsInView = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('.qvl-item')].filter((card) => card.checkVisibility());

export async function _qvlAct(id: string, verb: Verb, options: ActOptions = {}, button?: HTMLButtonElement): Promise<void> {
  const at = cardsInView().findIndex((card) => card.contains(button ?? null));
  const done = atWork(button, 'Working…');
  // The next card is another person's mail.
  await takeOff(id, () => act(id, verb, options)).catch((failure: Error) => sayFailed(failure.message, 'Not done'));
  done();
  // Who works by keyboard goes on at the card that came up, and not on its button: Enter may still be held down.
  const cards = at < 0 || document.activeElement !== document.body ? [] : cardsInView();
  (cards[at] ?? cards.at(-1))?.focus({ preventScroll: true });
}
