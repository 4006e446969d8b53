import { on, type Handlers } from '#core/page/handlers.ts';
import { here } from './opened-as.ts';

/** What one window asks another to open. */
export type OpenRequest =
  | { kind: 'entity'; entityType: string; id: string }
  | { kind: 'company'; id: string }
  | { kind: 'panel'; panel: string }
  | { kind: 'place'; place: Parameters<Handlers['_handleCmdNavigation']>[0] };

/** Another window of the app, as it announced itself. */
export interface Peer {
  window: string;
  role: string;
  /** What it shows, in words. */
  shows: string;
  usedAt: number;
}
type Said =
  | ({ t: 'here' } & Peer)
  | { t: 'who' }
  | { t: 'gone'; window: string }
  | { t: 'open'; to: string; window: string; mid: string; msg: OpenRequest }
  | { t: 'ack'; mid: string }
  | { t: 'focus'; to: string; window: string };

const answerMs = 300;
/** A window that is there but busy, as on a slow computer, may answer this late. */
const longestAnswerMs = 5000;
const own = crypto.randomUUID();
const peers = new Map<string, Peer>();
const waiting = new Map<string, (taken: boolean) => void>();
let channel: BroadcastChannel | undefined;
let usedAt = Date.now();
let listener: Listener;

export interface Listener {
  open(msg: OpenRequest): void;
  comeForward(): void;
  /** Other windows came, went, or show something else. */
  peersChanged(): void;
}

/** A random text of small letters and digits. */
export function randomText(length: number): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(length)), (byte) => (byte % 36).toString(36)).join('');
}

/** The other windows, the one used last at the end. */
export function otherWindows(): Peer[] {
  return [...peers.values()].toSorted((a, b) => a.usedAt - b.usedAt);
}

function windowOf(role: string): Peer | undefined {
  return role === here.role ? undefined : otherWindows().findLast((peer) => peer.role === role);
}

/** The first of the roles that another window has now. */
export function presentRole(roles: string[]): string | undefined {
  return roles.find(windowOf);
}

function say(message: Said): void {
  channel?.postMessage(message);
}

export function announce(): void {
  say({ t: 'here', window: own, role: here.role, shows: on._navLocLabel(on._navCur), usedAt });
}

function hear(said: Said): void {
  if (said.t === 'who') announce();
  else if (said.t === 'ack') waiting.get(said.mid)?.(true);
  else if (said.t === 'here') {
    peers.set(said.window, said);
    listener.peersChanged();
  } else if (said.t === 'gone') forget(said.window);
  else if (said.window !== own) return;
  else if (said.t === 'focus') listener.comeForward();
  else {
    say({ t: 'ack', mid: said.mid });
    listener.open(said.msg);
  }
}

function forget(window: string): void {
  if (peers.delete(window)) listener.peersChanged();
}

/** Each window holds a lock of this name for as long as it lives. */
const lifeOf = (window: string): string => `zovira-window ${window}`;

async function lives(window: string): Promise<boolean> {
  const { held = [] } = await navigator.locks.query();
  return held.some(({ name }) => name === lifeOf(window));
}

/** Makes this window known to the others; once is enough. */
export function joinBus(given: Listener): void {
  if (channel) return;
  listener = given;
  channel = new BroadcastChannel('zovira-windows');
  channel.onmessage = ({ data }: MessageEvent<Said>) => hear(data);
  void navigator.locks.request(lifeOf(own), () => new Promise(() => {}));
  addEventListener('focus', () => {
    usedAt = Date.now();
    announce();
  });
  addEventListener('pagehide', () => say({ t: 'gone', window: own }));
  announce();
  say({ t: 'who' });
}

/** Brings the window of a role to the front, or one certain window. */
export function raise(role: string, window: string | undefined = windowOf(role)?.window): void {
  if (window) say({ t: 'focus', to: role, window });
}

/** Sends an open to the first of the roles that is there; true once that window took it. */
export async function _zvBusSend(roles: string[], msg: OpenRequest): Promise<boolean> {
  const role = presentRole(roles);
  const target = role && windowOf(role);
  if (!channel || !target) return false;
  const mid = `m${randomText(7)}`;
  const answered = new Promise<boolean>((done) => {
    waiting.set(mid, done);
    setTimeout(async () => {
      if (await lives(target.window)) setTimeout(done, longestAnswerMs - answerMs, false);
      else done(false);
    }, answerMs);
  });
  try {
    say({ t: 'open', to: role, window: target.window, mid, msg });
    const taken = await answered;
    // It closed without a word, or hangs: nobody waits for it again until it speaks.
    if (!taken) forget(target.window);
    return taken;
  } catch {
    return false;
  } finally {
    waiting.delete(mid);
  }
}
