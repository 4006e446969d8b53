// The bar and the panel of the zone that is open.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { showConfirm } from '#core/page/questions.ts';
import { agreeOnZone, netZoneDetail, type AgreementStep, type Detail } from '../shared/net-zone.ts';
import { bar, cards, historySection, panel, proposal } from './agreements-markup.ts';
import { sayRefused, whilePressed } from './state.ts';

const refreshMs = 20_000;

interface State {
  id: string;
  detail?: Detail;
  isProposing: boolean;
  /** The agreement whose wording is being changed. */
  editing: string;
  timer?: ReturnType<typeof setInterval>;
}
let state: State = { id: '', isProposing: false, editing: '' };
const drawn = new WeakMap<Element, string>();

const byId = (id: string): HTMLElement | null => document.querySelector(`#zvNzView #${id}`);
const control = (place: string, name: string): HTMLInputElement | null | undefined => byId(place)?.querySelector(`[name="${name}"]`);
const wordingIn = (place: string): { title: string; text: string } => ({
  title: control(place, 'title')?.value.trim() ?? '',
  text: control(place, 'text')?.value.trim() ?? '',
});

export function isWriting(): boolean {
  return state.editing !== '' || Object.values(wordingIn('zvNzAgreeForm')).some(Boolean);
}

function draw(id: string, { text }: Html): void {
  const place = byId(id);
  if (!place || drawn.get(place) === text) return;
  place.innerHTML = text;
  drawn.set(place, text);
}

/** A place that is being typed in is drawn only when it is `opened`. */
function paint(opened?: 'form' | 'cards'): void {
  const { detail, isProposing, editing } = state;
  if (!detail) return;
  draw('zvNzAgreeBar', bar(detail));
  if (!isProposing || opened === 'form') draw('zvNzAgreeForm', proposal(detail, isProposing));
  if (!editing || opened === 'cards') draw('zvNzAgreeCards', cards(detail, editing));
  draw('zvNzAgreeHistory', historySection(detail));
}

async function load(): Promise<void> {
  const asked = state;
  const answer = await ask(netZoneDetail, { id: asked.id });
  if (answer.ok) asked.detail = answer;
  paint();
}

export async function _zvNzAgreeMount(id: string): Promise<void> {
  clearInterval(state.timer);
  state = { id, isProposing: false, editing: '' };
  const view = document.getElementById('zvNzView');
  if (!view) return;
  if (!byId('zvNzAgreeBar')) {
    view.querySelector('.nz-head')?.insertAdjacentHTML('beforeend', '<div id="zvNzAgreeBar" class="nz-line"></div>');
    view.querySelector('.nz-stage')?.insertAdjacentHTML('beforeend', panel().text);
  }
  byId('zvNzAgreePanel')?.toggleAttribute('hidden', true);
  state.timer = setInterval(() => {
    if (!view.isConnected) clearInterval(state.timer);
    else if (!document.hidden) void load();
  }, refreshMs);
  await load();
}

export function _zvNzAgreeToggle(): void {
  if (byId('zvNzAgreePanel')?.toggleAttribute('hidden') === false) void load();
}

export function _zvNzAgreeForm(isShown: boolean): void {
  state.isProposing = isShown;
  paint('form');
  control('zvNzAgreeForm', 'title')?.focus();
}

export function _zvNzAgreeEdit(agreeId: string): void {
  state.editing = agreeId;
  paint('cards');
  control('zvNzAgreeCards', 'text')?.focus();
}

/** A step that is refused leaves the panel as it is. */
async function post(step: AgreementStep, pressed: Element | undefined, done: string): Promise<void> {
  const asked = state;
  const answer = await whilePressed(pressed, ask(agreeOnZone, { id: asked.id, ...step }));
  if (!answer.ok) return sayRefused('Not sent', answer);
  on.showToast({ kind: 'success', title: done });
  if (step.action === 'new') asked.isProposing = false;
  if (step.action === 'edit') asked.editing = '';
  await load();
}

export async function _zvNzAgreeNew(pressed?: Element): Promise<void> {
  const wording = wordingIn('zvNzAgreeForm');
  const fromPricing = control('zvNzAgreeForm', 'fromPricing')?.checked ?? false;
  const need = Array.from(document.querySelectorAll<HTMLInputElement>('#zvNzAgreeForm [name="need"]:checked'), ({ value }) => value);
  if (!wording.title && !fromPricing) on.showToast({ kind: 'warn', title: 'Give it a title' });
  else if (!need.length) on.showToast({ kind: 'warn', title: 'Pick who has to agree' });
  else await post({ action: 'new', ...wording, fromPricing, need }, pressed, 'Proposed');
}

export async function _zvNzAgreeSign(agreeId: string, hash: string, pressed?: Element): Promise<void> {
  const title = state.detail?.agreements.find(({ id }) => id === agreeId)?.title || 'this';
  const line = 'You are agreeing to this exact wording, signed by this computer. If the wording changes later, you will be asked again.';
  if (await showConfirm(`Agree to “${title}”?`, [line], 'I agree')) await post({ action: 'sign', agreeId, hash }, pressed, 'Agreed');
}

export function _zvNzAgreeEditSave(agreeId: string, pressed?: Element): Promise<void> {
  return post({ action: 'edit', agreeId, ...wordingIn('zvNzAgreeCards') }, pressed, 'Wording changed');
}
