import { formFoot, isTicked, setValue, typed } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, field, select, toggle } from '#core/page/kit.ts';
import type { ConfigChange } from '#core/shared/config.ts';
import { DEFAULT_DAILY_CAP } from '#outreach/texts/shared/routes.ts';

const hours = Array.from({ length: 24 }, (_, hour) => ({ value: String(hour), label: `${hour % 12 || 12} ${hour < 12 ? 'AM' : 'PM'}` }));

function _schedTzList(): string[] {
  return [...new Set(['UTC', ...Intl.supportedValuesOf('timeZone')])];
}

export async function _loadSendSchedule(place: HTMLElement): Promise<void> {
  const { sendSchedule: { tz, sendHour, skipWeekends, countWeekends } = {}, textDailyCap } = await on._cfgRead();
  const zone = tz || new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
  const zones = _schedTzList().includes(zone) ? _schedTzList() : [zone, ..._schedTzList()];
  place.innerHTML = card({
    title: 'When sequences send',
    body: html`${select({ label: 'Time zone', value: zone, choices: zones, more: { id: 'cfgSchedTz' } })}
      ${select({ label: 'Later steps at', value: sendHour ?? '', choices: [{ value: '', label: '(no preferred hour)' }, ...hours], more: { id: 'cfgSchedHour' } })}
      ${toggle({ label: 'Send nothing on weekends', checked: skipWeekends === true, more: { id: 'cfgSchedSkipWeekends' } })}
      ${toggle({ label: 'Count weekends among the days to wait', checked: countWeekends !== false, more: { id: 'cfgSchedCountWeekends' } })}
      ${field({ label: 'Texts a day, at most', type: 'number', value: textDailyCap || '', more: { id: 'cfgTextDailyCap', min: 1, placeholder: DEFAULT_DAILY_CAP } })}
      ${formFoot('cfgSchedStatus', button({ label: 'Save', kind: 'line', press: call('_saveSendSchedule') }))}`,
  }).text;
  // A zone that is only proposed is not stored yet.
  void on._cfgShown('cfgSchedStatus', tz ? given() : {});
}

function given(): ConfigChange {
  const hour = typed('cfgSchedHour');
  const weekends = { skipWeekends: isTicked('cfgSchedSkipWeekends'), countWeekends: isTicked('cfgSchedCountWeekends') };
  return {
    sendSchedule: { tz: typed('cfgSchedTz') || 'UTC', sendHour: hour ? Number(hour) : null, ...weekends },
    textDailyCap: typed('cfgTextDailyCap'),
  };
}

async function _saveSendSchedule(): Promise<void> {
  // The server takes 0 for no limit of one's own, and would send the usual number.
  if (typed('cfgTextDailyCap') && Number(typed('cfgTextDailyCap')) < 1) setValue('cfgTextDailyCap', 1);
  await on._cfgSave(given(), 'cfgSchedStatus', { saved: 'Saved', ms: 2500 });
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _saveSendSchedule(): Promise<void>;
  }
}
expose({ _saveSendSchedule });
