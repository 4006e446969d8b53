import { call } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { fieldLabel, isCoreType } from '../core/core-types.ts';

/** Moves a field up among the stats of its type's records. */
export function upButton(type: string, key: string): Html {
  const press = isCoreType(type) ? call('_zvCoreTop', type, key, true) : call('_detPin', type, key);
  return iconButton({ label: `Show ${fieldLabel(type, key)} at the top`, icon: 'arrowup', small: true, press, more: { 'data-own': 1 } });
}

/** Takes a stat down into the card again. */
export function downButton(type: string, key: string): Html {
  const press = isCoreType(type) ? call('_zvCoreTop', type, key, false) : call('_detUnpin', type, key);
  return iconButton({ label: `Take ${fieldLabel(type, key)} down`, icon: 'close', small: true, press });
}
