/** What the walkthrough's controls do, but for those of the page's blocks. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { holds } from '#core/shared/searched.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import type { TeamPerson } from '#zones/hub/shared/payload.ts';
import { publishZone } from '#zones/hub/shared/zone.ts';
import { readDraft, readPrefill, saveDraft, type Snapshot } from '../../shared/routes.ts';
import { listTemplates } from '../../shared/templates.ts';
import { _rbDraftApply, _rbDraftDrop, _rbDraftPending } from '../drafts.ts';
import { keyOf } from '../people.ts';
import { byId, tell } from '../state.ts';
import { znErr } from './happens.ts';
import { forgetPreview, znPvSend, znPvSoon } from './preview.ts';
import { drawn, emptyOptions, isUp, mine, type Options, optionsOf, stage, znBody, type ZnView } from './state.ts';

const mostOfType = 6;
const mostHits = 8;

function focusEnd(id: string): void {
  const box = byId(id);
  box?.focus();
  box?.setSelectionRange(box.value.length, box.value.length);
}

export function openZn(who = ''): void {
  const at = stage();
  at.setBusy(false);
  at.takeBack();
  const view: ZnView = {
    view: 'zn',
    step: 1,
    said: `create a prospect zone${who ? ` for ${who}` : ''}`,
    q: '',
    hits: undefined,
    draftAt: '',
    live: false,
    o: emptyOptions(),
    tpls: [],
    teamQ: '',
    teamHits: undefined,
    pvAs: '',
    viewers: [],
    pvKeys: '',
    adding: false,
    busy: false,
    error: '',
  };
  at.show(view);
  void ask(listTemplates, {}).then((answer) => {
    if (!answer.ok || mine() !== view) return;
    view.tpls = answer.templates;
    if (view.step === 3) at.render();
  });
  if (who) _zvsZnFind(who);
}

async function findEither(q: string): Promise<RecordHit[] | undefined> {
  const found = await Promise.all(
    (['company', 'contact'] as const).map(async (type) => {
      const answer = await ask(recordSearch, { type, q, mode: 'work' });
      return answer.ok ? answer.results.filter((hit) => hit.entityType === type && !hit.otherSide).slice(0, mostOfType) : undefined;
    }),
  );
  return found.some((hits) => hits) ? found.flatMap((hits) => hits ?? []) : undefined;
}
const finding = typedSearch(220, findEither, (hits) => {
  const view = mine();
  if (!view) return;
  drawn(view, { hits, error: hits ? '' : 'The search did not answer. Type again in a moment.' });
  // Whoever types elsewhere meanwhile, such as to the assistant, stays there.
  if (!document.activeElement?.matches('input, textarea, [contenteditable]')) focusEnd('zvsZnQ');
});

export function _zvsZnFind(text: string): void {
  const view = mine();
  if (!view) return;
  view.q = text;
  finding.cancel();
  if (text.trim().length >= 2) {
    if (!byId('zvsZnQ')?.value) stage().render();
    return finding.search(text.trim());
  }
  drawn(view, { hits: undefined });
  focusEnd('zvsZnQ');
}

export async function _zvsZnPick(type: string, id: string, name: string): Promise<void> {
  const view = mine();
  if (!view || view.busy) return;
  finding.cancel();
  drawn(view, { busy: true, error: '' });
  const key = { entityType: type, entityId: id };
  const [pf, draft] = await Promise.all([ask(readPrefill, key), ask(readDraft, key)]);
  // Whoever comes back to it can pick again.
  if (mine() !== view) return void (view.busy = false);
  if (!pf.ok) return drawn(view, { busy: false, error: pf.error || 'Could not read that record.' });
  const ent = { type, id, name: name || pf.company?.name || '' };
  forgetPreview();
  drawn(view, {
    busy: false,
    ent,
    pf,
    draftAt: (draft.ok && draft.draft?.savedAt) || '',
    live: isUp(pf),
    o: optionsOf(pf, ent),
    hits: undefined,
    pvAs: '',
  });
  znPvSoon(true);
}

/** Leaves the record for another one. */
export function _zvsZnUnpick(): void {
  const view = mine();
  if (!view || view.busy) return;
  delete view.ent;
  delete view.pf;
  drawn(view, { o: emptyOptions(), step: 1, error: '' });
  focusEnd('zvsZnQ');
}

export function _zvsZn<Key extends keyof Options>(key: Key, given: Options[Key], redraw = false): void {
  const view = mine();
  if (!view || view.busy) return;
  view.o[key] = given;
  if (redraw) stage().render();
  znPvSoon();
}

/** Ticks somebody of their side, of the user's or of a partner's. */
export function _zvsZnTick(side: 'cons' | 'partners' | 'team', key: string, isOn: boolean): void {
  const view = mine();
  if (!view || view.busy) return;
  if (side === 'team') for (const one of view.o.team) one.on = keyOf(one) === key ? isOn : one.on;
  else view.o[side][key] = isOn;
  znPvSoon();
}

export function _zvsZnTeamFind(text: string): void {
  const view = mine();
  if (!view?.pf) return;
  const wanted = text.trim().toLowerCase();
  const known = new Set(view.o.team.map(keyOf));
  const fits = (one: TeamPerson): boolean => !known.has(keyOf(one)) && holds([one.name, one.email, one.role].join(' '), wanted);
  drawn(view, { teamQ: text, teamHits: wanted.length < 2 ? undefined : view.pf.orgRoster.filter(fits).slice(0, mostHits) });
  focusEnd('zvsZnTQ');
}
export function _zvsZnTeamAdd(at: number): void {
  const view = mine();
  const found = view?.teamHits?.[at];
  if (!view || !found) return;
  view.o.team.push({ ...found, on: true });
  drawn(view, { teamQ: '', teamHits: undefined });
  znPvSoon();
}

export function _zvsZnAs(ref: string): void {
  const view = mine();
  if (!view) return;
  view.pvAs = ref;
  znPvSend(view);
}

export function _zvsZnStep(to: number): void {
  const view = mine();
  if (!view || view.busy) return;
  const failed = to > view.step ? znErr(view, to) : undefined;
  drawn(view, failed ?? { step: to, error: '' });
}

/** The result tells of the zone as it stands now. */
async function readResult(view: ZnView): Promise<void> {
  const { id: entityId, type: entityType } = view.ent!;
  const after = await ask(readPrefill, { entityType, entityId });
  if (after.ok) drawn(view, { pf2: after });
}

export async function _zvsZnGo(): Promise<void> {
  const view = mine();
  if (!view?.ent || view.busy) return;
  const failed = znErr(view, 7);
  if (failed) return drawn(view, failed);
  drawn(view, { busy: true, busyText: 'Publishing…', error: '' });
  const answer = await ask(publishZone, { ...znBody(view), rawBlocks: view.o.blocks });
  if (!answer.ok) return drawn(view, { busy: false, error: `It didn’t publish: ${answer.error || 'unknown error'}` });
  drawn(view, { busy: false, result: { id: answer.id, url: answer.url }, step: 7 });
  await readResult(view);
}

/** The choices as the builder's own draft holds them; it never holds the password. */
function snapshotOf({ o, pf }: ZnView): Snapshot {
  const texts: [id: string, text: string][] = [
    ['roomTitle', o.title],
    ['roomGoalDate', o.goalDate],
    ['roomGoalLabel', o.goalLabel],
    ['roomAgenda', o.agenda],
    ['roomExpires', o.expires],
    ['roomPrivacy', o.privacy],
    ['roomPrivacyUrl', o.privacyUrl],
    ['roomPrivacyLabel', o.privacyLabel],
    ['roomLogoMine', o.logoMine],
    ['roomLogoTheirs', o.logoTheirs],
    ['roomAccent', o.accent],
    ['roomPhone', o.phone],
    ['roomTeam', o.extras],
  ];
  return {
    v: 1,
    blocks: o.blocks,
    fields: [
      ...texts.map(([id, v]) => ({ k: `id:${id}`, v })),
      ...(pf?.contacts ?? []).map(({ id }) => ({ k: `cls:roomCon:${id}`, c: o.cons[id] === true })),
      ...(pf?.partnerRoster ?? []).map(({ id }) => ({ k: `cls:roomPartner:${id}`, c: o.partners[id] === true })),
      ...o.team.map((one) => ({ k: `cls:roomTeamPick:${keyOf(one)}`, c: one.on })),
    ],
  };
}

/** Goes on in the zone builder with all that was chosen here. */
export async function _zvsZnFull(): Promise<void> {
  const view = mine();
  if (!view?.ent || view.busy) return;
  const { ent, o } = view;
  drawn(view, { busy: true, error: '' });
  const saved = await ask(saveDraft, { entityType: ent.type, entityId: ent.id, snapshot: snapshotOf(view) });
  // Without its draft, the builder would open with older work, or none.
  if (!saved.ok) return drawn(view, { busy: false, error: `Your work could not be carried over, so it stays here: ${saved.error}` });
  drawn(view, { busy: false });
  try {
    await on._roomOpen(ent.id, ent.type);
  } catch (error) {
    return tell('error', 'Could not open the builder', (error as Error).message);
  }
  if (_rbDraftPending?.snapshot) {
    _rbDraftApply(_rbDraftPending.snapshot);
    _rbDraftDrop();
  }
  const password = byId('roomPassword');
  if (password && o.pwMode === 'new' && o.password) password.value = o.password;
}

/** Opens the zone's own invites. */
export async function _zvsZnInvite(): Promise<void> {
  const view = mine();
  if (!view?.result) return;
  await on._roomInvitesOffer(view.result.id);
  byId('roomInvitesModal')?.addEventListener('close', () => void readResult(view));
}
