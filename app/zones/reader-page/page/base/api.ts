import type { ReaderEnvelope, ReaderOperations, ReaderRefusal } from '#zones/hub/shared/operations.ts';
import { AUTH, authToken } from './account.ts';
import { notSent, previewRefusal } from './controls.ts';
import { randomId, zone } from './state.ts';

/** Set by the document, as it is served. */
declare const FN_URL: string;

type Op = keyof ReaderOperations;
type Sent<Name extends Op> = ReaderOperations[Name]['sent'] & Partial<ReaderEnvelope> & { preview?: number };
export type Answer<Name extends Op> = ({ ok: true } & ReaderOperations[Name]['answer']) | ReaderRefusal;

/** The one way to the service. It rejects where no answer comes. */
export async function api<Name extends Op>(body: { op: Name } & Sent<Name>): Promise<Partial<Answer<Name>> & { _status: number }> {
  const whole = {
    ...(zone.PK && !body.pk && { pk: zone.PK, preview: 1 }),
    ...body,
    dev: body.dev || zone.DEV,
    ref: body.ref ?? (zone.REF || undefined),
    ...(AUTH.token && { idToken: await authToken() }),
  };
  const signal = AbortSignal.timeout(body.op === 'roomGet' && zone.PAYLOAD ? 30_000 : 180_000);
  const answer = await fetch(FN_URL, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(whole),
    signal,
  });
  return { ...(await answer.json().catch(() => ({}))), _status: answer.status };
}

/** An operation on this zone. It never rejects, a refusal always has its sentence, and nothing leaves a preview. */
export async function send<Name extends Op>(op: Name, sent: Sent<Name>, fallback: string = notSent): Promise<Answer<Name>> {
  if (zone.PREVIEW) return { ok: false, error: previewRefusal };
  const answer = await api<Name>(Object.assign({ op, room: zone.TOKEN, password: zone.PW }, sent)).catch(() => ({}));
  const { ok, error } = answer as { ok?: boolean; error?: string };
  return (ok ? answer : { ...answer, ok: false, error: error || fallback }) as Answer<Name>;
}

/** What was sent last and not taken, or not known to be: the service may have it all the same. */
let unheard: { content: string; act: object } | undefined;

/** Sends an act of the reader. On a poor connection they press again: sent once more as it was, it counts once. */
export async function sendOnce<Name extends 'roomDelta' | 'roomDrop'>(
  op: Name,
  sent: Sent<Name>,
  fallback?: string,
): Promise<Answer<Name>> {
  // Each press makes a key of its own.
  const content = JSON.stringify(sent, (name, value: unknown) => (name === 'key' ? undefined : value));
  const act = unheard?.content === content ? (unheard.act as Sent<Name>) : { ...sent, once: randomId() };
  unheard = undefined;
  const answer = await send(op, act, fallback);
  if (!answer.ok) unheard = { content, act };
  return answer;
}

/** Reads the zone; the payload is left out where `have` names its build. */
export function readZone(more: Sent<'roomGet'> = {}): Promise<Answer<'roomGet'>> {
  return send(
    'roomGet',
    { sid: zone.SID, preview: Number(zone.PEEK), ...more },
    'The room could not be reached. Check your connection and try again.',
  );
}
