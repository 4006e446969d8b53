import { on } from '#core/page/handlers.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** Who counts the distance that the user travels. */
const neighbours = window as unknown as ToCome<{ _statTravelToggle(isOn: boolean): Promise<boolean | void> | boolean | void }>;

export async function _wrTravelToggleClick(pressed: HTMLButtonElement): Promise<void> {
  const isOn = pressed.textContent.trim() === 'ON';
  if (!isOn && (!neighbours._statTravelToggle || (await neighbours._statTravelToggle(true)) === false))
    return void on.showToast({ kind: 'error', title: 'Location unavailable', msg: 'Your browser has no geolocation or blocked it.' });
  if (isOn) await neighbours._statTravelToggle?.(false);
  pressed.textContent = isOn ? 'OFF' : 'ON';
  pressed.classList.toggle('on', !isOn);
}
