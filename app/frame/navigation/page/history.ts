import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { _navResolvePanelId } from '../shared/default-items.ts';
import { followInBrowser, noteInBrowser } from './browser-history.ts';
import { _zvModeGatePanel } from './mode.ts';
import { pageLabel } from './names.ts';
import { _recentlyViewed } from './recent.ts';
import { isSame, type Stop } from './stop.ts';

export let _navCur: Stop | null = null;
export const _navStack: Stop[] = [];
/** The way forward, the nearest stop last. */
export const _navFwd: Stop[] = [];
/** The last page that the user chose: where Back leads from a record that was opened first. */
export let _zvLastUserPanel = '';

const mostBack = 60;
const mostForward = 40;

/** Whoever makes a hop of its own raises these flags around it. */
interface Flags {
  /** Nothing is tracked. */
  _navSuppress: boolean | number;
  /** Set just before a record opens: what the page that it opens from is called on the way back. */
  _pendingNavOrigin: { panel: string; label: string } | null;
  /** The window goes over its stops again, so the way forward stays. */
  _navReplaying: boolean | number;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Flags {}
}
Object.assign(window, { _navSuppress: false, _navReplaying: false, _pendingNavOrigin: null } satisfies Flags);

function push(stops: Stop[], stop: Stop, most: number): void {
  stops.push(stop);
  if (stops.length > most) stops.shift();
}

export function _navTrack(stop: Stop): void {
  console.debug('[nav] track', stop, on._navSuppress, _navCur, _navStack.length);
  if (on._navSuppress || isSame(stop, _navCur)) return;
  const origin = on._pendingNavOrigin;
  on._pendingNavOrigin = null;
  if (_navCur?.kind === 'panel' && _navCur.panel === origin?.panel) _navCur = { ..._navCur, label: origin.label };
  if (_navCur) push(_navStack, _navCur, mostBack);
  if (!on._navReplaying) _navFwd.length = 0;
  noteInBrowser(stop, Boolean(_navCur));
  _navCur = stop;
  if (stop.kind === 'panel' && stop.panel) _zvLastUserPanel = stop.panel;
}

/** The records of a type that are gone, or all those of a type whose page is gone: no way leads back to them. */
export function _navForget(type: string, ids: readonly string[]): void {
  const isGone = (stop: Stop | null): boolean =>
    stop?.kind === 'entity' && (type === 'panel' ? ids.includes(`custom:${stop.type}`) : stop.type === type && ids.includes(stop.id));
  for (const stops of [_navStack, _navFwd]) stops.splice(0, Infinity, ...stops.filter((stop) => !isGone(stop)));
  if (isGone(_navCur)) _navCur = null;
}

/** The record where the window is turned out to be of another type, or to be part of another record. */
export function _navRetype(type: string, id?: string): void {
  if (_navCur?.kind === 'entity') _navCur = { ..._navCur, type, ...(id && { id }) };
}

/** Takes the last stop that leads elsewhere: the mode may have changed since, and a page have gone with its pack. */
function takeLast(stops: Stop[]): Stop | undefined {
  for (let stop = stops.pop(); stop; stop = stops.pop()) {
    if (stop.kind === 'panel') stop = { ...stop, panel: _zvModeGatePanel(_navResolvePanelId(stop.panel)) };
    if (!isSame(stop, _navCur) && (stop.kind === 'entity' || panelOf(stop.panel))) return stop;
  }
  return undefined;
}

/** Opens a stop without tracking the way there; false when that fails. */
export function open(stop: Stop): boolean {
  _navCur = stop;
  on._navSuppress = true;
  try {
    if (stop.kind === 'panel') void on.goPanel(stop.panel);
    else void on._navOpenEntity(stop);
    return true;
  } catch (error) {
    console.warn('[nav] could not open', stop, error);
    return false;
  } finally {
    on._navSuppress = false;
  }
}

export function _navGoBack(): boolean {
  console.debug('[nav] back requested', _navCur, _navStack);
  if (_navStack.length && _navCur && !isSame(_navFwd.at(-1), _navCur)) push(_navFwd, _navCur, mostForward);
  const stop = takeLast(_navStack);
  if (stop) followInBrowser(-1);
  if (stop) return open(stop);
  return _navCur?.kind !== 'panel' && _zvLastUserPanel !== '' && open({ kind: 'panel', panel: _zvLastUserPanel });
}

export function _navGoFwd(): boolean {
  const stop = takeLast(_navFwd);
  if (!stop) return false;
  if (_navCur) push(_navStack, _navCur, mostBack);
  followInBrowser(1);
  return open(stop);
}

const recordNames: Record<string, string> = { contact: 'Contact', company: 'Company', opportunity: 'Opportunity', lead: 'Lead' };

/** The words of the crumb that leads back to a stop. */
export function _navLocLabel(stop: Stop | null | undefined): string {
  if (!stop) return '';
  if (stop.kind === 'panel') return stop.label || (stop.panel && pageLabel(stop.panel));
  const visit = _recentlyViewed.find((entry) => entry.type === stop.type && String(entry.id) === String(stop.id));
  return visit?.label ?? recordNames[stop.type] ?? stop.type.replaceAll('_', ' ');
}
