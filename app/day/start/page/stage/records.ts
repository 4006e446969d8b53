import { on } from '#core/page/handlers.ts';
import { neighbours } from '../neighbours.ts';
import type { UpdateHint } from '../../shared/ask.ts';
import type { ViewState } from '../../shared/view.ts';
import { takeBack } from './stage.ts';
import { ST } from './state.ts';

/** Every record that the start page names is opened here, each on its own page. */
export function openRec(type: string, id: string): void {
  takeBack();
  if (type === 'work_zone') void on._wzOpen(id);
  else if (type === 'showing_day' && neighbours._sdfDay) neighbours._sdfDay(id);
  else void on._openEntityPage(type, id);
}

/** Opens the update of a record on the stage, once that is there. */
export const updating: { open?: (type: string, id: string, hint: UpdateHint & { said?: string }) => unknown } = {};

/** Opens what a request found: its update where the user asked for one. */
export function openFound(type: string, id: string, update?: UpdateHint & { said?: string }): void {
  if (update && updating.open) void updating.open(type, id, update);
  else openRec(type, id);
}

/** One of several records that a request may have meant. */
export function _zvsPicked(type: string, id: string): void {
  const { update, said } = ST.cur as ViewState & { update?: UpdateHint };
  openFound(type, id, update && { ...update, ...(said && { said }) });
}

export function _zvsRec(type: string, id: string): void {
  openRec(type, id);
}
