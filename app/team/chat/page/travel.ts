import { on } from '#core/page/handlers.ts';

export function _wrTravelToggleClick(pressed: HTMLButtonElement): void {
  const isOn = pressed.textContent.trim() === 'ON';
  if (!on._statTravelToggle(!isOn))
    return void on.showToast({ kind: 'error', title: 'Location unavailable', msg: 'Your browser has no geolocation or blocked it.' });
  pressed.textContent = isOn ? 'OFF' : 'ON';
  pressed.classList.toggle('on', !isOn);
}
