/** What the controls of the competitor's walkthrough do. */
import { ask, askWith } from '#core/page/ask.ts';
import type { TableName } from '#core/shared/records.ts';
import { fileDocument } from '#book/documents/shared/document.ts';
import { oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { findDeals, linkDeals, researchCompetitor } from '#insight/competitors/shared/competitor.ts';
import {
  addCompetitor,
  attachToCompetitor,
  competitorSetup,
  competitorSources,
  readCompetitorPage,
} from '#insight/competitors/shared/setup.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import { type CompetitorState as State, nothingYet, type Which } from './state.ts';
import { flow } from './walk.ts';

const idle = { busy: false, busyText: '' };
const typedIn = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value.trim() ?? '';

/** The state and the competitor that it is about, when a new piece of work may begin. */
function free(): { state: State; comp: Which & { name: string } } | undefined {
  const state = flow.mine();
  return state?.comp && !state.busy && !state.unread ? { state, comp: state.comp } : undefined;
}
const which = ({ type, id }: Which): Which => ({ type, id });

/** False when it can't be read any more. */
async function readSources(state: State): Promise<boolean> {
  const { comp } = state;
  if (!comp) return false;
  const answer = await ask(competitorSources, which(comp));
  // Another competitor may have been picked meanwhile.
  if (state.comp?.id !== comp.id) return false;
  if (!answer.ok) {
    flow.update(state, { ...idle, step: 1, error: kit.err(answer, 'That competitor could not be opened.') });
    return false;
  }
  const known = new Map(state.pages.map((page) => [page.url, page]));
  const pages = answer.pages.map((page) => known.get(page.url) ?? { ...page, state: '' as const, note: '' });
  flow.update(state, { src: answer, pages, comp: { ...comp, name: answer.competitor.name } });
  return true;
}

export async function _zvsCwPick(type: TableName, id: string): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy || state.unread) return;
  const name = state.list.find((one) => one.id === id)?.name ?? '';
  flow.update(state, {
    ...nothingYet(),
    comp: { type, id, name },
    error: '',
    step: 2,
    busy: true,
    busyText: 'Looking at what there is to read…',
  });
  if (!(await readSources(state))) return;
  flow.update(state, { ...idle, web: state.src?.web.can === true });
  const answer = await ask(findDeals, { type, id });
  if (state.comp?.id !== id) return;
  const { candidates, alreadyLinked } = answer.ok ? answer : { candidates: [], alreadyLinked: 0 };
  // Decided deals move the win rate.
  const pick = new Set(candidates.flatMap((deal) => (deal.outcome ? deal.id : [])));
  flow.update(state, { pick, deals: { candidates, alreadyLinked, note: answer.ok ? '' : kit.err(answer, 'Deals could not be read.') } });
}

export async function _zvsCwAdd(name: string = typedIn('zvsCwName'), website: string = typedIn('zvsCwSite')): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy || state.unread) return;
  if (name.trim().length < 2) return flow.update(state, { error: 'Give the competitor a name.' });
  flow.update(state, { busy: true, busyText: `Adding ${name.trim()}…`, error: '' });
  const answer = await ask(addCompetitor, { name: name.trim(), website });
  if (!answer.ok) return flow.update(state, { ...idle, error: kit.err(answer, 'It could not be added.') });
  const all = await ask(competitorSetup, {});
  flow.update(state, { ...idle, ...(all.ok && { list: all.competitors, suggest: all.suggest }) });
  if (flow.mine() === state) await _zvsCwPick(answer.type, answer.id);
}

export async function _zvsCwRead(at: number): Promise<void> {
  const state = flow.mine();
  const page = state?.pages[at];
  if (!state?.comp || !page || page.state === 'reading') return;
  const { comp } = state;
  Object.assign(page, { state: 'reading', note: '' });
  flow.update(state, {});
  const answer = await ask(readCompetitorPage, { ...which(comp), url: page.url });
  if (state.comp?.id !== comp.id) return;
  if (answer.ok) {
    const note = `${answer.title || answer.url} · ${kit.num(answer.chars)} characters, filed on ${state.comp.name}`;
    Object.assign(page, { state: 'done', note });
    state.done.push(`Read ${page.url}`);
  } else Object.assign(page, { state: 'failed', note: kit.err(answer, 'It could not be read.') });
  flow.update(state, {});
}

export async function _zvsCwSite(): Promise<void> {
  const [now, website] = [free(), typedIn('zvsCwSiteSet')];
  if (!now || !website) return;
  const { state, comp } = now;
  const answer = await ask(saveRecord, { type: comp.type, record: { id: comp.id, website } as object, existing: true });
  const error = answer.ok ? '' : kit.err(answer, 'The website was not saved.');
  if (await readSources(state)) flow.update(state, { error });
}

export async function _zvsCwUpload(input: HTMLInputElement): Promise<void> {
  const state = flow.mine();
  if (!state?.comp) return;
  const { comp, uploaded, done } = state;
  for (const file of input.files ?? []) {
    const row = { name: file.name, state: 'uploading' as 'uploading' | 'done' | 'failed', note: '' };
    uploaded.push(row);
    flow.update(state, {});
    const about = { entityType: comp.type, entityId: comp.id, filename: file.name, mimeType: file.type || 'application/octet-stream' };
    const answer = await askWith(fileDocument, about, file);
    if (answer.ok) done.push(`Uploaded ${file.name}`);
    Object.assign(row, answer.ok ? { state: 'done' } : { state: 'failed', note: kit.err(answer, 'not uploaded') });
    flow.update(state, {});
  }
  if (state.comp?.id === comp.id) await readSources(state);
}

/** Ticks a deal or a file, or takes its tick away. */
export function _zvsCwTick(among: 'pick' | 'files', id: string): void {
  flow.change((state) => state[among].delete(id) || state[among].add(id), false);
}

export async function _zvsCwAttach(): Promise<void> {
  const now = free();
  if (!now?.state.files.size) return;
  const { state, comp } = now;
  const answer = await ask(attachToCompetitor, { ...which(comp), docIds: [...state.files] });
  if (!answer.ok) return flow.update(state, { error: kit.err(answer, 'They could not be attached.') });
  state.done.push(`Attached ${answer.attached} of your files`);
  flow.update(state, { files: new Set(), error: '' });
  await readSources(state);
}

export async function _zvsCwLinkDeals(): Promise<void> {
  const now = free();
  if (!now?.state.pick.size) return;
  const { state, comp } = now;
  const oppIds = [...state.pick];
  const answer = await ask(linkDeals, { ...which(comp), oppIds });
  if (!answer.ok) return flow.update(state, { error: kit.err(answer, 'The deals could not be linked.') });
  state.done.push(`Linked ${kit.plural(oppIds.length, 'deal')}`);
  const candidates = state.deals?.candidates.filter(({ id }) => !oppIds.includes(id)) ?? [];
  const deals = state.deals && { ...state.deals, candidates };
  flow.update(state, { error: '', pick: new Set(), dealsLinked: state.dealsLinked + oppIds.length, deals });
}

async function readRecord(state: State, comp: Which): Promise<void> {
  const answer = await ask(oneRecord, which(comp));
  flow.update(state, answer.ok ? { rec: answer.record } : { error: kit.err(answer) });
}

export async function _zvsCwBuild(): Promise<void> {
  const now = free();
  if (!now) return;
  const { state, comp } = now;
  const { web, overwrite } = state;
  const busyText = `Reading ${web ? 'the web and ' : ''}everything on file for ${comp.name}… this can take a minute`;
  flow.update(state, { busy: true, busyText, error: '', research: undefined });
  const answer = await ask(researchCompetitor, { ...which(comp), web, overwrite });
  // Without an AI, or with nothing to read, the profile is written by hand.
  state.isAsked = true;
  if (!answer.ok) return flow.update(state, { ...idle, error: kit.err(answer, 'The research did not finish.') });
  state.done.push(`Built the profile: ${kit.plural(answer.filled.length, 'field')} filled`);
  flow.update(state, { research: answer, rec: undefined });
  await readRecord(state, comp);
  flow.update(state, idle);
}

function finish(state: State): void {
  const parts = state.done.length ? state.done.map((text) => ({ ok: true, text })) : [{ ok: true, text: 'Nothing changed.' }];
  flow.update(state, { parts, step: 5, error: '' });
}

export async function _zvsCwSave(thenStep: number): Promise<void> {
  const now = free();
  if (!now) return;
  const { state, comp } = now;
  const { edits } = state;
  const count = Object.keys(edits).length;
  if (!count) return _zvsCompStep(thenStep);
  flow.update(state, { busy: true, busyText: 'Saving…', error: '' });
  const answer = await ask(saveRecord, { type: comp.type, record: { id: comp.id, ...edits } as object, existing: true });
  if (!answer.ok) return flow.update(state, { ...idle, error: kit.err(answer, 'Your changes were not saved.') });
  state.done.push(`Saved your edits to ${kit.plural(count, 'field')}`);
  flow.update(state, { ...idle, edits: {}, rec: answer.record });
  await _zvsCompStep(thenStep);
}

export async function _zvsCompStep(to: number): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy || state.unread) return;
  if (to >= 5) return finish(state);
  // A website that was typed and not set is meant all the same.
  const typed = typedIn('zvsCwSiteSet');
  if (typed && typed !== state.src?.competitor.website) {
    await _zvsCwSite();
    if (state.error) return;
  }
  if (to === 4 && state.comp && !state.rec) await readRecord(state, state.comp);
  // Nobody edits what could not be read.
  if (to < 4 || state.rec || !state.comp) flow.step(to);
}

export function _zvsCwSet(key: 'web' | 'overwrite', isOn: boolean): void {
  flow.change((state) => (state[key] = isOn));
}
export function _zvsCwEdit(key: string, typed: string): void {
  flow.change(({ edits }) => (edits[key] = typed), false);
}
