import { on } from '#core/page/handlers.ts';
import { neighbours } from '../neighbours.ts';
import { takeBack } from './stage.ts';

/** Every record that the start page names is opened here, each on its own page. */
export function openRec(type: string, id: string): void {
  takeBack();
  if (type === 'work_zone' && neighbours._wzOpen) neighbours._wzOpen(id);
  else if (type === 'showing_day' && neighbours._sdfDay) neighbours._sdfDay(id);
  else void on._openEntityPage(type, id);
}

export function _zvsRec(type: string, id: string): void {
  openRec(type, id);
}
