/** Saves the stops of a day, and publishes the page on which its people rate them. */
import { ask } from '#core/page/ask.ts';
import { drawInto, say } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _siteAddrKey } from '#packs/homes/shared/address-key.ts';
import { oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { toldOnPage } from '../../shared/stops.ts';
import { publishDay, type ShowingDay, type Stop } from '../../shared/showing-day.ts';
import { _sdPublishHtml } from './draw.ts';
import { _sdPeopleList, _sdRec, _sdStops, holdSaved, mergeStops, patchDay, storedBefore, typedStops } from './hand.ts';
import { _sdPlaceCreate, _sdStopFromRecord, addressOf } from './places.ts';
import { _sdRepaint } from './rows.ts';

const type = 'showing_day';

/** Whether another house was typed over the one that the stop is. More words for the same house change nothing. */
function isOtherHouse({ id, address = '' }: Stop, stored: readonly Stop[]): boolean {
  const own = addressOf.get(id) ?? stored.find((stop) => stop.id === id)?.address ?? '';
  const [now, then] = [_siteAddrKey(address), _siteAddrKey(own)];
  return now !== '' && then !== '' && !now.startsWith(then) && !then.startsWith(now);
}

/** Gives each typed address its home on file, which is made where there is none; gives how many were. */
async function findPlaces(stops: readonly Stop[], stored: readonly Stop[]): Promise<number> {
  let made = 0;
  for (const stop of stops) {
    if (!stop.address || (stop.listingId && !isOtherHouse(stop, stored))) continue;
    // The town of the house before is gone; one that was typed for this one stays.
    const before = stored.find(({ id }) => id === stop.id);
    const town = before?.listingId && before.town === stop.town ? '' : stop.town;
    const found = await _sdPlaceCreate(stop.address, town);
    if (!found?.place) continue;
    await _sdStopFromRecord(found.place, stop);
    if (town) stop.town ||= town;
    if (found.created) made += 1;
  }
  return made;
}

async function _sdSaveStopsInner(dayId: string, isQuiet: boolean): Promise<boolean> {
  const typed = typedStops(dayId);
  if (!typed) return true;
  const base = storedBefore(dayId);
  const mine = typed.map((stop) => ({ ...stop }));
  const made = await findPlaces(mine, base);
  if (made) showToast({ kind: 'success', title: `${counted(made, 'listing')} added`, msg: 'Made from the addresses you typed.' });
  // Homes may have been added to the day from elsewhere while the user was typing.
  const now = await ask(oneRecord, { type, id: dayId });
  const stops = now.ok ? mergeStops(base, mine, (now.record as unknown as ShowingDay).stops ?? []) : mine;
  const answer = await ask(saveRecord, { type, record: { id: dayId, stops } as object, existing: true });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Could not save the stops', msg: answer.error || 'unknown' });
    return false;
  }
  const stored = (answer.record as unknown as ShowingDay).stops ?? stops;
  holdSaved(dayId, typed, stored);
  if (_sdRec?.id === dayId) {
    _sdRepaint(_sdStops);
    drawInto('sdPubWrap', _sdPublishHtml(dayId, _sdRec, _sdPeopleList));
  }
  if (!isQuiet) showToast({ kind: 'success', title: `${counted(stored.length, 'stop')} saved` });
  return true;
}

let running: Promise<boolean> = Promise.resolve(true);
/** One save at a time, each with what stands in the rows when its turn comes. */
export function _sdSaveStops(dayId: string, isQuiet = false): Promise<boolean> {
  running = running
    .then(() => _sdSaveStopsInner(dayId, isQuiet))
    .catch((error: unknown) => {
      on._bzFail('Could not save the stops', error);
      return false;
    });
  return running;
}

export async function _sdPublishDay(dayId: string): Promise<void> {
  const button = document.getElementById('sdPublish');
  const says = (words: string): void => {
    if (_sdRec?.id === dayId) say('sdPubMsg', words);
  };
  button?.toggleAttribute('disabled', true);
  says('Saving the stops…');
  if (!(await _sdSaveStops(dayId, true))) {
    button?.toggleAttribute('disabled', false);
    return says('The stops did not save — nothing was published.');
  }
  says('Publishing…');
  const answer = await ask(publishDay, { recordId: dayId });
  says('');
  button?.toggleAttribute('disabled', false);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not published', msg: answer.error || 'unknown' });
  const { stops, people, zevir, links, agentUrl, preview } = answer;
  const msg = `${counted(stops, 'place')} · ${counted(people, 'person', 'people')}`;
  showToast({ kind: 'success', title: 'Vozi Zevir published', msg });
  if (_sdRec?.id !== dayId) return;
  patchDay({
    zevirToken: zevir,
    zevirShows: toldOnPage(_sdRec),
    zevirAsks: undefined,
    zevirLinks: links ?? {},
    zevirAgentUrl: agentUrl,
    zevirPreviewUrl: preview,
    zevirClosedAt: '',
  });
  drawInto('sdPubWrap', _sdPublishHtml(dayId, _sdRec, _sdPeopleList));
}
