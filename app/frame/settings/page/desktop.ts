import '#core/shared/shell.ts';
import { ask } from '#core/page/ask.ts';
import { call, checked, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { card, field, select, toggle } from '#core/page/kit.ts';
import { onMac } from '#core/page/on-mac.ts';
import { bridge } from '#core/page/shell-bridge.ts';
import { showToast } from '#core/page/toast.ts';
import type { Config } from '#core/shared/config.ts';
import { writeConfig } from '../shared/config-routes.ts';

const sizes = [60, 70, 80, 90, 100, 110, 120, 130, 140, 150, 160];

/** What only the desktop app has: its icon by the clock, its keys and its windows. */
export async function desktopCards(config: Config, hasIcon: boolean): Promise<Html> {
  return html`${closeCard(config.keepRunning !== false, hasIcon)} ${quickFindCard(config)} ${await zoomCard()}`;
}

function closeCard(keeps: boolean, hasIcon: boolean): Html {
  const hint = hasIcon
    ? 'Mail and reminders go on in the background; the icon by the clock brings zovira back. Off, the close button quits it.'
    : 'zovira has no icon by the clock on this computer, so the close button quits it.';
  return card({
    title: 'When its window closes',
    body: html`${toggle({ label: 'Keep running', checked: keeps && hasIcon, change: call('_cfgKeepRunning', checked), more: { disabled: !hasIcon } })}
      <p class="hint">${hint}</p>`,
  });
}

function quickFindCard({ quickFindHotkey: keys }: Config): Html {
  const isOn = keys !== false;
  return card({
    title: 'Search from anywhere',
    body: html`${toggle({ label: 'Open the search from any program', checked: isOn, change: call('_cfgQuickFind', checked) })}
      ${field({ label: 'Keys', value: keys || '', change: call('_cfgQuickFind', value), more: { id: 'cfgQuickFind', placeholder: 'Alt+Space', disabled: !isOn } })}
      <p class="hint">A change holds once zovira is started again. Where another program has the keys, ${onMac ? '⌘⇧Y' : 'Ctrl+Shift+Y'} does it.</p>`,
  });
}

async function zoomCard(): Promise<Html | undefined> {
  const zoom = await bridge.zvZoomGet?.();
  if (!zoom) return undefined;
  const percent = (factor: number): number => Math.round(factor * 100);
  const now = percent(zoom.factor);
  const all = [...new Set([...sizes, now])].toSorted((a, b) => a - b);
  const choices = [
    { value: 'fit', label: `Fits the screen (${percent(zoom.fit)}%)` },
    ...all.map((size) => ({ value: String(size), label: `${size}%` })),
  ];
  return card({
    title: 'Size of its windows',
    body: select({ label: 'Zoom', value: zoom.chosen ? now : 'fit', choices, change: call('_cfgZoom', value) }),
  });
}

async function save(change: Config): Promise<void> {
  const answer = await ask(writeConfig, change);
  if (!answer.ok) showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
}

export function _cfgKeepRunning(keepRunning: boolean): Promise<void> {
  return save({ keepRunning });
}

/** Takes the keys that open the search from anywhere, or switches them off; an empty text stands for the usual ones. */
export function _cfgQuickFind(wanted: string | boolean): Promise<void> {
  const field = document.querySelector<HTMLInputElement>('#cfgQuickFind');
  if (field) field.disabled = wanted === false;
  return save({ quickFindHotkey: wanted !== false && (typeof wanted === 'string' ? wanted : (field?.value ?? '')).trim() });
}

/** Sizes every window of the app; `fit` leaves it to the screen. */
export async function _cfgZoom(percent: string): Promise<void> {
  await bridge.zvZoomSet?.(percent === 'fit' ? percent : Number(percent) / 100);
}
