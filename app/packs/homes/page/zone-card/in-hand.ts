/** The Rudi Zadu whose settings or conversation are on screen, wherever that is. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { type ZoneDraft, zoneDraft } from '../../shared/buyer-zone.ts';
import type { BuyerZone } from '../../shared/home-records.ts';

export interface ReaderQuestion {
  at: string;
  q: string;
  a: string;
  who: string;
}
export interface ZoneInHand extends BuyerZone {
  /** Of its published page; empty for one that never was. */
  roomId: string;
  _roomQa: ReaderQuestion[];
  /** The forms that the readers filled in. */
  roomIntake: { at?: string; name?: string; formTitle?: string; fields?: { [label: string]: unknown } }[];
}

export let _bzRec: ZoneInHand | undefined;
export function holdZone(zone: ZoneInHand | undefined): void {
  _bzRec = zone;
}

/** What its editor was told of a zone, until that is read anew. */
export let _bzDraft: (ZoneDraft & { id: string }) | undefined;
export async function _bzLoad(id: string, afresh: boolean = false): Promise<ZoneDraft | undefined> {
  if (!afresh && _bzDraft?.id === id) return _bzDraft;
  const answer = await ask(zoneDraft, { recordId: id });
  if (!answer.ok) return undefined;
  _bzDraft = { ...answer, id };
  return _bzDraft;
}

/** The page has other homes now. Their pictures come with the preview, which the server makes with them. */
export async function _bzPrepareCovers(id: string, afresh: boolean = false): Promise<void> {
  if (await _bzLoad(id, afresh)) on._rbLiveKick(true);
}
