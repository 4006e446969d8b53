import { ask } from '#core/page/ask.ts';
import { keep, kept } from '#core/page/kept.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';

const key = 'zovira_apple_maps';

/** Whether Apple's maps show in the app; while they don't, nothing of an address leaves this computer. */
export function _mkOn(): boolean {
  return kept(key) === '1';
}

/** The server's page policy follows the same switch, so a window takes it up when it loads. */
export async function _mkSet(isOn: boolean): Promise<boolean> {
  const answer = await ask(writeConfig, { appleMaps: isOn });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Apple Maps was not switched', msg: answer.error });
    return false;
  }
  keep(key, isOn ? '1' : '0');
  return true;
}

const question = [
  'The map tiles come from Apple, so where you look on the map leaves this Mac (roughly where your records are). The city pins are placed by Apple’s geocoder once each and remembered. Switch it off any time.',
];

export async function _mkMapperToggle(): Promise<void> {
  const isOn = _mkOn();
  if (!isOn && !(await showConfirm('Show the Mapper on Apple’s map?', question, 'Show it'))) return;
  if (await _mkSet(!isOn)) location.reload();
}
