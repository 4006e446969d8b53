import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { sequenceList, type Sequence } from '#outreach/sequences/shared/sequence.ts';

const goodForMs = 300_000;
let offered: ReadonlySet<string> | undefined;
let readAt = 0;
let isReading = false;

/** An event's own invitation, registration and follow-up belong to its flow, and an archived one to nobody. */
const canBeChosen = ({ id, archived, eventId, postEvent, source }: Sequence): boolean =>
  Boolean(id) && !archived && !eventId && !postEvent && source !== 'event';

/** Takes over the sequences that were just read, for one made since then is to be offered too. */
export function knowSequences(sequences: readonly Sequence[]): void {
  offered = new Set(sequences.filter(canBeChosen).map(({ id }) => id));
  readAt = Date.now();
}

async function read(): Promise<void> {
  if (isReading || (offered && Date.now() - readAt < goodForMs)) return;
  isReading = true;
  const answer = await ask(sequenceList, {});
  isReading = false;
  if (!answer.ok) return;
  knowSequences(answer.sequences);
  if (document.getElementById('geoSeqPick')) on._geoGridRepaint();
}

/** Those that somebody is enrolled in by hand; all of them until that is known. */
export function _geoSeqPickable(list: readonly Sequence[]): Sequence[] {
  return list.filter(({ id }) => !offered || offered.has(id));
}

export function pickable(list: readonly Sequence[]): Sequence[] {
  void read();
  return _geoSeqPickable(list);
}

export function _geoSeqPickRefresh(): Promise<void> {
  offered = undefined;
  return read();
}
