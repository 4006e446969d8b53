import { on, wrap } from '#core/page/handlers.ts';
import { completePage } from '#core/page/whole-page.ts';

type Opener = (id: string) => unknown;
let openHere: Opener | undefined;

function inOwnWindow(here: Opener): Opener {
  openHere = here;
  const open: Opener = (id) =>
    window.open(`/?nzopen=${encodeURIComponent(id)}`, `zvNz_${id.replace(/\W/g, '')}`, 'width=1280,height=900') ?? here(id);
  return Object.assign(open, { _here: here });
}

/** Gives each connected zone a window of its own, and in such a window shows its zone. */
export async function openConnectedZonesApart(): Promise<void> {
  wrap('_zvNzOpen', 'a window of its own', inOwnWindow);
  const id = new URLSearchParams(location.search).get('nzopen');
  if (!id) return;
  await completePage();
  await on._zvNzLoad();
  const zone = on._zvNz.zones.find((one) => one.id === id);
  if (!zone) return;
  await openHere?.(id);
  document.title = `${zone.title || 'Connected zone'} · zovira`;
  const back = document.getElementById('zvNzBack');
  back?.replaceChildren('Close window');
  back?.addEventListener('click', () => window.close());
}
