import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The designs of the built-in types' cards; null until they have been read. */
    _zvCoreCardL: { [type: string]: CardDesign } | null;
    /** Per type, the fields that its records' cards leave out; undefined until they have been read. */
    _hiddenCardFields: { [type: string]: string[] } | undefined;
  }
}
Object.assign(window, { _zvCoreCardL: null, _hiddenCardFields: undefined });

let reading: Promise<void> | undefined;

async function read(): Promise<void> {
  const config = await ask(readConfig, {});
  const stored = 'ok' in config ? undefined : config.coreCardLayouts;
  const first = on._zvCoreCardL === null;
  if ('ok' in config) reading = undefined;
  else on._hiddenCardFields ??= config.hiddenCardFields ?? {};
  if (stored && typeof stored === 'object') on._zvCoreCardL = { ...stored, ...on._zvCoreCardL };
  else on._zvCoreCardL ??= {};
  const open = on._entityDetailState?.type;
  // Not awaited: the cards of the page wait for this very reading.
  if (first && open && on._zvCoreCardL[open]) void on._entityDetailRefresh();
}

/** Reads the saved designs and what cards leave out, until that has succeeded once; a page that was drawn without its own is drawn again when they are there. */
export function loadCoreDesigns(): Promise<void> {
  return (reading ??= read());
}

/** Takes over what another window arranged or hid; a save here would undo it. */
async function follow(): Promise<void> {
  const config = await ask(readConfig, {});
  if ('ok' in config) return;
  const known = JSON.stringify([on._zvCoreCardL, on._hiddenCardFields]);
  on._zvCoreCardL = config.coreCardLayouts ?? {};
  on._hiddenCardFields = config.hiddenCardFields ?? {};
  const isNews = JSON.stringify([on._zvCoreCardL, on._hiddenCardFields]) !== known;
  if (isNews && on._entityDetailState && !on._zvDataBusy()) await on._entityDetailRefresh();
}

wrap('onEvent', 'card designs', (before) => (event) => {
  if (event.type === 'config_changed' && on._zvCoreCardL) void follow();
  before(event);
});

/** Keeps what is known of a built-in type's design in step with what was saved; without a design it is plain again. */
export function _zvCoreCardSaved(type: string, design?: CardDesign | null): void {
  const { [type]: _, ...others } = on._zvCoreCardL ?? {};
  on._zvCoreCardL = design ? { ...others, [type]: design } : others;
}

/** Notes what was stored for a type, before anything is drawn: else the card shows its old self for a moment. */
export function noteDesign(type: string, design: CardDesign | null): void {
  if (isBuiltIn(type)) return _zvCoreCardSaved(type, design);
  const known = on._edtDefByType[type];
  if (known) on._edtDefByType[type] = { ...known, cardLayout: design ?? undefined };
}

/** How the head and the details card of a type's records are arranged, when somebody did that. */
export function designOf(type: string): CardDesign | undefined {
  return on._zvCoreCardL?.[type] ?? on._edtDef(type)?.cardLayout;
}
