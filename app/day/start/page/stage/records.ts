import { on } from '#core/page/handlers.ts';
import type { UpdateHint } from '../../shared/ask.ts';
import type { ViewState } from '../../shared/view.ts';
import { act } from './actions.ts';
import { takeBack } from './stage.ts';
import { ST } from './state.ts';

type Opener = (id: string, options: { said?: string }) => unknown;
const onStage = new Map<string, Opener>();

/** Has the records of a type open on the stage and not on the record page. */
export function _zvsOpens(type: string, open: Opener): void {
  onStage.set(type, open);
}

/** Every record that the start page names is opened here: on the stage, or each on its own page. */
export function openRec(type: string, id: string, said = ''): void {
  const open = onStage.get(type);
  if (open) return void open(id, said ? { said } : {});
  takeBack();
  if (type === 'work_zone') void on._wzOpen(id);
  else void on._openEntityPage(type, id);
}

/** Opens the update of a record on the stage, once that is there. */
export const updating: { open?: (type: string, id: string, hint: UpdateHint & { said?: string }) => unknown } = {};

/** Opens what a request found: its update where the user asked for one. */
export function openFound(type: string, id: string, update?: UpdateHint & { said?: string }): void {
  if (update && updating.open) void updating.open(type, id, update);
  else openRec(type, id, update?.said);
}

/** One of several records that a request may have meant. */
export function _zvsPicked(type: string, id: string): void {
  const {
    update,
    said,
    focus,
    rs = [],
  } = ST.cur as ViewState & { update?: UpdateHint; focus?: string; rs?: { id: string; name: string }[] };
  // It was asked for to do something with it.
  if (focus) return void act(`${focus}_for`, { type, id, who: rs.find((one) => one.id === id)?.name ?? '' });
  openFound(type, id, update && { ...update, ...(said && { said }) });
}

export function _zvsRec(type: string, id: string): void {
  openRec(type, id);
}
