/** Counts how much this window is used; the server adds up what all of them send. */
import { keep, kept } from '#core/page/kept.ts';
import { bumpStats } from '../shared/heartbeat.ts';

const tickMs = 10_000;
const minuteMs = 60_000;
const earthMiles = 3958.8;
/** A shorter step is the position's own noise, a longer one a jump of the position service. */
const stepMiles = { least: 0.005, most: 50 };
const travelKey = 'zovira_trackTravel';

export let _statTrackOn = false;
let isActive = false;
let [clicks, activeMs, miles] = [0, 0, 0];
let watch: number | undefined;
let last: { latitude: number; longitude: number } | undefined;
/** All windows of a computer travel together, so one of them counts the way; when it closes, the next takes its place. */
let isCounting: boolean | undefined;

function waitForTurn(): void {
  if (isCounting !== undefined) return;
  isCounting = false;
  void navigator.locks.request(travelKey, () => {
    isCounting = true;
    return new Promise(() => {});
  });
}

export function _statHaversineMiles(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const radians = (degrees: number): number => (degrees * Math.PI) / 180;
  const [north, east] = [radians(lat2 - lat1), radians(lon2 - lon1)];
  const a = Math.sin(north / 2) ** 2 + Math.cos(radians(lat1)) * Math.cos(radians(lat2)) * Math.sin(east / 2) ** 2;
  return earthMiles * 2 * Math.atan2(Math.sqrt(a), Math.sqrt(1 - a));
}

function moved({ coords: { latitude, longitude } }: GeolocationPosition): void {
  const way = last ? _statHaversineMiles(last.latitude, last.longitude, latitude, longitude) : 0;
  if (isCounting && way > stepMiles.least && way < stepMiles.most) miles += way;
  last = { latitude, longitude };
}

export function _statTravelStart(): boolean {
  if (!navigator.geolocation || watch !== undefined) return false;
  try {
    const options = { enableHighAccuracy: false, maximumAge: 30_000, timeout: minuteMs };
    watch = navigator.geolocation.watchPosition(moved, () => {}, options);
    waitForTurn();
    return true;
  } catch {
    return false;
  }
}

export function isTravelCounted(): boolean {
  return kept(travelKey) === '1';
}

function stopTravel(): void {
  if (watch !== undefined) navigator.geolocation.clearWatch(watch);
  watch = last = undefined;
}

/** Switches the count of miles on here, or off in every window. False when nothing here can tell where it is. */
export function _statTravelToggle(isOn: boolean): boolean {
  if (isOn && watch === undefined && !_statTravelStart()) return false;
  keep(travelKey, isOn ? '1' : '0');
  if (!isOn) stopTravel();
  return true;
}

/** Sends what was counted since the last time; seconds short of a minute wait for the next. */
export function _statFlush(unloading: boolean): void {
  const sent = { clicks, minutes: Math.floor(activeMs / minuteMs), miles: Math.round(miles * 1000) / 1000 };
  if (!sent.clicks && !sent.minutes && !sent.miles) return;
  activeMs -= sent.minutes * minuteMs;
  clicks = 0;
  if (sent.miles) miles = 0;
  const [{ path, method }, body, type] = [bumpStats, JSON.stringify(sent), 'application/json'];
  if (unloading && typeof navigator.sendBeacon === 'function') navigator.sendBeacon(path, new Blob([body], { type }));
  else void fetch(path, { method, body, headers: { 'content-type': type }, keepalive: unloading }).catch(() => {});
}

export function _statTrackInit(): void {
  if (_statTrackOn) return;
  _statTrackOn = true;
  const marks = { capture: true, passive: true };
  const active = (): void => void (isActive = true);
  for (const kind of ['keydown', 'mousemove', 'scroll', 'touchstart', 'pointerdown']) addEventListener(kind, active, marks);
  addEventListener(
    'click',
    () => {
      clicks += 1;
      isActive = true;
    },
    marks,
  );
  setInterval(() => {
    if (isActive) activeMs += tickMs;
    isActive = false;
  }, tickMs);
  setInterval(() => _statFlush(false), minuteMs);
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) _statFlush(true);
  });
  addEventListener('beforeunload', () => _statFlush(true));
  if (isTravelCounted()) _statTravelStart();
  // It was switched in another window.
  addEventListener('storage', ({ key }) => {
    if (key !== travelKey) return;
    if (isTravelCounted()) _statTravelStart();
    else stopTravel();
  });
}
