// Opening a zone in the builder, publishing it, and taking it down.
import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { gliding } from '#core/page/gliding.ts';
import { on } from '#core/page/handlers.ts';
import { keep } from '#core/page/kept.ts';
import { goTo, revealPanel, shownPanel } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import type { PublishBody } from '#zones/hub/shared/payload.ts';
import { publishZone, unpublishZone } from '#zones/hub/shared/zone.ts';
import { _roomBlocksFromLegacy, startWith } from '../shared/blocks.ts';
import { readPrefill } from '../shared/routes.ts';
import { _rbDraftBoot, flush, rest, resume } from './drafts.ts';
import { _roomCollectBody, formHtml, syncForm } from './form.ts';
import { leaveLaunched } from './launch/dock.ts';
import { _roomBlocks, _roomState, byId, drawing, holdBlocks, holdZone, openEditor, tell, type RoomState } from './state.ts';

export interface Opening {
  /** The id of the element to draw into, in place of the builder's own page. */
  mount?: string;
  /** The form alone, without Back and without the preview beside it. */
  inline?: boolean;
  /** With `inline`: the preview stands beside the form all the same, in a place that has the room for both. */
  live?: boolean;
  variant?: string;
  /** Which of the record's zones, where it has several. */
  roomId?: string;
}

const fullPage = 'roomBuilderMount';
let openings = 0;

export function _zvRbOthers(hostIds: string[], target: string): string[] {
  return [...new Set(hostIds)].filter((id) => id !== target);
}

/** Closes the editors in all other hosts, their work kept as a draft; gives their number. */
export function _zvRbOneEditor(mountId: string = fullPage): number {
  const parts = [...document.querySelectorAll('#rbCanvas, #rbLeft, #roomTitle')];
  const stale = _zvRbOthers(
    parts.flatMap((part) => part.closest(`[data-rb-host], #${fullPage}, #companyRoomEditor`)?.id ?? []),
    mountId,
  );
  if (stale.length) flush();
  for (const host of stale.flatMap((id) => byId<HTMLElement>(id) ?? [])) {
    host.replaceChildren();
    host.removeAttribute('data-rb-host');
    if (host.id === 'companyRoomEditor') host.hidden = true;
  }
  byId(mountId)?.setAttribute('data-rb-host', '1');
  return stale.length;
}

function showFullPage(): void {
  const place = revealPanel('roombuilder');
  if (!byId(fullPage)) place?.append(Object.assign(document.createElement('div'), { id: fullPage }));
}

async function readDeals(state: RoomState): Promise<void> {
  const id = state.pf.company?.id;
  const answer = id ? await ask(recordDeals, { id, type: 'company' }) : undefined;
  if (!answer?.ok) return;
  state.opps = answer.links
    .map((deal) => ({ id: deal.id, name: deal.name || 'Deal', stage: firstText(deal.record, 'stage') }))
    .filter((deal) => deal.id && isOpen(deal));
}

function edited({ type, target }: Event): void {
  on._rbLiveKick();
  on._rbDraftTouch();
  if (type !== 'change') return;
  // A press on another record leaves the field, and takes the form away with it.
  void on._rbDraftSaveNow();
  if (!(target instanceof Element) || !target.matches('.rbP')) return;
  on._rbPeopleCounts();
  on._rbRender();
}

export async function open(entityId: string, entityType: string, { mount, inline, live, variant = '', roomId }: Opening): Promise<void> {
  const turn = ++openings;
  const answer = await ask(readPrefill, { entityType, entityId, ...(variant && { variant }), ...(roomId && { roomId }) });
  if (turn !== openings) return;
  if (!answer.ok) throw new Error(answer.error);
  if (mount && !byId(mount)) throw new Error('The place for the editor is gone.');
  await rest();
  if (turn !== openings) return;

  const origin = (shownPanel() === 'roombuilder' ? _roomState?.origin : shownPanel()) || 'summary';
  if (!mount) showFullPage();
  _zvRbOneEditor(mount);
  const { room } = answer;
  holdZone({ companyId: entityId, entityType, variant, roomId: room?.id ?? '', pf: answer, origin, opps: [], mount, inline, live });
  if (!mount) leaveLaunched();
  holdBlocks(room?.rawBlocks ? structuredClone(room.rawBlocks) : startWith(_roomBlocksFromLegacy(room?.content ?? {}), answer.start));
  openEditor('');
  const host = byId<HTMLElement>(mount ?? fullPage);
  if (host) host.innerHTML = formHtml().text;
  for (const type of ['input', 'change']) byId('rbLeft')?.addEventListener(type, edited);
  byId('rbLooks')?.addEventListener('click', edited);
  // After a restart the builder holds no zone, so the page to come back to is the one before it.
  if (!mount) void on.goPanel('roombuilder').then(() => keep('zovira_active_panel', origin, 'sessionStorage'));
  void readDeals(_roomState);
  void on._roomTplLoad();
  syncForm();
  on._rbLiveKick(true);
  await _rbDraftBoot();
  if (answer.news?.length) tell('info', 'The page follows its record', `New here: ${answer.news.join(', ')}. Publish to show it.`);
}

export async function _roomBuilderBack(): Promise<void> {
  flush();
  const { origin, entityType, companyId } = _roomState;
  _roomState.origin = '';
  const isRecords = entityType === 'buyer_zone' || (origin === 'companies' && ['company', 'contact'].includes(entityType));
  // A home buyer's page is only ever opened from its record.
  if (isRecords) await on._openEntityPage(entityType, companyId);
  else goTo(origin || 'summary');
}

export async function _roomBuilderToShares(): Promise<void> {
  flush();
  on._zvSharesTabNext('main');
  await on.goPanel('shared-accounts');
  byId<HTMLElement>('saProspectRooms')?.scrollIntoView({ behavior: gliding(), block: 'start' });
}

/** Draws the zone as it stands now, unless the user has gone on to something else. */
async function reopen(state: RoomState): Promise<void> {
  const { companyId, entityType, mount, inline, live, variant, roomId } = state;
  if (state !== _roomState || !byId('rbLeft')) return;
  if (!mount && shownPanel() !== 'roombuilder') return byId(fullPage)?.replaceChildren();
  const note = byId('roomInvNote')?.value ?? '';
  await on._roomOpen(companyId, entityType, { mount, inline, live, variant, roomId }).catch((error: Error) => {
    resume();
    tell('error', 'Could not open the zone again', error.message);
  });
  // It belongs to no publish, but to the invites that are still to go.
  const box = byId('roomInvNote');
  if (box) box.value ||= note;
}

/** Another window may have published the zone since this form was drawn, or since the draft in it was written. */
async function mayReplace({ entityType, entityId, variant, roomId, basedOn = '' }: PublishBody): Promise<boolean> {
  const stored = await ask(readPrefill, { entityType, entityId, variant, roomId });
  if (!stored.ok || (stored.room?.writtenAt ?? '') <= basedOn) return true;
  const lines = [
    'What you see here was begun before that, and would take the place of what is live now.',
    'To keep what is live, cancel and open the zone again. Your work here stays as a draft.',
  ];
  return showConfirm('This zone was published meanwhile', lines, 'Publish this instead');
}

/** What else shows whether the zone is live follows. The Shares page does so by itself, from the table of zones. */
function showOnRecord({ entityType, companyId }: RoomState): void {
  void on._roomTabStatus(companyId);
  if (entityType === 'buyer_zone') void on._bzAfterPublish?.(companyId);
}

interface Publishing {
  /** Keeps back what is offered after a publish, for those who publish in the middle of something. */
  quiet?: boolean;
  /** The addresses of those who are written to about it. */
  told?: string[];
  /** Says why it did not go out, in place of a notice. */
  failed?(why: string): void;
}

/** Publishes the zone as the form has it, and draws it as it is then. Gives whether it went out. */
async function publishForm(
  state: RoomState,
  { quiet = false, told, failed = (why) => tell('error', 'Publish failed', why) }: Publishing,
  focusAgain: ReturnType<typeof rememberFocus>,
): Promise<boolean> {
  if (drawing.size) await Promise.allSettled(drawing.values());
  if (state !== _roomState) {
    tell('error', 'Not published', 'Another zone was opened while the pages of a document were still being drawn.');
    return false;
  }
  const body = { ..._roomCollectBody(), rawBlocks: _roomBlocks, told };
  await rest();
  const answer = (await mayReplace(body)) ? await ask(publishZone, body) : undefined;
  if (!answer?.ok) {
    if (state === _roomState) resume();
    if (answer) failed(answer.error);
    return false;
  }
  showOnRecord(state);
  const isForNobody = !body.contacts?.length && !body.team?.length && !body.partnerIds?.length;
  const links = isForNobody ? 'Copy link gives you the address to send.' : 'Each person has their own link beside their name.';
  if (!quiet) tell('success', 'Zone published', links);
  await reopen(state);
  // What is offered next gives the focus back to where it is now.
  if (document.activeElement === document.body) focusAgain(document);
  if (quiet) return true;
  void on._roomInvitesOffer(answer.id, true);
  // The builder may hold another zone by now.
  if (_roomState.roomId === answer.id) void on._zvZoneCampOffer(answer.id);
  return true;
}

export async function _roomPublish(pressed?: HTMLButtonElement, how: Publishing = {}): Promise<boolean> {
  const rail = byId<HTMLElement>('rbLeft');
  if (!rail || rail.inert) return false;
  const label = pressed?.textContent;
  const focusAgain = rememberFocus();
  const showBusy = (busy: boolean): void => {
    // What would be typed meanwhile would be lost when the form is drawn again.
    rail.inert = busy;
    if (pressed) Object.assign(pressed, { disabled: busy, textContent: busy ? 'Publishing…' : label });
  };
  showBusy(true);
  try {
    return await publishForm(_roomState, how, focusAgain);
  } finally {
    showBusy(false);
  }
}

export async function _roomUnpublish(): Promise<void> {
  const state = _roomState;
  const lines = [
    'The hosted page goes down immediately; the link stops working.',
    'Publish again any time — the same link comes back to life, so bookmarks survive.',
  ];
  if (!state.roomId || !(await showConfirm('Unpublish this zone?', lines, 'Unpublish'))) return;
  const progress = on.zvProgress.open({ title: 'Taking the page down', msg: 'Telling the page to stop…' });
  progress.stages([
    [1200, 'Waiting for the cloud…', 50],
    [4000, 'Almost there…', 85],
  ]);
  const answer = await ask(unpublishZone, { id: state.roomId });
  if (!answer.ok) {
    progress.fail(`Could not unpublish: ${answer.error}`);
    return tell('error', 'Unpublish failed', answer.error);
  }
  progress.done('The page is down. The same link revives when you publish again.');
  tell('success', state.entityType === 'buyer_zone' ? 'Rudi Zadu unpublished' : 'Room unpublished');
  showOnRecord(state);
  await reopen(state);
}
