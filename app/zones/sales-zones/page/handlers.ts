// The ways into Sales Zones.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { readsStatus, type ReadsStatus } from '../shared/routes.ts';

/** Asks who a zone is for, and leads on from there; with `manager`, straight to theirs. */
export async function _zvZoneFor(who: string = ''): Promise<void> {
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close();
  await on._zvsWizOpen('sales_zone', who ? { who } : {});
}

function sentencesOf({ on: isOn, why, last }: ReadsStatus): string[] {
  const first = isOn ? 'On.' : `Not running: ${why || 'switched off'}.`;
  if (last?.at && !last.off) {
    const { ran, skipped, failed } = last;
    const at = new Date(last.at).toLocaleString(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
    const did = ran ? `${ran} read${ran === 1 ? '' : 's'} brought up to date` : 'nothing needed running';
    const rest = [skipped > 0 && `${skipped} left alone because nothing was new`, failed > 0 && `${failed} could not be run`].filter(
      Boolean,
    );
    return [first, `Last checked ${at}: ${[did, ...rest].join(', ')}.`];
  }
  return isOn ? [first, 'It checks a few minutes after the app starts, then every three hours.'] : [first];
}

/** Says in the settings what the upkeep of the AI reads does. */
export async function _zvZoneReadsStatus(): Promise<void> {
  const answer = await ask(readsStatus, {}).catch(() => undefined);
  const place = document.getElementById('cfgZoneReadsStatus');
  if (place) place.textContent = answer?.ok ? sentencesOf(answer).join(' ') : '';
}
