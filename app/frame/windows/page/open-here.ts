import { bridge } from '#core/page/shell-bridge.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { _zvBusSend, type OpenRequest, presentRole, raise } from './bus.ts';
import { _zvInboxFrame, _zvWinFrame, here } from './opened-as.ts';

const handedOff = 'zv-open-here';
let armed = false;
/** What no other window took a moment ago. An opener may ask again on its way to the page: the user was told once. */
let staysHere = '';

export function comeForward(): void {
  if (bridge.zvFocusSelf) void bridge.zvFocusSelf();
  else window.focus();
}

async function carryOut(msg: OpenRequest): Promise<void> {
  comeForward();
  // The search may still stand here from before, and would cover the page.
  if (document.getElementById('cmdkOverlay')) on._cmdkClose();
  if (msg.kind === 'entity' && msg.entityType && msg.id) await on._openEntityPage(msg.entityType, msg.id);
  else if (msg.kind === 'panel' && msg.panel) await on.goPanel(msg.panel);
  else if (msg.kind === 'company' && msg.id) await on.openCompanyById(msg.id);
  else if (msg.kind === 'place') on._handleCmdNavigation(msg.place);
}

async function attempt(area: string, msg: OpenRequest): Promise<void> {
  try {
    await carryOut(msg);
  } catch (error) {
    console.error(`${area} failed: ${error instanceof Error ? error.message : error}`);
  }
}

/** Carries out an open that another window asked for. */
export function _zvBusOpen(msg: OpenRequest): Promise<void> {
  return attempt('[zvbus] open', msg);
}

/** Where the records go that are opened in this window, when that is another one. */
export function landingRole(): string | undefined {
  return _zvWinFrame && here.role !== 'records' ? presentRole(['records', 'main']) : undefined;
}

function openHereInstead(msg: OpenRequest, title: string, how = ''): false {
  staysHere = idOf(msg);
  showToast({ kind: 'warning', title, msg: `Opening it here instead.${how}` });
  return false;
}

function idOf(msg: OpenRequest): string {
  if (msg.kind === 'place') return JSON.stringify(msg.place);
  return msg.kind === 'panel' ? msg.panel : msg.id;
}

/** Asked before a record opens here; true when another window took it. */
export async function _zvRouteOpen(msg: OpenRequest): Promise<boolean> {
  const role = staysHere === idOf(msg) ? undefined : landingRole();
  if (!role) return false;
  if (await _zvBusSend([role], msg)) {
    raise(role);
    return true;
  }
  return openHereInstead(msg, 'The other window did not answer');
}

/** The main window takes what its inbox window hands over. */
export function _zvWinArm(): void {
  if (armed) return;
  armed = true;
  addEventListener('message', ({ origin, data }: MessageEvent<(OpenRequest & { type: string }) | null>) => {
    if (origin === location.origin && data?.type === handedOff) void attempt('[zvwin] hand-off', data);
  });
}

/** Hands an open from the inbox window to the window that opened it; true when it was handed over. */
export function _zvHandOff(msg: OpenRequest): boolean {
  if (!_zvInboxFrame || staysHere === idOf(msg)) return false;
  const main = window.opener as Window | null;
  if (!main || main.closed)
    return openHereInstead(msg, 'Main window is gone', ' Close this window and reopen the inbox from the app to reconnect.');
  try {
    main.postMessage({ ...msg, type: handedOff }, location.origin);
    main.focus();
    return true;
  } catch {
    return false;
  }
}

/** Records opened in a window beside the main one land where its bar says. */
export function sendOpensAway(): void {
  wrap('_openEntityPage', 'windows', (before) => async (type, id, record) => {
    const msg: OpenRequest = { kind: 'entity', entityType: type, id };
    const isReturn = Boolean(on._navSuppress);
    const taken = !isReturn && ((await _zvRouteOpen(msg)) || _zvHandOff(msg));
    staysHere = '';
    if (!taken) await before(type, id, record);
  });
  // So would the settings that a notice leads to, behind a mail that is being written.
  if (here.composer)
    wrap('_handleCmdNavigation', 'windows', (before) => async (place) => {
      if (await _zvBusSend(['main'], { kind: 'place', place })) raise('main');
      else before(place);
    });
  // A page that the chat leads to would open behind it, where nobody sees it.
  if (here.dock)
    wrap('goPanel', 'windows', (before) => async (name) => {
      const isTaken = name !== here.panel && (await _zvBusSend(['main'], { kind: 'panel', panel: name }));
      if (isTaken) raise('main');
      return !isTaken && before(name);
    });
}
