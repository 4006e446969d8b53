// A zone's pictures travel apart from it: the payload names each by an address that ends in the hash of its bytes.
import type { MediaPass } from './operations.ts';

/** A smaller picture costs less where it stands than as a request of its own. */
export const ZM_MIN_BYTES = 1024;
export const ZM_DATA_RE: RegExp = /^data:(image\/[\w.+-]+);base64,/i;
export const ZM_URL_RE: RegExp = /^https?:\/\/\S+\/media\/([0-9a-f]{64})$/i;
export const longestAddress = 600;
/** A picture that was wanted within this time may belong to a page that is still on its way. */
export const youngMs: number = 7 * 86_400_000;

type Holder = Record<string, unknown>;
export interface Picture {
  mime: string;
  b64: string;
}
export interface FoundPicture extends Picture {
  parent: Holder;
  key: string;
}

export function pictureIn(text: string): Picture | undefined {
  const head = text.length >= ZM_MIN_BYTES && text.startsWith('d') ? ZM_DATA_RE.exec(text) : null;
  if (!head) return undefined;
  const b64 = text.slice(head[0].length).replace(/\s+/g, '');
  return /[^A-Za-z0-9+/=]/.test(b64) ? undefined : { mime: head[1]!.toLowerCase(), b64 };
}

function eachText(node: unknown, seen: Set<object>, visit: (text: string, parent: Holder, key: string) => void): void {
  if (typeof node !== 'object' || !node || seen.has(node)) return;
  seen.add(node);
  for (const [key, value] of Object.entries(node)) {
    if (typeof value === 'string') visit(value, node as Holder, key);
    else eachText(value, seen, visit);
  }
}

/** Every inline picture, in whatever field of whatever block. */
export function _zmCollect(node: unknown, out: FoundPicture[] = [], seen: Set<object> = new Set()): FoundPicture[] {
  eachText(node, seen, (text, parent, key) => {
    const picture = pictureIn(text);
    if (picture) out.push({ parent, key, ...picture });
  });
  return out;
}

/** Turns each address that carries a pass into the plain one, in place. */
export function canonIn<Payload>(payload: Payload): Payload {
  eachText(payload, new Set(), (text, parent, key) => {
    if (text.includes('/gate/')) parent[key] = text.replace(/\/gate\/[\w.-]+\/(?=[0-9a-f]{64}\b)/gi, '/media/');
  });
  return payload;
}

export function shape({ on, from = '', to = '' }: Partial<MediaPass>): MediaPass {
  return { on: on === true && from !== '' && to !== '', from, to };
}

/** The hashes of the stored pictures that a text names. */
export function mediaNamesIn(text: string): string[] {
  return Array.from(text.matchAll(/\/media\/([0-9a-f]{64})/g), ([, name]) => name!);
}
